/** Tests how the user changes the library's folders, against the simulated backend. */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { MenuItem } from '../../src/shell/types.js';
import type { Household } from '../household.js';
import { startHousehold, until } from '../household.js';

let home: Household;
/**
 * This is only a type and loads nothing; the module itself is imported after the household has
 * started.
 */
let menu: typeof import('../../src/services/desktop/libraryMenu.js');
const films = join(homedir(), 'Films');

// The text file is no video, so a scan has exactly one file to ignore.
beforeEach(async () => {
  home = await startHousehold();
  menu = await import('../../src/services/desktop/libraryMenu.js');
  mkdirSync(films, { recursive: true });
  writeFileSync(join(films, 'notes.txt'), '');
});
// Runs after each test, including the one that deletes the folder from the library: removing an
// entry must leave the files on the disk untouched.
afterEach(async () => {
  expect(existsSync(join(films, 'notes.txt'))).toBe(true);
  await home.close();
});

/**
 * A hidden submenu stays null, which keeps it distinct from an empty one.
 */
const labels = (items: MenuItem[] | null) =>
  items?.map((item) => (item.type === 'separator' ? '---' : item.label)) ?? null;

/** Clicks on a row of the submenu, or of the only folder's submenu. */
function click(label: string): void {
  // Builds the submenu anew for each click, so the handler belongs to the current state and not to
  // an earlier one.
  const rows = menu.buildLibrarySubmenu() ?? [];
  // A folder's row is replaced by the rows of its own submenu. With several folders, 'Disable'
  // would hit the first one.
  const all = rows.flatMap((item) => ('items' in item ? item.items : [item]));
  const row = all.find((item) => 'label' in item && item.label === label);
  if (!row || !('click' in row) || !row.click) throw new Error(`no row "${label}" to click`);
  row.click(true);
}

/** Chooses the folder of films in the desktop's dialog. */
async function addFilms(): Promise<void> {
  home.desktop.dialogAnswers = [films];
  await menu.handleAddFolder();
}

test('adds, scans, disables and removes a folder', async () => {
  // Before the first refresh the folders are not known, so there is no submenu, not even a hint.
  expect(menu.buildLibrarySubmenu()).toBeNull();
  await menu.refreshFolders();
  const hint = "Click 'Add Folder…' to point KORVA at your video collection";
  expect(labels(menu.buildLibrarySubmenu())).toEqual([
    ...['No library folders yet', hint, '---', 'Add Folder…', 'Refresh'],
  ]);
  await addFilms();
  const rows = (folder: string, ...scan: string[]) => [
    ...[folder, '---', 'Add Folder…', 'Refresh', '---'],
    ...scan,
  ];
  expect(labels(menu.buildLibrarySubmenu())).toEqual(rows(`✓ ${films}`, 'Scan Now'));

  click('Scan Now');
  // Checked without waiting: the click itself must switch the row, or a second scan could be
  // started meanwhile.
  expect(labels(menu.buildLibrarySubmenu())).toContain('Cancel Scan');
  const scanned = rows(
    ...([`✓ ${films}`, 'Scan Now', 'Last scan: 0 new, 0 updated, 0 removed, 1 ignored'] as const),
    'Show 1 ignored file…',
  );
  // Waits for the length of the finished menu only, so that a wrong label shows up as a readable
  // difference in the next line.
  await until(() => labels(menu.buildLibrarySubmenu())?.length === scanned.length);
  expect(labels(menu.buildLibrarySubmenu())).toEqual(scanned);
  click('Show 1 ignored file…');
  expect(home.desktop.messages.at(-1)).toContain(`Unsupported file type — KORVA scans`);
  expect(home.desktop.messages.at(-1)).toContain(`\n  ${join(films, 'notes.txt')}\n`);

  click('Disable');
  // A disabled folder stays in the list but loses its check mark.
  await until(() => labels(menu.buildLibrarySubmenu())?.includes(`   ${films}`));
  // No answer is prepared for this dialog, so the question appears and the backend keeps its one
  // folder. Only the answer 1 below confirms the removal.
  click('Delete…');
  expect(home.desktop.messages.at(-1)).toContain('Remove this library folder?');
  expect(home.backend.library.folders.get('ann')).toHaveLength(1);
  home.desktop.dialogAnswers = [1];
  click('Delete…');
  await until(() => labels(menu.buildLibrarySubmenu())?.includes(hint));
});

test('names a folder whose drive is not connected', async () => {
  await menu.refreshFolders();
  home.desktop.dialogAnswers = ['/mnt/away/Films'];
  await menu.handleAddFolder();
  // The warning names the mount point, /mnt/away, and not the folder below it.
  const row = '✓ /mnt/away/Films  ⚠ /mnt/away is not mounted';
  await until(() => labels(menu.buildLibrarySubmenu())?.[0] === row);
});

test('says why a folder could not be changed, and hides the submenu when the library is switched off', async () => {
  await menu.refreshFolders();
  home.backend.setFault('POST /system/agent', 'down');
  await addFilms();
  home.backend.setFault('POST /system/agent', null);
  await addFilms();
  await addFilms();
  // Three attempts give two messages: the first fails without a backend, the second succeeds
  // silently, and the third meets the folder that the second added.
  expect(home.desktop.messages).toEqual([
    expect.stringMatching(/^Could not identify this agent: KORVA could not reach the backend/),
    `That folder is already in your library: KORVA already tracks ${films} for this agent.`,
  ]);
  home.backend.setFault('*', { status: 500, body: { error: 'broken' } });
  home.desktop.dialogAnswers = ['/other'];
  await menu.handleAddFolder();
  click('Disable');
  // A click returns before its request has ended, so the fourth message has to be awaited.
  await until(() => home.desktop.messages.length === 4);
  expect(home.desktop.messages[2]).toMatch(/^Could not add library folder: \(500\) /);
  expect(home.desktop.messages[3]).toMatch(/^Could not update library folder: \(500\) /);

  home.backend.setFault('*', null);
  home.backend.library.featureOn = false;
  // With the feature off, the failed change hides the submenu instead of showing an error, so the
  // count of messages stays at four.
  click('Disable');
  await until(() => menu.buildLibrarySubmenu() === null);
  expect(home.desktop.messages).toHaveLength(4);
});
