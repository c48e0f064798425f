/** Makes the agent start at login, and adds it to the app menu. Changes by the user are kept. */
import { copyFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { appHome, platformEnv } from '../../config.js';
import { writeFileAtomic } from '../../util/atomicFile.js';
import { errorText } from '../../util/records.js';

/**
 * Shares its value with `APP_ENTRY_FILE` without a clash, because one file goes into the autostart
 * folder and the other into `applications`.
 */
export const AUTOSTART_FILE = 'korva.desktop';
export const APP_ENTRY_FILE = 'korva.desktop';

/**
 * What `writeEntry` did: created the file, replaced different text, or found it already equal.
 */
type Written = 'written' | 'updated' | 'unchanged';
export type AutostartOutcome =
  | { action: Written | 'left-disabled'; file: string; target: string }
  | { action: 'skipped'; reason: string }
  | { action: 'failed'; file: string; error: string };
export type AppEntryOutcome =
  | { action: Written | 'left-user-edited'; file: string }
  | { action: 'skipped'; reason: string }
  | { action: 'failed'; file: string; error: string };

const COMMENT = 'KORVA recorder — records your HDHomeRun and serves your KORVA apps';
const NO_APPIMAGE = 'not running from an AppImage ($APPIMAGE unset)';

/**
 * Reads the existing entry before deciding, so that a user's off switch survives. Errors while
 * reading or writing become a `failed` outcome with the file's path, which `describeAutostart`
 * turns into a log line.
 */
export function ensureLinuxAutostart(): AutostartOutcome {
  const target = appImagePath();
  if (target === null) {
    return { action: 'skipped', reason: `${NO_APPIMAGE} — nothing stable to start at login` };
  }
  const file = join(autostartDir(platformEnv, appHome()), AUTOSTART_FILE);
  try {
    const current = readIfThere(file);
    // Must come before `writeEntry`: the wanted text contains `X-GNOME-Autostart-enabled=true`, so
    // writing it would switch the autostart on again.
    if (current !== null && isDisabledByUser(current)) return { action: 'left-disabled', file, target };
    // Other differences from the wanted text are overwritten. If the AppImage was moved from
    // `/a/K.AppImage` to `/b/K.AppImage`, the `Exec` line differs and the result is `updated`.
    return { action: writeEntry(file, current, desktopEntry(target)), file, target };
  } catch (error) {
    return { action: 'failed', file, error: errorText(error) };
  }
}

/** Copies `icon` into the icon theme before writing the entry, which names it. */
export function ensureLinuxAppEntry(icon: string): AppEntryOutcome {
  const target = appImagePath();
  if (target === null) return { action: 'skipped', reason: NO_APPIMAGE };
  const data = dataHome(platformEnv, appHome());
  const file = join(data, 'applications', APP_ENTRY_FILE);
  const themeIcon = join(data, 'icons/hicolor/512x512/apps/korva.png');
  try {
    const current = readIfThere(file);
    // The marker line decides who owns the file. Once a user removes it or sets another value, the
    // entry is left alone; an edit that keeps the marker is overwritten. A missing file passes
    // this test and is created.
    if (current !== null && !hasLine(current, 'X-KORVA-Managed', 'true')) {
      return { action: 'left-user-edited', file };
    }
    // An icon that is already there stays, even if `icon` has different content.
    if (!existsSync(themeIcon)) {
      mkdirSync(dirname(themeIcon), { recursive: true });
      copyFileSync(icon, themeIcon);
    }
    return { action: writeEntry(file, current, appEntry(target, themeIcon)), file };
  } catch (error) {
    return { action: 'failed', file, error: errorText(error) };
  }
}

/**
 * Has no default case, so with strict null checks the compiler reports an action that is added to
 * the union but not handled here.
 */
export function describeAutostart(outcome: AutostartOutcome): string {
  switch (outcome.action) {
    case 'written':
      return `[autostart] start at login ENABLED — wrote ${outcome.file} → ${outcome.target}`;
    case 'updated':
      return `[autostart] start at login now points at ${outcome.target} (${outcome.file})`;
    case 'unchanged':
      return `[autostart] start at login enabled (${outcome.file} → ${outcome.target})`;
    case 'left-disabled':
      return `[autostart] start at login is switched OFF by the user in ${outcome.file} — leaving it off`;
    case 'skipped':
      return `[autostart] NOT enabled: ${outcome.reason}`;
    case 'failed':
      return `[autostart] COULD NOT enable start at login (${outcome.file}): ${outcome.error}`;
  }
}

export function describeAppEntry(outcome: AppEntryOutcome): string {
  switch (outcome.action) {
    case 'written':
      return `[appEntry] added KORVA to the app menu (${outcome.file})`;
    case 'updated':
      return `[appEntry] app menu entry now points at this AppImage (${outcome.file})`;
    case 'unchanged':
      return `[appEntry] app menu entry present (${outcome.file})`;
    case 'left-user-edited':
      return `[appEntry] ${outcome.file} was edited by the user — leaving it as it is`;
    case 'skipped':
      return `[appEntry] not written: ${outcome.reason}`;
    case 'failed':
      return `[appEntry] COULD NOT write the app menu entry (${outcome.file}): ${outcome.error}`;
  }
}

/**
 * The result is compared with the file as a whole, so it must be the same text for the same path.
 * Changing a line here rewrites existing entries on the next call.
 */
export function desktopEntry(appImage: string): string {
  return entryText([
    'Name=KORVA',
    `Comment=${COMMENT}`,
    `Exec=${quoteExecArg(appImage)}`,
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
    'X-GNOME-Autostart-Delay=5',
  ]);
}

export function appEntry(appImage: string, iconPath: string): string {
  return entryText([
    'Name=KORVA',
    'GenericName=TV Recorder',
    `Comment=${COMMENT}`,
    `Exec=${quoteExecArg(appImage)}`,
    `Icon=${iconPath}`,
    'Terminal=false',
    'Categories=AudioVideo;Video;Recorder;',
    'StartupWMClass=trevik-agent',
  ]);
}

/**
 * Quotes a path for the `Exec` line. Every backslash is doubled, because the desktop unescapes the value twice. A percent
 * sign is doubled because it would start a field code such as `%f`. Browsers may leave one in a downloaded file's name.
 */
export function quoteExecArg(arg: string): string {
  // The order matters: the first step adds one backslash before each special character, and the
  // second doubles those too. For `/a$b%c` the steps give `"/a\$b%c"`, then `"/a\\$b%c"`, then
  // `"/a\\$b%%c"`. A backslash in the path ends up as four.
  return `"${arg.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\').replaceAll('%', '%%');
}

/**
 * Either key is enough, since desktops differ in which one they write when the user switches an
 * entry off.
 */
export function isDisabledByUser(content: string): boolean {
  return hasLine(content, 'Hidden', 'true') || hasLine(content, 'X-GNOME-Autostart-enabled', 'false');
}

export function autostartDir(env: { XDG_CONFIG_HOME?: string }, homedir: string): string {
  return join(absoluteOr(env.XDG_CONFIG_HOME, join(homedir, '.config')), 'autostart');
}

export function dataHome(env: { XDG_DATA_HOME?: string }, homedir: string): string {
  return absoluteOr(env.XDG_DATA_HOME, join(homedir, '.local', 'share'));
}

/**
 * `ensureLinuxAppEntry` looks for the marker line added here; without it, the next call would take
 * the agent's own entry for a user's. The empty last item ends the file with a newline.
 */
function entryText(lines: string[]): string {
  return ['[Desktop Entry]', 'Type=Application', ...lines, 'X-KORVA-Managed=true', ''].join('\n');
}

/**
 * Ignores case and spaces around the key and value, so `hidden = TRUE` matches `Hidden` and
 * `true`. The file's text is lowercased but `value` is not, so callers must pass it in lower case.
 * Joining the rest again keeps a value that contains `=` whole.
 */
function hasLine(content: string, key: string, value: string): boolean {
  return content.split('\n').some((line) => {
    const [left = '', ...right] = line.split('=');
    return left.trim().toLowerCase() === key.toLowerCase() && right.join('=').trim().toLowerCase() === value;
  });
}

/**
 * A relative path counts as no AppImage, because the desktop would not start the entry from this
 * process's working folder.
 */
function appImagePath(): string | null {
  const path = platformEnv.APPIMAGE;
  return path && isAbsolute(path) ? path : null;
}

/**
 * The XDG rules make relative paths invalid, so these are treated like an unset or empty variable.
 */
function absoluteOr(value: string | undefined, fallback: string): string {
  return value && isAbsolute(value) ? value : fallback;
}

/**
 * Null means that there is no file, which differs from an empty one: an empty app entry lacks the
 * marker and is left as the user's.
 */
function readIfThere(file: string): string | null {
  return existsSync(file) ? readFileSync(file, 'utf8') : null;
}

/**
 * Skips the write when nothing would change. A missing file is null, which never equals the wanted
 * text, so it is created.
 */
function writeEntry(file: string, current: string | null, wanted: string): Written {
  if (current === wanted) return 'unchanged';
  writeFileAtomic(file, wanted);
  return current === null ? 'written' : 'updated';
}
