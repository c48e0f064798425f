/** Writes the text that a user copies into a support request. */
import { config } from '../../config.js';
import { redact } from '../../util/redact.js';
import { getLogFilePath, getLogTail } from '../core/log.js';
import type { ListedRecording } from '../library/recentRecordings.js';
import type { UpdateAdvice } from '../update/updateAdvice.js';
import type { BuildIdentity } from '../uptime/buildIdentity.js';
import { getBuildIdentity } from '../uptime/buildIdentity.js';
import type { DetailsSnapshot } from './statusSnapshot.js';

const LOG_LINES = 200;
/**
 * Limits only the titles in brackets. The number printed before them is still the full
 * missed.count.
 */
const MISSED_LISTED = 3;
/**
 * This is 1024 × 1024, so recording sizes are binary, unlike the decimal GB of the disk line:
 * 1,073,741,824 bytes read as 1024 MB.
 */
const BYTES_PER_MIB = 1_048_576;

/** Every fact has a line. A fact that is not known reads "never", "unavailable", "?" or "-". */
export function buildDiagnosticsText(snapshot: DetailsSnapshot): string {
  const { storage, encoder, connection, epg, missed, update } = snapshot;
  // With five missed items, the first three are joined by semicolons. With none, the result is an
  // empty string, which also removes the brackets from the "Missed" line.
  const missedItems = missed.items
    .slice(0, MISSED_LISTED)
    .map(({ title, atMs }) => `${title} @ ${time(atMs)}`)
    .join('; ');
  // Entries that depend on a condition may come out as false or null instead of text. They stay in
  // the list until the filter at the end drops them.
  const lines = [
    'KORVA Agent diagnostics',
    `Generated: ${time(Date.now())}`,
    `Agent version: ${snapshot.version}`,
    ...buildLines(getBuildIdentity(config.agentVersion)),
    `Platform: ${process.platform} ${process.arch}`,
    `Log file: ${getLogFilePath() ?? 'unavailable (memory-only this run)'}`,
    `Overall: ${snapshot.overall} — ${snapshot.headline}`,
    '',
    'Health:',
    ...snapshot.health.map(({ level, label, detail }) => `  [${level}] ${label}: ${detail}`),
    '',
    ...tunerLines(snapshot),
    '',
    `Recordings dir: ${storage.dir} (source: ${storage.source})`,
    `Disk: ${storage.freeGb ?? '?'} GB free of ${storage.totalGb ?? '?'} GB (decimal GB; df -h shows GiB), ${storage.recordingCount ?? '?'} files`,
    !storage.volumePresent &&
      `Disk: RECORDINGS DRIVE NOT MOUNTED — ${storage.volumeReason ?? 'unknown reason'}`,
    `ffmpeg: ${encoder.ffmpegPath} (encoder=${encoder.name}, ${encoder.verdict})`,
    '',
    `Backend: ${connection.backendUrl}`,
    `Tunnel: ${connection.tunnel}`,
    `Heartbeat last ok: ${time(connection.heartbeatLastOkAtMs)}`,
    connection.heartbeatLastFailReason && `Heartbeat last error: ${connection.heartbeatLastFailReason}`,
    `LAN address: ${connection.lanAddress ?? 'unavailable'}`,
    connection.takenPort === null
      ? `Local server healthy: ${connection.localServerHealthy ?? 'not probed yet'}`
      : `Local server: another program has port ${connection.takenPort}`,
    '',
    `EPG push: last ok ${time(epg.lastSuccessAt)}, channels=${epg.lastChannels ?? '-'}${epg.lastSkipReason ? `, last skip: ${epg.lastSkipReason}` : ''}`,
    `Scheduler last poll: ${time(snapshot.schedulerLastPollAtMs)}`,
    `Scheduled: ${snapshot.scheduledCount}, recording now: ${snapshot.recordingNow.length}`,
    `Missed: ${missed.count}${missedItems && ` (${missedItems})`}`,
    ...updateLines(update),
    '',
    'Recent recordings:',
    ...(snapshot.recent?.map(recordingLine) ?? ['  not known yet']),
    snapshot.recent?.length === 0 && '  none',
    '',
    'Log tail:',
    ...getLogTail(LOG_LINES).map(({ atMs, level, text }) => `  ${time(atMs)} ${level.toUpperCase()} ${text}`),
  ];
  // The filter tests the type and not truthiness, because the empty strings are the blank lines
  // between sections. Redaction comes last, over the joined text, so that it covers the log tail,
  // paths and titles as well; a line added after it would skip that step.
  return redact(lines.filter((line) => typeof line === 'string').join('\n'));
}

