/** Plays evenings on which up to eight people watch, zap and get in each other's way. */
import { join } from 'node:path';
import { testEvenings } from '../evenings.js';

testEvenings({ kind: 'viewers', folder: join(import.meta.dirname, 'evenings'), random: 250 });
