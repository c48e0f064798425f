/** Reads the web page of a single tuner, which has two facts that the status list lacks. */

export interface TunerPageFacts {
  /** The modulation that the tuner is locked to, such as "8vsb". */
  modulation: string | null;
  programNumber: number | null;
}

/** Matches a table row with exactly two plain cells. */
const ROW =
  /<tr(?:\s[^<>]*)?>\s*<td(?:\s[^<>]*)?>((?:(?!<\/?td\b).)*)<\/td>\s*<td(?:\s[^<>]*)?>((?:(?!<\/?td\b).)*)<\/td>\s*<\/tr>/gis;

const ENTITIES: [RegExp, string][] = [
  [/&nbsp;/gi, ' '],
  [/&amp;/gi, '&'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&#39;/g, "'"],
];

export function parseTunerPage(html: unknown): TunerPageFacts {
  const rows = tunerPageRows(html);
  const programNumber = present(rows.get('program number'));
  return {
    modulation: present(rows.get('modulation lock')),
    programNumber: programNumber !== null && /^\d+$/.test(programNumber) ? Number(programNumber) : null,
  };
}

/** Returns the page's values by their labels in lower case. */
export function tunerPageRows(html: unknown): Map<string, string> {
  const rows = new Map<string, string>();
  if (typeof html !== 'string') return rows;
  for (const [, label = '', value = ''] of html.matchAll(ROW)) {
    const key = cellText(label).toLowerCase();
    if (key !== '') rows.set(key, cellText(value));
  }
  return rows;
}

function cellText(html: string): string {
  const decoded = ENTITIES.reduce(
    (text, [entity, character]) => text.replace(entity, character),
    html.replace(/<[^<>]*>/g, ''),
  );
  return decoded.replace(/\s+/g, ' ').trim();
}

/** The page of an idle tuner has "none" in every cell. */
function present(value = ''): string | null {
  return value === '' || value.toLowerCase() === 'none' ? null : value;
}
