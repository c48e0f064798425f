/*
 * Compares the texts and numbers that are shown for sizes and for the remaining recording time
 * with fixed examples.
 */
import { expect, test } from 'vitest';
import { formatBytes, formatFileSize, formatSpace, hoursRemaining } from '../../src/services/core/units.js';

// The unit is chosen before rounding, so 999,999,999 bytes become 1000 MB, not 1 GB. Whole days
// are rounded down: 1e12 / 6e9 is 166 hours, or 6.9 days, shown as 6.
test.each([
  ['942,700,000,000 bytes', '942.7 GB', formatBytes(942.7e9)],
  ['999,999,999 bytes', '1000 MB', formatBytes(999_999_999)],
  ['a negative number of bytes', '—', formatBytes(-1)],
  ['a file of 1,234,567,890,123 bytes', '1.23 TB', formatFileSize(1_234_567_890_123)],
  ['a file of 999,500 bytes', '1000 KB', formatFileSize(999_500)],
  ['a file of unknown size', '0 B', formatFileSize(null, { zero: '0 B' })],
  ['the hours that fit into 5.9 GB', 1, hoursRemaining(5.9e9)],
  ['the hours that fit at an unknown data rate', 0, hoursRemaining(1e12, 0)],
  ['space for 4 hours', 'About 4 hr of recording left (24.0 GB)', formatSpace(24e9, 6e9)],
  ['space for 56 minutes', 'Under an hour of recording left (5.6 GB)', formatSpace(5.6e9, 6e9)],
  ['space for 25 hours', '150.0 GB free · about 1 day of recording', formatSpace(150e9, 6e9)],
  ['space for 166 hours', '1.0 TB free · about 6 days of recording', formatSpace(1e12, 6e9)],
])('shows %s as "%s"', (_, expected, shown) => expect(shown).toBe(expected));
