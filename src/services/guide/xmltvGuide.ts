/**
 * Turns the tuner maker's guide (XMLTV) into the channels and programmes that the backend accepts. The document is
 * generated and flat, so this parser looks for a few known elements and ignores everything else.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { wellFormed } from '../../util/wellFormed.js';

export interface GuideChannel {
  GuideNumber: string;
  GuideName?: string;
  Guide: GuideProgramme[];
}

/** Times are Unix seconds. */
export interface GuideProgramme {
  Title: string;
  StartTime: number;
  EndTime: number;
  EpisodeTitle?: string;
  Synopsis?: string;
  SeriesID?: string;
  ProgramID?: string;
  /** "S07E04" */
  EpisodeNumber?: string;
  Categories?: string[];
  New?: boolean;
  /** Set for films only. */
  Year?: number;
  /** Set for everything except films. */
  OriginalAirdate?: number;
  ImageURL?: string;
}

interface Element {
  attributes: string;
  /** Null for an empty element such as `<new />`. */
  content: string | null;
}

const PROGRAMMES_PER_TURN = 500;
/** Each of these channels gets all programmes of the id, so a damaged guide with more could exhaust the memory. */
const MAX_CHANNELS_PER_ID = 10;
const NAMED_CHARACTERS = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
]);

/**
 * Returns the channels that have programmes. A guide can have many megabytes, so parsing lets other work run in between.
 * Rejects when too many channels share an id.
 */
export async function parseXmltv(xml: string): Promise<GuideChannel[]> {
  const channels: GuideChannel[] = [];
  /** The channels by XMLTV id. A station's ATSC 1.0 and ATSC 3.0 channels share one id. */
  const byId = new Map<string, GuideChannel[]>();
  for (const element of elements(xml, 'channel')) {
    const id = /^\s+id="([^"]+)"\s*$/.exec(element.attributes)?.[1];
    const channel = parseChannel(element);
    if (id === undefined || channel === null) continue;
    channels.push(channel);
    const key = decodeEntities(id);
    const sharing = [...(byId.get(key) ?? []), channel];
    if (sharing.length > MAX_CHANNELS_PER_ID) throw new Error('too many channels share one id');
    byId.set(key, sharing);
  }
  for (const [index, element] of elements(xml, 'programme').entries()) {
    if (index % PROGRAMMES_PER_TURN === 0) await nextTurn();
    const stations = byId.get(attr(element.attributes, 'channel') ?? '');
    const programme = stations && parseProgramme(element);
    if (programme) for (const { Guide } of stations) Guide.push(programme);
  }
  return channels.filter(({ Guide }) => Guide.length > 0);
}

/** Returns the Unix time of a text such as "20261022210000 +0000"; null for any other format. */
export function parseXmltvTime(time: string | undefined): number | null {
  const parts = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)(\d\d)\s*([+-])(\d\d)(\d\d)$/.exec(time?.trim() ?? '');
  if (parts === null) return null;
  const [, year = 0, month = 0, day, hour, minute, second] = parts.map(Number);
  const offsetMinutes = Number(parts[8]) * 60 + Number(parts[9]);
  const sign = parts[7] === '-' ? -1 : 1;
  return Date.UTC(year, month - 1, day, hour, minute, second) / 1000 - sign * offsetMinutes * 60;
}

export function decodeEntities(text: string): string {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (written, hex, decimal, name) => {
    if (name !== undefined) return NAMED_CHARACTERS.get(name.toLowerCase()) ?? written;
    const codePoint = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
    return codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : written;
  });
}

function parseChannel({ content }: Element): GuideChannel | null {
  const names = texts(content, 'display-name');
  const GuideNumber = firstText(content, 'lcn') ?? names.find((name) => /^\d+(\.\d+)?$/.test(name));
  if (GuideNumber === undefined) return null;
  return { GuideNumber, ...(names[0] && { GuideName: names[0] }), Guide: [] };
}

