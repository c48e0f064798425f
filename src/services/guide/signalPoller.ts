/** Posts the signal values of the tuners in use to the backend every 10 s. Posts nothing while all tuners are idle. */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { getTunerSignals } from '../tuners/deviceClient.js';

let timer: NodeJS.Timeout | null = null;
let isPolling = false;

export function startSignalPoller(): void {
  if (!config.signalPollEnabled) {
    console.log('[signalPoller] disabled via config (SIGNAL_POLL_ENABLED=false)');
    return;
  }
  if (timer !== null) return;
  void poll();
  timer = setInterval(() => void poll(), config.signalPollIntervalMs).unref();
  console.log(`[signalPoller] started (every ${config.signalPollIntervalMs} ms)`);
}

/** Stops polling. A request in progress still completes. */
export function stopSignalPoller(): void {
  if (timer === null) return;
  clearInterval(timer);
  timer = null;
  console.log('[signalPoller] stopped');
}

/** Posts the current values once. Never rejects; values that could not be sent are dropped. */
async function poll(): Promise<void> {
  if (isPolling) {
    if (config.isDev) console.log('[signalPoller] previous POST still in flight, skipping tick');
    return;
  }
  isPolling = true;
  try {
    const signals = await getTunerSignals();
    if (signals.length === 0) {
      if (config.isDev) console.log('[signalPoller] all tuners idle — no POST');
      return;
    }
    await getApiClient().post('/system/tuner-signals', { signals });
    console.log(`[signalPoller] posted ${signals.length} signal(s)`);
  } catch (error) {
    console.warn('[signalPoller] tick failed', error);
  } finally {
    isPolling = false;
  }
}
