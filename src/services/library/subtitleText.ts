/** Converts subtitles to UTF-8, the encoding that players expect. */
import { isUtf8 } from 'node:buffer';
import { analyse } from 'chardet';

/** Enough to recognise a language. Some subtitles contain fonts of several megabytes. */
const SAMPLE_BYTES = 64 * 1024;
/** How sure a guess must be to count, in percent. Western texts can look a little like Chinese ones, but never more than this. */
const CHANCE = 10;

/** Returns the text of a subtitle file as UTF-8. Subtitles that are already in UTF-8 stay as they are. */
export function subtitleAsUtf8(bytes: Buffer): Buffer {
  const encoding = encodingOf(bytes);
  if (encoding === 'utf-8') return bytes;
  // Without `stream`, Node.js 20 reads Windows-1252 as Latin-1, which has no dashes and curly quotes.
  return Buffer.from(new TextDecoder(encoding).decode(bytes, { stream: true }));
}

/** A subtitle begins with a byte order mark or an ASCII character. In UTF-16, each of these characters has a zero byte. */
function encodingOf(bytes: Buffer): string {
  const [first, second] = bytes;
  if (second === 0 || (first === 0xff && second === 0xfe)) return 'utf-16le';
  if (first === 0 || (first === 0xfe && second === 0xff)) return 'utf-16be';
  if (isUtf8(bytes) || isNearlyUtf8(bytes)) return 'utf-8';
  const [guess] = analyse(bytes.subarray(0, SAMPLE_BYTES));
  const isBaltic = guess?.name === 'windows-1257'; // short Danish and Finnish texts look like it, too
  return guess === undefined || guess.confidence <= CHANCE || isBaltic ? 'windows-1252' : guess.name;
}

/** Returns true for UTF-8 with a few broken characters, which players show. Text in Windows-1252 has hardly any others. */
function isNearlyUtf8(bytes: Buffer): boolean {
  const special = bytes.toString('utf8').match(/\P{ASCII}/gu) ?? [];
  return special.filter((character) => character === '\uFFFD').length < special.length / 2;
}
