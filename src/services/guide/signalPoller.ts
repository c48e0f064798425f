/** Posts the signal values of the tuners in use to the backend every 10 s. Posts nothing while all tuners are idle. */
import { config } from '../../config.js';
import { getApiClient } from '../../session/api.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';
import { getTunerSignals } from '../tuners/deviceClient.js';

const poller = createRepeatedTask(poll, {
  everyMs: config.signalPollIntervalMs,
  firstAfterMs: 0,
  failure: '[signalPoller] tick failed',
  onSkip() {
    if (config.isDev) console.log('[signalPoller] previous POST still in flight, skipping tick');
  },
});

export function startSignalPoller(): void {
  if (!config.signalPollEnabled) {
    console.log('[signalPoller] disabled via config (SIGNAL_POLL_ENABLED=false)');
    return;
  }
  if (poller.start()) console.log(`[signalPoller] started (every ${config.signalPollIntervalMs} ms)`);
}

/** Stops polling. A request in progress still completes. */
export function stopSignalPoller(): void {
  if (poller.stop()) console.log('[signalPoller] stopped');
}

/** Posts the current values once. Values that could not be sent are dropped. */
async function poll(): Promise<void> {
  const signals = await getTunerSignals();
  if (signals.length === 0) {
    if (config.isDev) console.log('[signalPoller] all tuners idle — no POST');
    return;
  }
  await getApiClient().post('/system/tuner-signals', { signals });
  console.log(`[signalPoller] posted ${signals.length} signal(s)`);
}
