/** Plays evenings on which several things go wrong while the household records. */
import { join } from 'node:path';
import { testRandomEvenings, testStoredEvenings } from '../evenings.js';

testStoredEvenings(join(import.meta.dirname, 'evenings'));
testRandomEvenings('recordings', 300, [
  'untold beginning',
  'untold after a crash',
  'untold',
  'wrong length',
  'falsely complete row',
  'falsely failed row',
  'file without row',
  'open row',
  'false alarm',
]);
