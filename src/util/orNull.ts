/** Returns the result of `read`, or null when it throws, such as for a missing file. */
export function orNull<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
