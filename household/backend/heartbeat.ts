/** Answers heartbeats: which agent records from which tuner device, and which relay it may use. */
import type { JsonRecord } from '../../src/util/records.js';
import type { Relay } from '../relay/relay.js';
import type { DirectState } from './direct.js';
import type { ReleasesState } from './releases.js';
import type { Router } from './router.js';

export interface HeartbeatState {
  /** The agent that records from each tuner device, by device id. This is the first agent that reported the device. */
  readonly recorders: Map<string, { agentId: string; label: string }>;
  relay: Relay | null;
  /** Replaces the normal reply when it is not null. */
  reply: JsonRecord | null;
}

export function addHeartbeatRoute(
  router: Router,
  direct: DirectState,
  releases: ReleasesState,
): HeartbeatState {
  const state: HeartbeatState = { recorders: new Map(), relay: null, reply: null };

  const claim = (id: string, agentId: string, label: string) => {
    const recorder = state.recorders.get(id) ?? { agentId, label };
    state.recorders.set(id, recorder);
    const granted = recorder.agentId === agentId;
    return {
      hdhomerunId: id,
      granted,
      outcome: granted ? 'acquired' : 'denied',
      ownerAgentId: recorder.agentId,
      ownerAgentLabel: recorder.label,
    };
  };

  router.route('POST /system/heartbeat', ({ body, account }) => {
    const { agentId, agentLabel, deviceIds, releasing } = body;
    const ids = Array.isArray(deviceIds) ? deviceIds.map(String) : [];
    if (releasing === true) {
      for (const id of ids) if (state.recorders.get(id)?.agentId === agentId) state.recorders.delete(id);
      return { body: {} };
    }
    if (state.reply !== null) return { body: state.reply };
    const { relay } = state;
    return {
      body: {
        deviceClaims: ids.map((id) => claim(id, String(agentId), String(agentLabel))),
        relayHosts: relay ? [relay.url] : [],
        relayAttach: relay ? { token: relay.issueTicket(String(account), String(agentId)) } : undefined,
        seriesRuleAlerts: [],
        direct: direct.reply,
        ...releases,
      },
    };
  });

  return state;
}
