/** Replaces single halves of surrogate pairs, because databases refuse text that contains them. */
export function wellFormed(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\ufffd');
}
