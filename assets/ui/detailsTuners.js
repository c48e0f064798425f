/** The card about the tuners: who uses each of them, how well it receives, and how to stop a recording. */
import { card, healthLevel, quiet, row } from './cards.js';
import { h } from './dom.js';
import { plural } from './words.js';

/**
 * Counted from the moment the answer to a stop arrives. No timer runs for it here: the note goes
 * away with the first draw after this time.
 */
const NOTE_MS = 45_000;
const agent = window.trevik;
/** The tuner whose recording the user is asked about, and the one that is being stopped; null when there is none. */
let asking = null;
let stopping = null;
/** The answer to the last stop. */
let note = null;

/**
 * Builds the card from one snapshot and the state of this module. The user's own device gets a
 * line for each of its tuners, idle ones included; other boxes get lines only for the tuners that
 * have a signal entry.
 */
export function tunerCard(snapshot, page) {
  const { device, discoveryStatus, tuners, tunerSignals, tunerHolds } = snapshot;
  if (!device) {
    const words = {
      pending: 'Looking for your tuner…',
      blocked: 'Can’t check for a tuner — this computer has no access to the local network.',
    };
    return card(
      'tuners',
      'Tuners',
      {},
      quiet(words[discoveryStatus] ?? 'No HDHomeRun found on this network.'),
    );
  }
  if (note && Date.now() - note.atMs > NOTE_MS) note = null;
  // Holds are matched to signals by position, so both lists must be in the same order. A signal
  // without a counterpart gets an undefined hold, which holdWords treats as no known holder.
  const signals = tunerSignals.map((signal, index) => ({ ...signal, hold: tunerHolds[index]?.hold }));
  // The larger count wins, so no tuner is dropped when the two disagree: with tunerCount 2 and
  // total 4 the indexes run from 0 to 3. A tuner without a signal is drawn as idle.
  const own = Array.from({ length: Math.max(device.tunerCount, tuners.total) }, (_, tunerIndex) =>
    line(
      signals.find((signal) => isSame(signal, { hdhomerunId: device.id, tunerIndex })),
      tunerIndex,
      page,
    ),
  );
  const others = signals.filter(({ hdhomerunId }) => hdhomerunId !== device.id);
  // A Set keeps the order of first appearance, so each box gets one heading and its place follows
  // the signals.
  const boxes = [...new Set(others.map(({ hdhomerunId }) => hdhomerunId))];
  return card(
    'tuners',
    'Tuners',
    { trailing: h('span', { class: 'quiet' }, `${tuners.inUse} of ${tuners.total} in use`) },
    row('Device', `${device.name} · ${device.ip}`),
    ['ok', 'warn'].includes(healthLevel(snapshot, 'Tuners')) ? own : quiet('It does not answer.'),
    boxes.map((box) => [
      row('Device', box),
      others
        .filter(({ hdhomerunId }) => hdhomerunId === box)
        .map((signal) => line(signal, signal.tunerIndex, page)),
    ]),
    note && h('p', { class: note.ok ? 'good' : 'wrong', role: 'status' }, note.message),
  );
}

/**
 * Returns an array when there is a signal, because the question has to follow the row as its
 * sibling; h flattens nested arrays. The index counts from 0, the shown number from 1.
 */
function line(signal, tunerIndex, page) {
  const name = h('span', {}, `Tuner ${tunerIndex + 1}`);
  if (!signal) return h('div', { class: 'tuner' }, name, quiet('Idle'));
  const { text, hint, isRecording } = holdWords(signal);
  const { frequencyHz } = signal;
  return [
    h(
      'div',
      { class: 'tuner', id: `tuner-${signal.hdhomerunId}-${tunerIndex}` },
      name,
      h('span', { class: isRecording ? 'wrong cut' : 'cut', title: hint ?? text }, text),
      isRecording && stopControl(signal, page),
      h(
        'div',
        { class: 'readings' },
        reading('Signal', signal.signalStrengthPct),
        reading('Quality', signal.signalQualityPct),
        frequencyHz ? quiet(`${Math.round(frequencyHz / 1e6)} MHz`) : null,
      ),
    ),
    isSame(asking, signal) && question(asking, page), // the next recording may already use the tuner
  ];
}

/**
 * Drawn only for a signal whose hold is a recording, which is why stop can read hold.recordingId
 * without a check.
 */
function stopControl(signal, page) {
  if (isSame(stopping, signal)) return h('span', { class: 'quiet' }, 'Stopping…');
  // Keeps the signal as it was at the click. The draw has to come before the focus, since the
  // button that keeps the recording exists only once the question is drawn. Focus lands on the
  // answer that changes nothing.
  const ask = () => {
    asking = signal;
    note = null;
    page.draw();
    document.getElementById('keep-recording')?.focus();
  };
  return h(
    'button',
    { 'aria-label': `Stop the recording on tuner ${signal.tunerIndex + 1}`, click: ask },
    'Stop',
  );
}

