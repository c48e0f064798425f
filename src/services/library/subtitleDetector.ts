/** Matches subtitle files to a video by name, such as "Film.srt" and "Film.en.forced.srt" to "Film.mkv". */
import { parse } from 'node:path';
import { lookupLanguage } from '../../util/languageCodes.js';

export interface SubMatch {
  /** The two-letter language code; null when the file name contains none. */
  language: string | null;
  language_name: string | null;
  /** True for subtitles that are shown even when subtitles are off, such as translations of foreign dialogue. */
  forced: boolean;
  /** The extension without its dot. */
  format: string;
}

const ALLOWED_EXTS = new Set(['srt', 'ass', 'vtt', 'sub']);
const CASE_INSENSITIVE_FS = process.platform === 'darwin' || process.platform === 'win32';

export function isSubtitleName(name: string): boolean {
  return ALLOWED_EXTS.has(parse(name).ext.slice(1).toLowerCase());
}

/** Returns null if the file is not a subtitle of this video. `videoBase` is the video's name without extension. */
export function matchSubtitle(videoBase: string, candidateName: string): SubMatch | null {
  const { name: stem, ext } = parse(candidateName);
  const format = ext.slice(1).toLowerCase();
  if (!ALLOWED_EXTS.has(format)) return null;
  const fold = (text: string) => (CASE_INSENSITIVE_FS ? text.toLowerCase() : text);
  if (fold(stem.slice(0, videoBase.length)) !== fold(videoBase)) return null;

  const match: SubMatch = { language: null, language_name: null, forced: false, format };
  const rest = stem.slice(videoBase.length);
  if (rest === '') return match;
  if (!rest.startsWith('.')) return null;
  for (const tag of rest.slice(1).split('.')) {
    const language = lookupLanguage(tag);
    if (tag.toLowerCase() === 'forced' && !match.forced) {
      match.forced = true;
    } else if (language !== null && match.language === null) {
      match.language = language.code;
      match.language_name = language.name;
    } else {
      return null; // a second language, or a tag such as "commentary": players would show it as the normal subtitle
    }
  }
  return match;
}
