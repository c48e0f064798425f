/*
 * Checks which sections and rows buildGlanceControls derives from one input object, which requests
 * parseGlanceAction accepts, and how shortPath cuts a path. The section tests start from a plain
 * input, replace single parts of it and flatten the resulting rows to strings, so that one
 * comparison covers wording, action and order. The parser tests pass values of unknown type and
 * expect null for those that do not fit their action.
 */
import { expect, test } from 'vitest';
import type { ControlSection, GlanceControlsInput } from '../../src/services/desktop/glanceControls.js';
import { buildGlanceControls, parseGlanceAction } from '../../src/services/desktop/glanceControls.js';
import { shortPath } from '../../src/services/desktop/shortPath.js';

/**
 * The null parts and the unavailable update leave out their sections. Because p2pSwitch is not
 * available, the peer-to-peer state is a line of text without a set-p2p row, and hardware without
 * a choice adds no row to the tuners.
 */
const PLAIN: GlanceControlsInput = {
  update: { available: false, headline: null, busyReason: null, safeNow: true, security: false },
  hardware: { choice: false, enabled: true, noneFound: false, label: null },
  surround: { enabled: true },
  direct: { mode: 'auto', port: 20_000, words: 'Direct: ready', notes: ['A note'] },
  p2p: 'Peer-to-peer: ready',
  p2pSwitch: { on: true, available: false },
  recordingsDir: '/home/ann/Videos/Recordings of the household',
  tve: null,
  library: null,
};
const FOLDER = { id: 'f', path: '/films', enabled: true, problem: null };
/**
 * Lacks safeNow and security, so a case that spreads it must add both.
 */
const OFFER = { available: true, headline: 'Version 2 is available', busyReason: null };

/** Returns each row as the person reads it, with the action that it sends. */
function rowsOf(sections: ControlSection[], id: string): string[] {
  // A missing section gives an empty list, just like a section without rows, so the tests also
  // compare titles, summaries or ids.
  const section = sections.find((one) => one.id === id);
  return (section?.rows ?? []).map((row) => {
    if (row.kind === 'text') return row.text;
    if (row.kind === 'folder') return row.path;
    return row.kind === 'safety' ? row.title : `${row.action}: ${row.label}`;
  });
}

test('a plain computer has the sections that always apply, and each only the rows that do something', () => {
  const sections = buildGlanceControls(PLAIN);
  // The recordings path has 44 characters, of which the summary keeps the last 27 behind the
  // ellipsis.
  expect(sections.map(({ title, summary }) => `${title} | ${summary}`)).toEqual([
    'Away From Home | Direct: Automatic',
    'Recordings | …Recordings of the household',
    'Tuners | null',
    'Account | null',
  ]);
  expect(rowsOf(sections, 'tuners')).toEqual([
    'rescan-tuners: Rescan for Tuners',
    'set-surround-sound: Surround sound (5.1)',
  ]);
  expect(rowsOf(sections, 'direct').slice(0, 7)).toEqual([
    'Direct: ready',
    'A note',
    'set-direct-mode: Direct Access',
    'Port: 20000',
    'change-direct-port: Change Port…',
    'Peer-to-peer: ready',
    'Relay: always on. Used when Direct and peer-to-peer cannot connect.',
  ]);
});

// A busyReason adds its own row, and with safeNow false the button says "Anyway". Without folders,
// the last scan, its 2 ignored files and Scan Now all stay hidden. While channels are being
// checked, the summary says so instead of counting 0 of 4.
test.each<[string, Partial<GlanceControlsInput>, string, string | null, string[]]>([
  [
    'a security update',
    { update: { ...OFFER, safeNow: true, security: true } },
    'update',
    'Security',
    ['Version 2 is available', 'download-update: Install Now…'],
  ],
  [
    'an update during a recording',
    { update: { ...OFFER, busyReason: 'Recording until 9 PM', safeNow: false, security: false } },
    'update',
    'Available',
    ['Version 2 is available', 'Recording until 9 PM', 'download-update: Download Update Anyway…'],
  ],
  [
    'a library without folders',
    { library: { folders: [], scan: { busy: false, line: 'Last scan', ignored: 2 } } },
    'library',
    null,
    ['No library folders yet', 'library-add-folder: Add Folder…', 'library-refresh: Refresh'],
  ],
  [
    'a scanned library',
    { library: { folders: [FOLDER], scan: { busy: false, line: 'Last scan', ignored: 3 } } },
    'library',
    '1 folder',
    [
      '/films',
      'library-add-folder: Add Folder…',
      'library-refresh: Refresh',
      'Last scan',
      'library-scan: Scan Now',
      'library-show-ignored: Show 3 ignored files…',
    ],
  ],
  [
    'TV provider channels being checked',
    { tve: { signInOpen: false, checking: true, working: 0, total: 4 } },
    'tve',
    'Checking…',
    [
      'Sign in with your cable or satellite login to add the networks it includes as channels.',
      'Checking networks…',
      'tve-sign-in: Sign In to TV Provider…',
      'tve-sign-out: Sign Out of TV Provider…',
    ],
  ],
])('%s adds its section', (_, change, id, summary, rows) => {
  // The spread is shallow: a case replaces a whole part such as update, not single fields in it.
  const sections = buildGlanceControls({ ...PLAIN, ...change });
  // An expected null also proves that the section exists, since a missing one would give
  // undefined.
  expect(sections.find((section) => section.id === id)?.summary).toBe(summary);
  expect(rowsOf(sections, id)).toEqual(rows);
});

test('an update without a headline is not offered', () => {
  // The offer is still marked as available, so it is the headline alone that keeps the section
  // away and leaves Direct as the first one.
  const update = { ...OFFER, headline: '', safeNow: true, security: false };
  expect(buildGlanceControls({ ...PLAIN, update })[0]?.id).toBe('direct');
});

// An argument that the action does not use is dropped, as with quit. A switch needs a real
// boolean, not the text 'true'. Folder ids may have 64 characters but not 65, and neither a slash
// nor a dot. 'toString' guards against a lookup that finds names inherited by plain objects.
test.each<[unknown, unknown, object | null]>([
  ['quit', '/etc', { action: 'quit' }],
  ['set-p2p', false, { action: 'set-p2p', enabled: false }],
  ['set-p2p', 'true', null],
  ['set-direct-mode', 'manual', { action: 'set-direct-mode', mode: 'manual' }],
  ['set-direct-mode', 'on', null],
  ['library-delete-folder', 'a'.repeat(64), { action: 'library-delete-folder', folderId: 'a'.repeat(64) }],
  ['library-delete-folder', 'a'.repeat(65), null],
  ['library-delete-folder', '', null],
  ['library-toggle-folder', 'a/b', null],
  ['library-toggle-folder', 'a.b', null],
  ['confirm-device', '1080A2B3', { action: 'confirm-device', deviceId: '1080A2B3' }],
  ['confirm-device', '../x', null],
  ['reboot', undefined, null],
  ['toString', undefined, null],
  [7, undefined, null],
])('the action %o with %o is read as %o', (action, arg, request) => {
  expect(parseGlanceAction(action, arg)).toEqual(request);
});

test('a long path keeps its end', () => {
  // These 42 characters fit. With one more, the result is the ellipsis and the last 41 characters,
  // which makes 42 again.
  const path = `/${'x'.repeat(41)}`;
  expect(shortPath(path)).toBe(path);
  expect(shortPath(`/${path}`)).toBe(`…${path.slice(1)}`);
});
