/** What the tray, the glance and the quit share about the agent as a whole. */

export type AgentState = 'online' | 'recording' | 'error';

let state: AgentState = 'online';
let repaint = () => {};

/** The tray's repaint; called after every change that it shows. */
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
