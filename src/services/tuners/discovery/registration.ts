/** Registers the household's tuners and their channels with the backend. */
import { getApiClient } from '../../../session/api.js';
import { invalidateChannelSourceMap } from '../channelSourceMap.js';
import type { LineupChannel, TunerDevice } from '../devicePages.js';

/**
 * Returns true when the backend accepted the device. A device without channels is registered without a list, so that the
 * account keeps the channels that it has.
 */
export async function registerDevice(
  device: TunerDevice,
  channels: readonly LineupChannel[],
): Promise<boolean> {
  try {
    await getApiClient().post('/system/agent', {
      hdhomerun_id: device.DeviceID,
      device_name: device.FriendlyName,
      tuner_count: device.TunerCount,
      device_auth: device.DeviceAuth,
      channel_lineup: channels.length === 0 ? undefined : channels.map(listedChannel),
    });
  } catch (error) {
    console.error(`[hdhomerun] Failed to register device ${device.DeviceID}`, error);
    return false;
  }
  console.log(`[hdhomerun] Registered device ${device.DeviceID} (${device.FriendlyName})`);
  return true;
}

function listedChannel({ GuideNumber, GuideName, URL, DRM }: LineupChannel) {
  return { number: GuideNumber, name: GuideName, url: URL, drm: Boolean(DRM) };
}

/** Replaces the account's list of antenna channels. Returns true when the backend accepted it. */
export async function postChannelLineup(channels: readonly LineupChannel[]): Promise<boolean> {
  try {
    await getApiClient().post('/guide/channels', {
      channels: channels.map((row) => ({
        GuideNumber: row.GuideNumber,
        GuideName: row.GuideName,
        HD: row.HD ?? 0,
        SignalStrength: row.SignalStrength,
        SignalQuality: row.SignalQuality,
        URL: row.URL,
        VideoCodec: row.VideoCodec,
        AudioCodec: row.AudioCodec,
        DRM: row.DRM ?? 0,
      })),
    });
  } catch (error) {
    console.error('[hdhomerun] Failed to post channel lineup', error);
    return false;
  }
  console.log(`[hdhomerun] Posted ${channels.length} channel(s) to /guide/channels`);
  invalidateChannelSourceMap('OTA lineup posted');
  return true;
}
