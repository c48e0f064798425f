/** The newest state of the agent, and the lines about it that stand on top of the windows. */
import { h, mark } from './dom.js';

const MARK_FOR_OVERALL = { ok: 'ok', recording: 'recording', warn: 'warn', bad: 'bad', signedOut: 'bad' };

/** The last state that was read, or null. When reading fails, it stays on the screen below a headline that says so. */
export let snapshot = null;
let hasFailed = false;

export async function readSnapshot(read) {
  try {
    snapshot = await read();
    hasFailed = false;
  } catch (error) {
    console.error('the agent could not be asked', error);
    hasFailed = true;
  }
}

export function headline() {
  const [level, text] = hasFailed
    ? ['bad', 'Could not read agent status']
    : snapshot === null
      ? ['unknown', 'Checking…']
      : [MARK_FOR_OVERALL[snapshot.overall] ?? 'unknown', snapshot.headline];
  const outlook = !hasFailed && snapshot?.outlook;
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

/** Returns the sentence about a missing sign-in. A recording that was running before continues to its end. */
export function notSignedIn({ computerLabel, recordingNow }) {
  const what = recordingNow.length > 0 ? 'nothing else' : 'nothing';
  return `${computerLabel || 'This PC'} is not signed in, so ${what} will be recorded.`;
}
