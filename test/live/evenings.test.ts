/** Plays evenings on which up to six people watch, zap and get in each other's way. */
import { join } from 'node:path';
import { testRandomEvenings, testStoredEvenings } from '../evenings.js';

testStoredEvenings(join(import.meta.dirname, 'evenings'));
testRandomEvenings('viewers', 100);
