/** Opens the agent's windows for the tray, the glance and the notifications. */

export interface AgentWindows {
  showDetails(): void;
  /** Called for a click on the tray icon, with its position on the screen if the desktop reports it. */
  toggleGlance(at: { x: number; y: number } | null): void;
  hideGlance(): void;
  showDirectPort(): void;
}

/** A missing function means that there is no such window. The rows that would open it are then missing, too. */
export const agentWindows: Partial<AgentWindows> = {};
