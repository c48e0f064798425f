/** Applies what the backend answers to a heartbeat. A field that is absent changes nothing; only a relay needs its ticket every time. */
import { applyDirectFromHeartbeat } from '../../away/directAccess.js';
import type { SeriesProblem } from '../../notifications/seriesAlerts.js';
import { syncSeriesProblems } from '../../notifications/seriesAlerts.js';
import { applyClaimResponse } from '../../recording/deviceClaim.js';
import type { JsonRecord } from '../../util/records.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { applyServerRelayHosts, setRelayTicket } from '../relayLink.js';

/** `isSameSession`: the session that the reply was meant for is still the one signed in here. */
export function applyReply(reply: JsonRecord, { isSameSession }: { isSameSession: boolean }): void {
  applyClaimResponse(reply.deviceClaims, reply.standby); // first: whoever lost a tuner must let go of it
  reportSeriesRuleAlerts(reply.seriesRuleAlerts);
  applyServerRelayHosts(reply.relayHosts); // before the ticket, which dials at once
  if (!isSameSession) return;
  setRelayTicket(asRecord(reply.relayAttach).token);
  void applyDirectFromHeartbeat(reply.direct); // the router may take seconds
}

/** The whole set every time, so that an absent rule has recovered; no set at all says nothing. */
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
