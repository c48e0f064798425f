/** Direct access: players away from home come straight to this recorder, with tickets that the backend has issued. */
import { onAccountChange } from '../../session/auth.js';
import { asRecord } from '../util/records.js';
import { setDirectCredentials } from '../viewers/callerGate.js';
import { applyArming, forgetGrant, getDirectCredentials, keepKeyCopy } from './directAccess/arming.js';
import { changed } from './directAccess/changes.js';

export { getDirectCredentials } from './directAccess/arming.js';
export { setDirectChangeListener } from './directAccess/changes.js';

setDirectCredentials(getDirectCredentials);
onAccountChange(() => void forgetDirectKey());

/** Takes the `direct` member of a heartbeat's reply. Where it is missing nothing changes and nothing is confirmed. */
export function applyDirectFromHeartbeat(raw: unknown): void {
  if (raw !== undefined) applyArming(asRecord(raw));
}

/** At a sign-out: the next account must not inherit the key. */
export async function forgetDirectKey(): Promise<void> {
  forgetGrant();
  changed();
  await keepKeyCopy(null);
}
