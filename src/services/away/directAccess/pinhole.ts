/**
 * Opens the router's IPv6 firewall for the direct listener. Call these functions only from a step of `reconcile.ts`.
 */
import { orNull } from '../../../util/orNull.js';
import type { DirectMode } from '../../core/userConfig.js';
import { readStoreFile, writeStoreFile } from '../directCert.js';
import { directV6Enabled } from '../directIpv6.js';
import type { Pinhole, PinholeAttempt, PinholeFailureState, PinholeRequest } from '../ipv6Pinhole.js';
import {
  attemptPinhole,
  defaultGatewayV6,
  deserialisePinhole,
  removePinhole,
  renewPinhole,
  serialisePinhole,
} from '../ipv6Pinhole.js';
import { readGrant, readIgdService } from '../storedGrants.js';
import { arming } from './arming.js';
import { currentGlobalIpv6, knownGlobalIpv6 } from './globalIpv6.js';
import { leaseSec, resolveGateway } from './mapping.js';
import { RouterGrant } from './routerGrant.js';

/**
 * What the backend is told: a failure state from the last request, or whether the pinhole is held
 * now. 'manual' means that the user opens the port and this computer has an IPv6 address.
 */
export type ReportedPinholeState = PinholeFailureState | 'open' | 'closed' | 'manual';

/**
 * Kept apart from `pinhole.json`, which is deleted once no grant is left, so the method that
 * worked outlives a closed pinhole.
 */
const LAST_GOOD_FILE = 'pinhole-last.json';

export const pinhole = new RouterGrant<Pinhole>({
  name: 'IPv6 pinhole',
  file: 'pinhole.json',
  serialise: serialisePinhole,
  deserialise: deserialisePinhole,
  remove: removePinhole,
  describePort: ({ port }) => `port ${port}`,
});

/** The result of the last request to the router. The state is null before the first request. */
export const lastAnswer = {
  state: null as PinholeFailureState | 'open' | null,
  error: null as string | null,
};

/**
 * Drops the held pinhole, asks for a new one, and lets `settle` store the result before
 * `lastAnswer` changes.
 */
export async function openPinhole(port: number): Promise<void> {
  await pinhole.drop(); // it is for another port, or could not be renewed
  if (!directV6Enabled() || !arming.v6Allowed) return;
  const attempt = await askForPinhole(port);
  // Failures go through here too, because `settle` notes their time and `reconcile.ts` then waits
  // before asking again. False means that the port is no longer served and was closed again, so
  // `lastAnswer` stays as it was.
  if (!(await pinhole.settle(port, attempt.ok ? attempt.pinhole : null))) return;
  if (!attempt.ok) {
    const { state, error } = attempt;
    lastAnswer.state = state;
    // These two states explain themselves, so they are reported without an error text.
    lastAnswer.error = state === 'not_needed' || state === 'no_address' ? null : error;
    console.log(`[direct] IPv6 pinhole: ${state} (${error})`);
    return;
  }
  const { method, service, lifetimeSec } = attempt.pinhole;
  lastAnswer.state = 'open';
  lastAnswer.error = null;
  // If this write fails, the pinhole stays open and only the shortcut in `askForPinhole` is
  // affected.
  orNull(() => writeStoreFile(LAST_GOOD_FILE, JSON.stringify({ method, service })));
  console.log(`[direct] ${method} opened an IPv6 pinhole for port ${port} for ${lifetimeSec}s`);
}

/** Renews the pinhole. Opens a new one when this computer's address has changed or the router no longer has it. */
export async function prolongPinhole(held: Pinhole): Promise<void> {
  const address = await currentGlobalIpv6();
  if (address !== held.address) return openPinhole(held.port);
  // A rejected renewal counts like a refused one: both lead to a new request below.
  const renewed = await renewPinhole(held, leaseSec()).catch(() => null);
  // Restarts the renewal time: a lifetime of 3600 s is renewed again after 1800 s.
  if (renewed) await pinhole.settle(held.port, renewed);
  else await openPinhole(held.port);
}

/** Returns the state for the backend. */
export function reportedPinholeState(mode: DirectMode): ReportedPinholeState {
  const hasAddress = knownGlobalIpv6() !== null;
  if (mode === 'manual') return hasAddress ? 'manual' : 'no_address';
  if (pinhole.held) return 'open';
  if (lastAnswer.state === null) return hasAddress ? 'closed' : 'no_address';
  // Nothing is held here, so a last answer of 'open' means that the pinhole has been dropped
  // since.
  return lastAnswer.state === 'open' ? 'closed' : lastAnswer.state;
}

/**
 * Tries the method that worked last time first, then makes the unrestricted request.
 */
async function askForPinhole(port: number): Promise<PinholeAttempt> {
  const address = await currentGlobalIpv6();
  const routerV6 = address === null ? null : await defaultGatewayV6();
  const request: PinholeRequest = {
    address,
    port,
    leaseSec: leaseSec(),
    gatewayV4: await resolveGateway(),
    gatewayV6: routerV6 === null ? null : { host: routerV6 },
  };
  const { method, service } = readGrant(readStoreFile(LAST_GOOD_FILE) ?? '');
  if (address !== null && (method === 'upnp' || method === 'pcp')) {
    const attempt = await attemptPinhole({ ...request, only: method, service: readIgdService(service) });
    // A failure here is not returned, since another method may still work.
    if (attempt.ok) return attempt;
  }
  return attemptPinhole(request);
}
