/**
 * Defines the names of folders below the recordings folder, made from a show's title or given by the user.
 */

type FolderNameVerdict = { ok: true; name: string } | { ok: false; reason: string };

/** The longest name that file systems allow. */
export const NAME_MAX_BYTES = 255;
/** The longest name that every drive takes. Encrypted folders allow the shortest names. */
export const PORTABLE_NAME_MAX_BYTES = 143;
export const SAVE_FOLDER_MAX_LEN = 100;

const FORBIDDEN = /[/\\:*?"<>|]/g;
/** Drives from Windows refuse them. Tabs and line breaks become spaces instead. */
const INVISIBLE = /[^\P{Cc}\s]/gu;
const RESERVED = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i;
const UNNAMED = 'Unknown';

export function tidySpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Converts a text from the guide into a part of a file or folder name. The result may be empty. */
export function nameFromTitle(title: string, maxBytes = NAME_MAX_BYTES): string {
  return cutToBytes(tidySpaces(title.replace(INVISIBLE, '').replace(FORBIDDEN, '-')), maxBytes);
}

/** Returns the name of a show's folder, which is used unless the user chooses another; never empty. */
export function showFolderName(title: string, platform: NodeJS.Platform = process.platform): string {
  const name = nameFromTitle(title);
  return platform === 'win32' ? portableName(name, NAME_MAX_BYTES) : name || UNNAMED;
}

/**
 * Converts the name of a folder into one that every drive takes. Windows and the drives that come from it refuse or remove
 * dots at the end, and reserve some names for devices.
 */
export function portableName(name: string, maxBytes = PORTABLE_NAME_MAX_BYTES): string {
  const allowed = withoutDotsAtEnd(name).replace(RESERVED, '$1_');
  return withoutDotsAtEnd(cutToBytes(allowed, maxBytes)) || UNNAMED;
}

/**
 * Checks a folder name from the user. Only spaces are changed, so that users get the folder that they named.
 */
export function checkFolderName(value: unknown): FolderNameVerdict {
  const refuse = (reason: string): FolderNameVerdict => ({ ok: false, reason });
  if (typeof value !== 'string') return refuse('Folder name must be text.');
  const name = tidySpaces(value);
  if (name === '') return refuse('Folder name is empty.');
  if (name.length > SAVE_FOLDER_MAX_LEN) {
    return refuse(`Folder name is longer than ${SAVE_FOLDER_MAX_LEN} characters.`);
  }
  if ([...name].some(isControlCharacter)) return refuse('Folder name contains a control character.');
  if (name.search(FORBIDDEN) !== -1) return refuse(`A folder name can't contain / \\ : * ? " < > |`);
  if (name.startsWith('.')) return refuse("A folder name can't start with a dot.");
  if (name.endsWith('.')) return refuse("A folder name can't end with a dot.");
  if (RESERVED.test(name)) return refuse('That name is reserved by Windows.');
  return { ok: true, name };
}

function isControlCharacter(character: string): boolean {
  return character < ' ' || character === '\x7f';
}

function withoutDotsAtEnd(name: string): string {
  return name.replace(/[. ]+$/, '');
}

/** Shortens a text at its end without splitting a visible character. */
function cutToBytes(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  let kept = '';
  let bytes = 0;
  for (const { segment } of new Intl.Segmenter().segment(text)) {
    bytes += Buffer.byteLength(segment);
    if (bytes > maxBytes) break;
    kept += segment;
  }
  return kept.trimEnd();
}
