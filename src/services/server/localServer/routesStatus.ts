/** Answers questions about the agent and its tuners. */
import { config } from '../../../config.js';
import { readRecordingsSpace } from '../../core/diskCheck.js';
import { getRecordingsDir } from '../../core/recordingsDir.js';
import { buildStorageSummary } from '../../core/storageSummary.js';
import { getRawStreamsInfo } from '../../live/rawPassthrough.js';
import { getActiveStreamsInfo, getAtsc3InUseCount } from '../../live/streamer.js';
import { listRecordingFolders } from '../../recording/recordingFolders.js';
import { getAtsc3TunerCount } from '../../tuners/atsc3.js';
import { backgroundTunerCount } from '../../tuners/backgroundTuners.js';
import { fetchDeviceStatusFactsWithTunerPages, getCachedLineup } from '../../tuners/deviceClient.js';
import { getMaxConcurrentStreams, tunersInUse, tunerUses } from '../../tuners/tunerUse.js';
import { getBuildIdentity, warnIfStale } from '../../uptime/buildIdentity.js';
import { clampExitJournalLimit, readExitJournal } from '../../uptime/exitJournal.js';
import { currentTunerFacts } from '../tunerFacts.js';
import { currentTunerHoldSources, holdOfTuner } from '../tunerHolds.js';
import { answerFailure, json } from './answers.js';
import type { RouteRequest } from './route.js';

/**
 * Reports that the agent is running, and its version. An outdated process still answers 200 and reports that
 * it is outdated.
 */
export function health({ res }: RouteRequest): void {
  const build = getBuildIdentity(config.agentVersion);
  warnIfStale(build);
  json(res, 200, {
    ok: true,
    uptimeSec: Math.floor(process.uptime()),
    ts: new Date().toISOString(),
    build,
  });
}

export function channels({ res }: RouteRequest): void {
  const rows = getCachedLineup().map((row) => ({
    GuideNumber: row.GuideNumber,
    GuideName: row.GuideName,
    HD: row.HD ?? 0,
    URL: row.URL,
    VideoCodec: row.VideoCodec,
    AudioCodec: row.AudioCodec,
    DRM: row.DRM ?? 0,
    SignalStrength: row.SignalStrength,
    SignalQuality: row.SignalQuality,
  }));
  json(res, 200, rows);
}

/**
 * Returns the agent's own count of tuners, which decides about new streams. Background work is not included,
 * because it gives way to every request.
 */
export function tuners({ res }: RouteRequest): void {
  const total = getMaxConcurrentStreams();
  const inUse = tunersInUse();
  const atsc3Capable = getAtsc3TunerCount();
  const atsc3InUse = getAtsc3InUseCount();
  json(res, 200, {
    total,
    inUse,
    available: Math.max(0, total - inUse),
    compositeTuners: tunerUses('multiview').length,
    atsc3Capable,
    atsc3InUse,
    atsc3Available: Math.max(0, atsc3Capable - atsc3InUse),
    recordingsActive: tunerUses('recording').length,
    streams: getActiveStreamsInfo(),
    rawStreams: getRawStreamsInfo(),
    backgroundTuners: backgroundTunerCount(),
    ...currentTunerFacts(),
  });
}

/** Returns what the devices report about their tuners, and who uses each of them. */
export async function deviceStatus({ res }: RouteRequest): Promise<void> {
  try {
    const devices = await fetchDeviceStatusFactsWithTunerPages();
    const sources = currentTunerHoldSources();
    const allTuners = devices.flatMap((device) => device.tuners);
    const withHolds = devices.map((device) => ({
      ...device,
      tuners: device.tuners.map((tuner) => ({
        ...tuner,
        hold: holdOfTuner(tuner, device.ip, allTuners, sources),
      })),
    }));
    json(res, 200, { ts: new Date().toISOString(), devices: withHolds });
  } catch (error) {
    answerFailure(res, '/hdhomerun/status failed', error, 'Device status unavailable');
  }
}

export async function storageSummary({ res }: RouteRequest): Promise<void> {
  try {
    json(res, 200, await buildStorageSummary());
  } catch (error) {
    answerFailure(res, '/storage/summary failed', error, 'Storage summary unavailable');
  }
}

export async function recordingFolders({ res }: RouteRequest): Promise<void> {
  try {
    const { volumePresent } = await readRecordingsSpace();
    json(res, 200, await listRecordingFolders(await getRecordingsDir(), { volumePresent }));
  } catch (error) {
    answerFailure(res, '/recording-folders failed', error, 'Recording folders unavailable');
  }
}

export function exitJournal({ res, query }: RouteRequest): void {
  json(res, 200, readExitJournal(clampExitJournalLimit(query.get('limit'))));
}
