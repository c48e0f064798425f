/** Notifies the rest of the agent when the state of direct access changes. */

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
