/**
 * Defines the names of folders below the recordings folder, made from a show's title or given by the user.
 */

type FolderNameVerdict = { ok: true; name: string } | { ok: false; reason: string };

/** The longest name that file systems allow. */
export const NAME_MAX_BYTES = 255;
export const SAVE_FOLDER_MAX_LEN = 100;

const FORBIDDEN = /[/\\:*?"<>|]/g;
const RESERVED = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(?=\.|$)/i;
const UNNAMED = 'Unknown';

export function tidySpaces(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

/** Converts a text from the guide into a part of a file or folder name. The result may be empty. */
export function nameFromTitle(title: string, maxBytes = NAME_MAX_BYTES): string {
  return cutToBytes(tidySpaces(title.replaceAll('\0', '').replace(FORBIDDEN, '-')), maxBytes);
}

/** Returns the name of a show's folder, which is used unless the user chooses another; never empty. */
export function showFolderName(title: string, platform: NodeJS.Platform = process.platform): string {
  const name = nameFromTitle(title);
  if (platform !== 'win32') return name || UNNAMED;
  // Windows silently removes trailing dots and reserves some names for devices.
  return nameFromTitle(name.replace(/[. ]+$/, '').replace(RESERVED, '$1_')) || UNNAMED;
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
