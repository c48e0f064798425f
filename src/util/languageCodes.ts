/** The languages that can be named in a file name, with their ISO 639 codes. */

export interface Language {
  /** Two letters, ISO 639-1. */
  code: string;
  name: string;
}

/** The name, the two-letter code, and the one or two three-letter codes. */
const LANGUAGES = [
  ['English', 'en', 'eng'],
  ['Spanish', 'es', 'spa'],
  ['French', 'fr', 'fra', 'fre'],
  ['German', 'de', 'deu', 'ger'],
  ['Italian', 'it', 'ita'],
  ['Portuguese', 'pt', 'por'],
  ['Dutch', 'nl', 'nld', 'dut'],
  ['Swedish', 'sv', 'swe'],
  ['Norwegian', 'no', 'nor'],
  ['Danish', 'da', 'dan'],
  ['Finnish', 'fi', 'fin'],
  ['Polish', 'pl', 'pol'],
  ['Russian', 'ru', 'rus'],
  ['Ukrainian', 'uk', 'ukr'],
  ['Czech', 'cs', 'ces', 'cze'],
  ['Greek', 'el', 'ell', 'gre'],
  ['Turkish', 'tr', 'tur'],
  ['Arabic', 'ar', 'ara'],
  ['Hebrew', 'he', 'heb'],
  ['Hindi', 'hi', 'hin'],
  ['Japanese', 'ja', 'jpn'],
  ['Korean', 'ko', 'kor'],
  ['Chinese', 'zh', 'zho', 'chi'],
  ['Thai', 'th', 'tha'],
  ['Vietnamese', 'vi', 'vie'],
  ['Indonesian', 'id', 'ind'],
  ['Malay', 'ms', 'msa', 'may'],
  ['Romanian', 'ro', 'ron', 'rum'],
  ['Hungarian', 'hu', 'hun'],
  ['Bulgarian', 'bg', 'bul'],
] as const;

const byAlias = new Map(
  LANGUAGES.flatMap(([name, code, ...others]) =>
    [code, ...others].map((alias): [string, Language] => [alias, { code, name }]),
  ),
);

/** Returns the language of a two- or three-letter code in any case, else null. */
export function lookupLanguage(token: string): Language | null {
  return byAlias.get(token.toLowerCase()) ?? null;
}
