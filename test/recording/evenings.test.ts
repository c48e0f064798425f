/** Plays evenings on which several things go wrong while the household records. */
import { join } from 'node:path';
import { testEvenings } from '../evenings.js';

testEvenings({
  kind: 'recordings',
  folder: join(import.meta.dirname, 'evenings'),
  random: 300,
});
