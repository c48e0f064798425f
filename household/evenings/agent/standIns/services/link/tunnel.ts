/** The simulated home keeps the connection to the backend. `link/tunnel/dispatch.ts` handles its messages. */
import { outside } from '../../../outside.js';

export const startTunnel = () => outside.openTunnel();
export const followSignedInAccount = () => outside.openTunnel();
