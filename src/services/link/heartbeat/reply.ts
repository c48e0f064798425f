/**
 * Applies the backend's reply to a heartbeat. A missing field changes nothing, except that a missing relay ticket
 * ends the relay connection.
 */
import type { JsonRecord } from '../../../util/records.js';
import { asRecord, textOrNull } from '../../../util/records.js';
import { applyDirectFromHeartbeat } from '../../away/directAccess.js';
import { updateTray } from '../../core/agentState.js';
import type { SeriesProblem } from '../../notifications/seriesAlerts.js';
import { syncSeriesProblems } from '../../notifications/seriesAlerts.js';
import { applyClaimResponse } from '../../recording/deviceClaim.js';
import { pollScheduleNow } from '../../recording/scheduler.js';
import { applyReleaseFromHeartbeat, applySecurityFromHeartbeat } from '../../update/updater.js';
import { applyServerRelayHosts, setRelayTicket } from '../relayLink.js';

/** `isSameSession` is false when another account has signed in since the heartbeat was sent. */
export function applyReply(
  reply: JsonRecord,
  { isSameSession, sentAtMs }: { isSameSession: boolean; sentAtMs?: number },
): void {
  // First, so that this agent stops using a tuner that now belongs to another agent.
  if (applyClaimResponse(reply.deviceClaims, reply.standby, sentAtMs)) {
    updateTray();
    pollScheduleNow(); // the programmes of another agent may now be for this one to record
  }
  reportSeriesRuleAlerts(reply.seriesRuleAlerts);
  applyServerRelayHosts(reply.relayHosts); // before the ticket, which starts the connection
  if (isSameSession) {
    setRelayTicket(asRecord(reply.relayAttach).token);
    void applyDirectFromHeartbeat(reply.direct); // not awaited, because the router may take seconds
  }
  applyReleaseFromHeartbeat(reply.latestRelease);
  applySecurityFromHeartbeat(reply); // after the release, because it may start the download
}

/** Reports the current series problems. The list is always complete, so a rule that is not in it works again. */
export function reportSeriesRuleAlerts(rows: unknown): void {
  if (Array.isArray(rows)) syncSeriesProblems(rows.flatMap(parseProblem));
}

function parseProblem(raw: unknown): SeriesProblem[] {
  const row = asRecord(raw);
  const ruleId = textOrNull(row.ruleId);
  const title = textOrNull(row.title);
  if (ruleId === null || title === null) return [];
  const { channelNumber } = row;
  return [
    {
      ruleId,
      title,
      status: textOrNull(row.status) ?? 'unknown',
      detail: textOrNull(row.detail),
      lastExpandedAt: textOrNull(row.lastExpandedAt),
      seriesMode: textOrNull(row.seriesMode),
      channelNumber: typeof channelNumber === 'number' ? String(channelNumber) : textOrNull(channelNumber),
    },
  ];
}
