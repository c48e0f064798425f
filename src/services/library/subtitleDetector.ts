/** Finds the subtitle files of a video by their names: "Film.mkv" has "Film.srt" and "Film.en.forced.srt". */
import { parse } from 'node:path';
import { lookupLanguage } from '../util/languageCodes.js';

export interface SubMatch {
  /** The two-letter code; null when the name states no language. */
  language: string | null;
  language_name: string | null;
  /** Shown also to viewers who have subtitles off, for dialogue in a foreign language. */
  forced: boolean;
  /** The extension without its dot. */
  format: string;
}

const ALLOWED_EXTS = new Set(['srt', 'ass', 'vtt', 'sub']);
const CASE_INSENSITIVE_FS = process.platform === 'darwin' || process.platform === 'win32';

export function isSubtitleName(name: string): boolean {
  return ALLOWED_EXTS.has(parse(name).ext.slice(1).toLowerCase());
}

/** Returns null when the file is no subtitle of this video. `videoBase` is the video's name without its extension. */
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
