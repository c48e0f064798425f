/** Reads the page on which a device shows one of its tuners: two facts that its status list lacks. */

export interface TunerPageFacts {
  /** What the demodulator is locked to, "8vsb" for example. */
  modulation: string | null;
  programNumber: number | null;
}

/** A table row of exactly two plain cells. */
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

/** The page's values by their labels in lower case. */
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

/** An idle tuner's page says "none" in every cell. */
function present(value = ''): string | null {
  return value === '' || value.toLowerCase() === 'none' ? null : value;
}
