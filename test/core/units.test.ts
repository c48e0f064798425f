import { expect, test } from 'vitest';
import { formatBytes, formatFileSize, formatSpace, hoursRemaining } from '../../src/services/core/units.js';

test.each([
  [formatBytes(942.7e9), '942.7 GB'],
  [formatBytes(999_999_999), '1000 MB'],
  [formatBytes(-1), '—'],
  [formatFileSize(1_234_567_890_123), '1.23 TB'],
  [formatFileSize(999_500), '1000 KB'],
  [formatFileSize(null, { zero: '0 B' }), '0 B'],
  [hoursRemaining(5.9e9), 1],
  [hoursRemaining(1e12, 0), 0],
  [formatSpace(24e9, 6e9), 'About 4 hr of recording left (24.0 GB)'],
  [formatSpace(5.6e9, 6e9), 'Under an hour of recording left (5.6 GB)'],
  [formatSpace(150e9, 6e9), '150.0 GB free · about 1 day of recording'],
  [formatSpace(1e12, 6e9), '1.0 TB free · about 6 days of recording'],
])('%s', (words, expected) => expect(words).toBe(expected));