function parseProgramme({ attributes, content }: Element): GuideProgramme | null {
  const Title = firstText(content, 'title');
  const StartTime = parseXmltvTime(attr(attributes, 'start'));
  const EndTime = parseXmltvTime(attr(attributes, 'stop'));
  if (Title === undefined || StartTime === null || EndTime === null || EndTime <= StartTime) return null;
  const SeriesID = firstText(content, 'series-id');
  const numbers = elements(content, 'episode-num');
  const ProgramID = numberOf(numbers, 'dd_progid', /./);
  const Categories = texts(content, 'category').filter((category) => category !== '');
  const date = firstText(content, 'date') ?? '';
  const isFilm = /^MV/i.test(ProgramID ?? '') || /^MV/i.test(SeriesID ?? '');
  return {
    Title,
    StartTime,
    EndTime,
    EpisodeTitle: firstText(content, 'sub-title'),
    Synopsis: firstText(content, 'desc'),
    SeriesID,
    ProgramID,
    EpisodeNumber: numberOf(numbers, 'onscreen', /^S\d+E\d+$/i)?.toUpperCase(),
    Categories: Categories.length > 0 ? Categories : undefined,
    New: hasEmpty(content, 'new') || (hasEmpty(content, 'previously-shown') ? false : undefined),
    Year: isFilm && /^\d{4}/.test(date) ? Number(date.slice(0, 4)) : undefined,
    OriginalAirdate: isFilm ? undefined : (parseXmltvTime(`${date}000000 +0000`) ?? undefined),
    ImageURL: elements(content, 'icon')
      .map((icon) => attr(icon.attributes, 'src'))
      .find(Boolean),
  };
}

/** Returns the last episode number of the given numbering system that matches the form. */
function numberOf(numbers: Element[], system: string, form: RegExp): string | undefined {
  return numbers
    .filter(({ attributes }) => attr(attributes, 'system') === system)
    .map((number) => textOf(number) ?? '')
    .findLast((number) => form.test(number));
}

/**
 * Returns the elements of this name, each up to the nearest closing tag. Searches forward only, so that a truncated
 * document, or one without closing tags, takes no longer than a complete one.
 */
function elements(xml: string | null, name: string): Element[] {
  const found: Element[] = [];
  const closing = `</${name}>`;
  let at = 0;
  while (xml !== null) {
    const start = xml.indexOf(`<${name}`, at);
    if (start === -1) break;
    const nameEnd = start + 1 + name.length;
    at = nameEnd;
    if (!/[\s/>]/.test(xml.charAt(nameEnd))) continue; // another element whose name starts the same
    const tagEnd = xml.indexOf('>', nameEnd);
    if (tagEnd === -1) break;
    const attributes = xml.slice(nameEnd, tagEnd);
    at = tagEnd + 1;
    if (attributes.endsWith('/')) {
      found.push({ attributes: attributes.slice(0, -1), content: null });
      continue;
    }
    const end = xml.indexOf(closing, at);
    if (end === -1) break;
    found.push({ attributes, content: xml.slice(at, end) });
    at = end + closing.length;
  }
  return found;
}

function attr(attributes: string, name: string): string | undefined {
  const value = new RegExp(`\\b${name}="([^"]*)"`).exec(attributes)?.[1];
  return value === undefined ? undefined : decode(value);
}

function texts(xml: string | null, name: string): string[] {
  return elements(xml, name).flatMap((element) => textOf(element) ?? []);
}

function firstText(xml: string | null, name: string): string | undefined {
  return texts(xml, name)[0] || undefined;
}

function textOf({ content }: Element): string | null {
  return content === null ? null : decode(content.trim());
}

function hasEmpty(xml: string | null, name: string): boolean {
  return elements(xml, name).some(({ content }) => !content?.trim());
}

/** Replaces character references. Only they can produce half of a surrogate pair, so other texts need no repair. */
function decode(text: string): string {
  return text.includes('&') ? wellFormed(decodeEntities(text)) : text;
}
