/** Helpers for the texts of notifications. */

const MAX_NAMED_IN_SUMMARY = 5;

export function quoted(title: string): string {
  return `“${title}”`;
}

/** Returns the first titles, and how many more there are. */
export function namedList(titles: string[]): string {
  const more = titles.length - MAX_NAMED_IN_SUMMARY;
  const named = titles.slice(0, MAX_NAMED_IN_SUMMARY).join(', ');
  return more > 0 ? `${named} and ${more} more` : named;
}

/** Returns a duration such as "45 sec", "2 min" or "1 hr 31 min". */
export function minutes(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  if (whole < 60) return `${whole} sec`;
  const total = Math.round(seconds / 60);
  if (total < 60) return `${total} min`;
  const rest = total % 60;
  return `${Math.floor(total / 60)} hr${rest === 0 ? '' : ` ${rest} min`}`;
}

export function endsWithPunctuation(text: string): boolean {
  return /[.!?]$/.test(text);
}
