/** Decides by container and codecs whether a player can play a file without conversion. */

export interface DirectPlayDecision {
  /** True when web browsers can play the file. */
  web: boolean;
  /** True when the apps for phones, TV sets and computers can play the file. */
  native: boolean;
}

// Browsers play only the formats in the WEB lists. Native players play everything except the formats in the NATIVE lists.
const WEB_CONTAINERS = new Set(['mp4', 'm4v', 'mov']);
const WEB_VIDEO = new Set(['h264']);
const WEB_AUDIO = new Set(['aac', 'mp3']);
const NATIVE_CONTAINER_DENY = new Set(['wmv', 'asf']);
const NATIVE_VIDEO_DENY = new Set(['vc1', 'wmv3', 'wmv2', 'wmv1']);
const NATIVE_AUDIO_DENY = new Set(['wmav2', 'wmav1', 'wmapro', 'wmavoice']);

/** Returns which players can play a file, from ffprobe's names for its formats. A file may have no audio. */
export function decide(
  container?: string | null,
  videoCodec?: string | null,
  audioCodec?: string | null,
): DirectPlayDecision {
  const [video, audio] = [videoCodec, audioCodec].map((codec) => codec?.trim().toLowerCase() ?? '');
  if (!container?.trim() || !video) return { web: false, native: false };
  const containers = [...parseContainers(container)];
  const isContainerDenied =
    containers.length > 0 && containers.every((name) => NATIVE_CONTAINER_DENY.has(name));
  return {
    web:
      containers.some((name) => WEB_CONTAINERS.has(name)) &&
      WEB_VIDEO.has(video) &&
      (!audio || WEB_AUDIO.has(audio)),
    native: !isContainerDenied && !NATIVE_VIDEO_DENY.has(video) && !(audio && NATIVE_AUDIO_DENY.has(audio)),
  };
}

/** Splits ffprobe's `format_name`, such as "mov,mp4,m4a,3gp,3g2,mj2". */
export function parseContainers(formatName: unknown): Set<string> {
  if (typeof formatName !== 'string') return new Set();
  const names = formatName.toLowerCase().split(',');
  return new Set(names.map((name) => name.trim()).filter(Boolean));
}
