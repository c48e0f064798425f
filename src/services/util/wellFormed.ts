/** Returns the text with a replacement character for each half of a surrogate pair: databases refuse text with halves. */
export function wellFormed(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\ufffd');
}
