/** Turns the published notes of a release into plain text: what has changed, and how the release was built. */
import { config } from '../../config.js';

export interface RenderedNotes {
  summary: string | null;
  /** The commit, signatures and checksums of the build. */
  provenance: string | null;
}

/** Everything from such a line on is provenance. */
const PROVENANCE_HEADING =
  /^\s*(?:<details\b|<\/?summary\b[^>]*>|#{1,6}\s*(?:build\s+)?provenance\b|\*{0,2}(?:build\s+)?provenance\*{0,2}\s*:?\s*$)/i;
const LEGACY_PROVENANCE = /built from\s+`?[\w.-]{1,100}\/[\w.-]{1,100}@/i;
const PROVENANCE_LINE =
  /^\s*[>*-]*\s*(?:commit|built from|signed|notari[sz]ed|stapled|team|sha256|checksum)\b/i;

const { domains, name, account } = config.releaseHost;
const DOMAIN = `(?:[\\w-]+\\.)*(?:${domains.map(escaped).join('|')})`;
/** What to replace in the notes, in this order. */
const FORGE_REFS: [RegExp, string][] = [
  [new RegExp(`<?(?:https?:)?//${DOMAIN}[^\\s)>\\]]*>?`, 'gi'), ''],
  [new RegExp(`(?<![\\w.-])${DOMAIN}`, 'gi'), ''],
  [/[\w.-]{1,100}\/[\w.-]{1,100}@(`?[0-9a-f]{7,40})/gi, '$1'],
  [new RegExp(`@?(?<![\\w-])${escaped(account)}(?![\\w-])(?:/[\\w.-]+)?`, 'gi'), ''],
  [new RegExp(name.split(' ').map(escaped).join('\\s*'), 'gi'), 'release host'],
  [/[ \t]{2,}/g, ' '],
];

export function renderReleaseNotes(notes: unknown): RenderedNotes {
  if (typeof notes !== 'string') return { summary: null, provenance: null };
  const summary: string[] = [];
  const provenance: string[] = [];
  let isPastHeading = false;
  for (const line of notes.split('\n')) {
    isPastHeading ||= PROVENANCE_HEADING.test(line);
    const isProvenance = isPastHeading || LEGACY_PROVENANCE.test(line) || PROVENANCE_LINE.test(line);
    (isProvenance ? provenance : summary).push(line);
  }
  return { summary: plainText(summary), provenance: plainText(provenance) };
}

/** Removes the links to the host where the releases are built, and its names. */
export function scrubForgeRefs(line: string): string {
  return FORGE_REFS.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), line);
}

/** Returns the lines without markup and with at most one empty line between paragraphs, or null without any text. */
function plainText(lines: string[]): string | null {
  const text = lines.map(plainLine).join('\n');
  return text.replace(/\n{3,}/g, '\n\n').replace(/^\n+|\n+$/g, '') || null;
}

function plainLine(line: string): string {
  const plain = line
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/<[^>]*>/g, '')
    .replaceAll('`', '')
    .replace(/^\s{0,3}#{1,6}\s*/, '')
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .replace(/^\s*[-*]\s+/, '• ');
  return scrubForgeRefs(plain).trimEnd();
}

function escaped(text: string): string {
  return text.replace(/[.*+?^$(){}|[\]\\]/g, '\\$&');
}
