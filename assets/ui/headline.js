/** The newest state of the agent, and the lines about it that stand on top of the windows. */
import { h, mark } from './dom.js';

const MARK_FOR_OVERALL = { ok: 'ok', recording: 'recording', warn: 'warn', bad: 'bad', signedOut: 'bad' };

/** The last state that was read, or null. When reading fails, it stays on the screen below a headline that says so. */
export let snapshot = null;
let hasFailed = false;
let readAtMs = 0;
/** An older state may not be true any more. After a sleep, the first answer waits until the recordings drive has started. */
const MAX_AGE_MS = 150_000;

export async function readSnapshot(read) {
  try {
    snapshot = await read();
    hasFailed = false;
    readAtMs = Date.now();
  } catch (error) {
    console.error('the agent could not be asked', error);
    hasFailed = true;
  }
}

export function headline() {
  const isKnown = snapshot !== null && Date.now() - readAtMs < MAX_AGE_MS;
  const [level, text] = hasFailed
    ? ['bad', 'Could not read agent status']
    : !isKnown
      ? ['unknown', 'Checking…']
      : [MARK_FOR_OVERALL[snapshot.overall] ?? 'unknown', snapshot.headline];
  const outlook = !hasFailed && isKnown && snapshot.outlook;
  return [
    mark(level),
    h(
      'div',
      { class: 'grow wrap' },
      h('h1', { 'aria-live': 'polite' }, text),
      outlook && h('p', { class: 'outlook' }, outlook.willRecord && mark('ok'), outlook.text),
    ),
  ];
}

/** Returns the sentence about a sign-in that is missing or cannot be read. A recording that was running before continues to its end. */
export function notSignedIn({ computerLabel, recordingNow, isKeyringLocked }) {
  if (isKeyringLocked)
    return 'KORVA can’t read its sign-in in the locked keyring, so it hears of no new recordings.';
  const what = recordingNow.length > 0 ? 'nothing else' : 'nothing';
  return `${computerLabel || 'This PC'} is not signed in, so ${what} will be recorded.`;
}