/** Returns the lines that tell whether the installed build is the one that runs. Builds of one release share a version. */
function buildLines(build: BuildIdentity): string[] {
  const stamp = (commit: string | null, builtAt: string | null) =>
    `${commit ?? 'unstamped'} built ${builtAt ?? 'unknown'}`;
  // The running build and the installed one are printed in the same format, so a reader can
  // compare them directly. The extra warning line appears only for a stale process.
  return [
    `Build: ${stamp(build.commit, build.builtAt)}`,
    `Process started: ${build.startedAt} (pid ${process.pid})`,
    `Installed on disk: ${stamp(build.installedCommit, build.installedBuiltAt)}`,
    ...(build.stale ? [`*** STALE PROCESS *** ${build.staleReason}`] : []),
  ];
}

/**
 * The device and the signals are printed independently: without a device the first line says so,
 * and any signals in the snapshot are still listed.
 */
function tunerLines({ device, tunerSignals }: DetailsSnapshot): string[] {
  // `??` keeps a real zero apart from a missing reading: 0 gives "0%", null gives "-%".
  const percent = (value: number | null) => `${value ?? '-'}%`;
  return [
    `Tuner device: ${device ? `${device.name} @ ${device.ip} (${device.tunerCount} tuners)` : 'none discovered'}`,
    ...tunerSignals.map(
      (tuner) =>
        `  tuner ${tuner.tunerIndex}: ch=${tuner.channelVct ?? '-'} signal=${percent(tuner.signalStrengthPct)} quality=${percent(tuner.signalQualityPct)} symbol=${percent(tuner.symbolQualityPct)}`,
    ),
  ];
}

function updateLines(update: UpdateAdvice): string[] {
  if (!update.updateAvailable) return ['Update: up to date'];
  const blocked = update.safeNow ? '' : ` (blocked: ${update.busyReason})`;
  // Blank lines are dropped, and missing notes become an empty list, which also leaves out the
  // heading. Notes of "a", a blank line and "b" give the heading and two indented lines.
  const provenance = update.notesProvenance?.split('\n').filter((line) => line.trim() !== '') ?? [];
  return [
    `Update: ${update.latestVersion} available${blocked}`,
    ...(provenance.length > 0 ? ['Update provenance:', ...provenance.map((line) => `  ${line}`)] : []),
  ];
}

/** A failed capture must not look like a small recording. */
function recordingLine({ atMs, title, channelNumber, sizeBytes, failed, partial }: ListedRecording): string {
  // A recording that is marked both failed and partial is reported as FAILED.
  const outcome = failed ? ' FAILED' : partial ? ' PARTIAL' : '';
  // `||` turns an empty channel number into "-", too. Sizes are rounded to whole units, so 400,000
  // bytes read as 0 MB.
  return `  ${time(atMs)} "${title}" ch=${channelNumber || '-'} ${Math.round(sizeBytes / BYTES_PER_MIB)} MB${outcome}`;
}

function time(ms: number | null): string {
  // Zero counts as "never", just like null; otherwise it would print a date in 1970. Times are in
  // UTC, whatever the user's time zone.
  return ms ? new Date(ms).toISOString() : 'never';
}
