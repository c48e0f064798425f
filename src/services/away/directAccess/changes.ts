/** Tells the rest of the agent that direct access has something new to show. */

let onChange = () => {};

export function setDirectChangeListener(listener: () => void): void {
  onChange = listener;
}

export function changed(): void {
  try {
    onChange();
  } catch (error) {
    console.warn('[direct] the change could not be shown', error);
  }
}
