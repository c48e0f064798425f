import { setTimeout as delay } from 'node:timers/promises'; // the real one: tests may fake the clock

/** Waits until a player could start with the channel, and returns the playlist. Rejects when the stream ends before. */
export async function playable(channel: string): Promise<string> {
  const live = await import('../../src/services/live/streamer.js');
  for (;;) {
    const playlist = await live.resolveReadyPlaylist(
      live.getStreamOutputDir(channel),
      live.streamRungCount(channel),
    );
    if (playlist !== null) return playlist;
    if (!live.isStreamActive(channel) && !live.isStartRetryPending(channel))
      throw new Error(`the stream ended: ${JSON.stringify(await live.getStartupStatus(channel))}`);
    await delay(50);
  }
}
