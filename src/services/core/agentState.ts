/** The state of the agent as a whole, which the tray shows. */

export type AgentState = 'online' | 'recording' | 'error';

let state: AgentState = 'online';
let repaint = () => {};

/** Sets the function that updates the tray. It is called after every change that the tray shows. */
export function setTrayRepaint(updateTray: () => void): void {
  repaint = updateTray;
}

export function updateTray(): void {
  repaint();
}

export function getState(): AgentState {
  return state;
}

export function setState(next: AgentState): void {
  state = next;
  repaint();
}
