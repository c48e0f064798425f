/** Puts times and numbers into words, in the computer's locale. */
const DAY_MS = 86_400_000;

/** Returns "1 alert" or "2 alerts". */
export function plural(count, word) {
  return `${count} ${word}${count === 1 ? '' : 's'}`;
}

export function clockTime(ms) {
  return new Date(ms).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' });
}

/** Returns how many midnights lie between now and the time, negative for the past. Days can have 23 or 25 hours. */
export function daysUntil(ms, now = Date.now()) {
  const midnight = (at) => new Date(at).setHours(0, 0, 0, 0);
  return Math.round((midnight(ms) - midnight(now)) / DAY_MS);
}

/** Returns "", "Tomorrow ", "Wed " or "Mar 5 ", for times ahead. */
export function dayPrefix(ms, now) {
  const days = daysUntil(ms, now);
  if (days <= 0) return '';
  if (days === 1) return 'Tomorrow ';
  const name = days < 7 ? { weekday: 'short' } : { month: 'short', day: 'numeric' };
  return `${new Date(ms).toLocaleDateString([], name)} `;
}

/** Returns "Today at 7:42 PM", "Monday at 7:42 PM" or "Mar 5 at 7:42 PM", for times behind. */
export function alertWhen(ms, now) {
  const days = daysUntil(ms, now);
  const time = clockTime(ms);
  if (days >= 0) return `Today at ${time}`;
  if (days === -1) return `Yesterday at ${time}`;
  const name = days > -7 ? { weekday: 'long' } : { month: 'short', day: 'numeric' };
  return `${new Date(ms).toLocaleDateString([], name)} at ${time}`;
}