/**
 * Gets the remembered signal, not the one from the latest snapshot, so the title and the recording
 * id stay those the user was asked about.
 */
function question(signal, page) {
  const { hold } = signal;
  const title = hold?.kind === 'recording' ? `“${hold.title}”` : 'this recording';
  // A missing or unreadable start time makes the sum NaN, which the final fallback turns into 0; a
  // start in the future is raised to 0 as well. A hold of 150 seconds gives 2 minutes.
  const minutes = Math.max(0, Math.floor((Date.now() - Date.parse(hold?.heldSinceTs)) / 60_000)) || 0;
  const kept =
    minutes >= 1
      ? `Keeps the ${plural(minutes, 'minute')} already recorded.`
      : 'Less than a minute has been recorded so far.';
  const keep = () => {
    asking = null;
    page.draw();
  };
  return h(
    'div',
    {
      class: 'question',
      role: 'alertdialog',
      'aria-labelledby': 'stop-question',
      'aria-describedby': 'stop-consequence',
    },
    h('strong', { id: 'stop-question' }, `Stop recording ${title}?`),
    h(
      'p',
      { class: 'quiet', id: 'stop-consequence' },
      `${kept} The rest of the programme will not be recorded.`,
    ),
    h(
      'div',
      { class: 'buttons' },
      h('button', { class: 'danger', click: () => stop(signal, page) }, 'Stop Recording'),
      h('button', { id: 'keep-recording', click: keep }, 'Keep Recording'),
    ),
  );
}

/**
 * The state changes before the first await, so the question is gone and the row says that it is
 * stopping while the agent works.
 */
async function stop(signal, page) {
  asking = null;
  stopping = signal;
  note = null;
  page.draw();
  const failed = { ok: false, message: 'Stopping that tuner did not work. Try again in a moment.' };
  const { hdhomerunId, tunerIndex, hold } = signal;
  // A rejected call becomes an answer of the same form as a normal one, so the steps below run in
  // both cases and the row cannot stay in its stopping state because of it.
  const answer = await agent.stopTuner(hdhomerunId, tunerIndex, hold.recordingId).catch((error) => {
    console.error('the tuner could not be stopped', error);
    return failed;
  });
  stopping = null;
  note = { ...answer, atMs: Date.now() };
  await page.refresh();
}

/**
 * The text goes in the row and the hint in its tooltip, where the text stands in if there is no
 * hint. Only a recording sets isRecording, so only a recording can be stopped from here.
 */
function holdWords({ hold, channelVct, channelName, ...signal }) {
  const where = channelVct ? [channelVct, channelName].filter(Boolean).join(' ') : 'Locked';
  const another = signal.targetIp ?? hold?.targetIp;
  switch (hold?.kind) {
    // Matches a missing hold as well as one without a kind. A kind that is not listed ends in the
    // default case.
    case undefined:
      return { text: where };
    case 'recording':
      return { text: `● ${hold.title} · ${where}`, isRecording: true };
    case 'live':
      return {
        text: `Watching · ${where}`,
        hint: 'Someone is watching this channel. Stop it where it is playing and the tuner frees itself.',
      };
    case 'composite':
      return {
        text: `Multiview · ${where}`,
        hint: 'A tile of your multiview is using this tuner. Stop the multiview on the TV showing it.',
      };
    case 'external':
      return {
        text: `Another device · ${where}`,
        hint: `Another device on your network ${another ? `(${another}) ` : ''}is using this tuner. It has to be stopped there.`,
      };
    default:
      return {
        text: `In use · ${where}`,
        hint: 'Something is holding this tuner and KORVA cannot tell what. Quitting and reopening KORVA clears anything it has left behind.',
      };
  }
}

/**
 * The limits belong to the better level: 80 is strong, 79 and 60 are weak, 59 is poor. Zero is a
 * known reading, shown as 0% with a bar of 2 so that a sliver remains visible; a value that is not
 * a number gets a dash and an empty bar.
 */
function reading(label, percent) {
  const isKnown = typeof percent === 'number';
  const [level, word] = !isKnown
    ? ['unknown', 'no reading']
    : percent >= 80
      ? ['ok', 'strong']
      : percent >= 60
        ? ['warn', 'weak']
        : ['bad', 'poor'];
  return h(
    'div',
    { class: `reading quiet ${level}` },
    `${label} ${isKnown ? `${percent}%` : '—'} ${word}`,
    h('progress', {
      max: 100,
      value: isKnown ? Math.min(100, Math.max(2, percent)) : 0,
      'aria-label': label,
    }),
  );
}

/**
 * False when either side is null. Compares device and index, not object identity, because
 * tunerCard makes new signal objects at each draw.
 */
function isSame(a, b) {
  return Boolean(a && b) && a.hdhomerunId === b.hdhomerunId && a.tunerIndex === b.tunerIndex;
}
