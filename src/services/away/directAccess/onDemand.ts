/** Opens the router's port when the backend announces a viewer. */
import type { DirectMode } from '../../core/userConfig.js';
import { getDirectMode, getDirectPort } from '../../core/userConfig.js';
import { directV6Enabled } from '../directIpv6.js';
import type { MappingMethod } from '../portMapping.js';
import { armed, arming, noteDirectActivity, ON_DEMAND_IDLE_MS } from './arming.js';
import { changed } from './changes.js';
import { knownGlobalIpv6 } from './globalIpv6.js';
import { isServing, listening } from './listener.js';
import { learned, mapNow, mapping } from './mapping.js';
import type { ReportedPinholeState } from './pinhole.js';
import { openPinhole, pinhole, reportedPinholeState } from './pinhole.js';
import { enqueue } from './reconcile.js';

export interface DirectOpenResult extends Partial<V6OpenFields> {
  /** True when the port is open for IPv4. */
  ok: boolean;
  alreadyOpen: boolean;
  method: MappingMethod | 'manual' | null;
  externalPort: number | null;
  externalIp: string | null;
  ms: number;
  /** How long the port stays open after the last request. Null when it always stays open. */
  closesInSec: number | null;
  error: string | null;
}

interface V6OpenFields {
  /** True when the port is open for IPv6. */
  v6Ok: boolean;
  pinholeOpen: boolean;
  pinholeState: ReportedPinholeState;
  globalIpv6: string | null;
  v6Port: number;
}

/** How long a failed attempt is not repeated. Shorter than in `reconcile.ts`, because a viewer is waiting. */
const ASK_AGAIN_MS = 120_000;

/** Opens the port if necessary. Never rejects. `reason` is only logged. */
export async function openDirectOnDemand(reason: string): Promise<DirectOpenResult> {
  let result = refusal('internal error');
  await enqueue(async () => {
    result = await open(reason);
  });
  return result;
}

async function open(reason: string): Promise<DirectOpenResult> {
  const startedAt = performance.now(); // not affected by changes of the clock
  const [mode, port] = [getDirectMode(), getDirectPort()];
  if (!armed() || mode === 'off') return refusal('direct is off');
  if (!isServing(port)) return refusal(listening.error ?? 'listener not running');
  if (mode === 'manual') {
    const forwardedByUser = { method: 'manual', externalPort: port, externalIp: null } as const;
    const result = { ok: true, alreadyOpen: true, ...forwardedByUser, ms: 0, closesInSec: null, error: null };
    return { ...result, ...v6OpenFields(mode, port) };
  }

  noteDirectActivity();
  const alreadyOpen = mapping.held?.internalPort === port;
  const asksRouter = !alreadyOpen && !mapping.failedSince(port, ASK_AGAIN_MS);
  if (asksRouter) await mapNow(port);
  const asksV6 = directV6Enabled() && arming.v6Allowed && pinhole.held?.port !== port;
  if (asksV6 && !pinhole.failedSince(port, ASK_AGAIN_MS)) await openPinhole(port);
  const ms = Math.round(performance.now() - startedAt);
  if (asksRouter || asksV6) changed();
  if (asksRouter) logAttempt(reason, ms);
  return { ...ipv4Result(alreadyOpen), ms, ...v6OpenFields(mode, port) };
}

function ipv4Result(alreadyOpen: boolean): DirectOpenResult {
  const { held } = mapping;
  if (held === null) return refusal(learned.error ?? 'no protocol mapped the port');
  return {
    ok: true,
    alreadyOpen,
    method: held.method,
    externalPort: held.externalPort,
    externalIp: held.externalIp ?? learned.externalIp,
    ms: 0,
    closesInSec: arming.onDemandAllowed ? ON_DEMAND_IDLE_MS / 1000 : null,
    error: null,
  };
}

function refusal(error: string): DirectOpenResult {
  const nothing = { method: null, externalPort: null, externalIp: null, closesInSec: null };
  return { ok: false, alreadyOpen: false, ...nothing, ms: 0, error };
}

/** Returns undefined when IPv6 is switched off. */
function v6OpenFields(mode: DirectMode, port: number): V6OpenFields | undefined {
  if (!directV6Enabled()) return undefined;
  const pinholeState = reportedPinholeState(mode);
  return {
    v6Ok: pinholeState === 'open' || pinholeState === 'not_needed' || pinholeState === 'manual',
    pinholeOpen: pinhole.held !== null,
    pinholeState,
    globalIpv6: knownGlobalIpv6(),
    v6Port: port,
  };
}

function logAttempt(reason: string, ms: number): void {
  const { held } = mapping;
  if (held)
    console.log(
      `[direct] on-demand: opened ${held.method} external ${held.externalPort} in ${ms} ms (${reason}); closes ${ON_DEMAND_IDLE_MS / 60_000} min after the last direct request`,
    );
  else
    console.warn(
      `[direct] on-demand: could not open the router port in ${ms} ms (${reason}): ${learned.error ?? 'unknown'}`,
    );
}
