/** Finds the source of a scheduled recording, or explains to the user why there is none. */
import type { WebSourceProblem } from '../../util/webSource.js';
import { webSourceProblem } from '../../util/webSource.js';
import { consumesTuner, isTveSourceType, tveMasterUrl, tveNetworkIdOf } from '../tuners/channelSourceMap.js';
import { getPrimaryDevice, getStreamUrl } from '../tuners/deviceClient.js';

/** The fields of a schedule entry that matter here. */
export interface ScheduledSource {
  title: string;
  channelNumber: string;
  sourceType?: string | null;
  /** A playlist address, or the reference of a TV-provider network. */
  streamUrl?: string | null;
  drm?: boolean | null;
}

export type StreamSourceCode =
  'DRM_UNSUPPORTED' | 'TVE_UNAVAILABLE' | WebSourceProblem['code'] | 'DEVICE_UNREACHABLE';

export type StreamSourceResult =
  { ok: true; url: string; consumesTuner: boolean } | { ok: false; code: StreamSourceCode; message: string };

/**
 * Returns true for antenna channels. An older backend sends no source type; its channels come from the
 * antenna.
 */
export function scheduleConsumesTuner(schedule: Pick<ScheduledSource, 'sourceType'>): boolean {
  return consumesTuner(schedule.sourceType);
}

export function resolveStreamUrl(schedule: ScheduledSource, device = getPrimaryDevice()): StreamSourceResult {
  const { title, channelNumber: channel, sourceType, streamUrl } = schedule;
  if (schedule.drm === true) {
    return refuse('DRM_UNSUPPORTED', `"${title}" is an encrypted channel, which KORVA cannot record.`);
  }
  if (isTveSourceType(sourceType)) {
    const url = tveMasterUrl(tveNetworkIdOf(streamUrl));
    if (url !== null) return { ok: true, url, consumesTuner: false };
    return refuse(
      'TVE_UNAVAILABLE',
      `Channel ${channel} comes from your TV provider, and TV provider channels aren't running on this recorder. Check TV provider (Beta) in KORVA's menu.`,
    );
  }
  if (!scheduleConsumesTuner(schedule)) {
    const problem = webSourceProblem(channel, streamUrl);
    return problem ? { ok: false, ...problem } : { ok: true, url: streamUrl ?? '', consumesTuner: false };
  }
  if (device === null) {
    return refuse('DEVICE_UNREACHABLE', 'HDHomeRun device is not reachable on the local network.');
  }
  return { ok: true, url: getStreamUrl(device, channel), consumesTuner: true };
}

function refuse(code: StreamSourceCode, message: string): StreamSourceResult {
  return { ok: false, code, message };
}
