/** Null for what cannot be read: a file that is missing, or one that went away a moment ago. */
export function orNull<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
