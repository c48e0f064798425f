/** Measures the reception of all channels, and shows each result at once. */
import { addAction, ask, byId, tell } from './dom.js';

/**
 * Words for the agent's error codes. A code without an entry is shown as it is.
 */
const PROBLEMS = {
  http_403: 'encrypted',
  needs_atsc3_tuner: 'needs an ATSC 3.0 tuner',
  no_lock: 'too weak',
  no_signal: 'no signal',
};

export async function addSignalScan(agent) {
  const table = document.createElement('table');
  const scan = addAction('Scan the antenna', async () => {
    // Disabled until the scan has ended, so a second click cannot start another one meanwhile.
    scan.disabled = true;
    try {
      await ask(`${agent}/signal/scan`, { method: 'POST' });
      await follow();
    } catch (error) {
      tell(`The scan does not start: ${error.message}.`);
    }
    // Reached after a failure too, because the catch above does not throw again.
    scan.disabled = false;
  });
  byId('stage').append(table);

  // Polls the scan until its state is no longer `running`, and rebuilds the whole table from each
  // answer. The last answer is drawn before the loop ends, so the final results are not lost.
  async function follow() {
    for (;;) {
      const { state, total, done, current, reason, results } = await ask(`${agent}/signal/scan`);
      table.replaceChildren(
        row('th', ['Channel', 'Frequency', 'Strength', 'Quality', 'Symbols']),
        ...results.map((result) => row('td', describe(result))),
      );
      tell(
        state === 'running'
          ? `${done} of ${total} channels measured${current ? `, now ${current.channel}` : ''}`
          : `The scan is ${state}${reason ? `: ${reason}` : ''}.`,
      );
      if (state !== 'running') return;
      // The pause begins after an answer has been shown, so two requests never overlap.
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
  }
}

/**
 * Makes the texts of one table row. 533000000 Hz becomes "533 MHz", and a null frequency an empty
 * cell.
 */
function describe({ channel, channelName, frequencyHz, ok, error, ...values }) {
  const { signalStrengthPct, signalQualityPct, symbolQualityPct } = values;
  const name = `${channel} ${channelName}`;
  const frequency = frequencyHz === null ? '' : `${frequencyHz / 1e6} MHz`;
  // A failed channel gets three cells instead of five, with the problem in the strength column.
  if (!ok) return [name, frequency, PROBLEMS[error] ?? error];
  return [name, frequency, `${signalStrengthPct} %`, `${signalQualityPct} %`, `${symbolQualityPct} %`];
}

function row(cellType, texts) {
  const cells = texts.map((text) => Object.assign(document.createElement(cellType), { textContent: text }));
  const element = document.createElement('tr');
  element.append(...cells);
  return element;
}
