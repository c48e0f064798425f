/** Where a tuner device sends a channel: from the tuner with this number, or from one of its own choice. */
export function tunerStreamUrl(deviceIp: string, channel: string, tuner: number | null): string {
  const place = tuner === null ? 'auto' : `tuner${tuner}`;
  return `http://${deviceIp}:5004/${place}/v${encodeURIComponent(channel)}`;
}
