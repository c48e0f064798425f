/**
 * Tells the user of a Windows computer once that the agent is running, and how to pin its icon: Windows hides the icons of
 * new programs, and no program can change that.
 */
import { join } from 'node:path';
import { shell } from '../../shell/index.js';
import { asRecord } from '../../util/records.js';
import { createStateFile } from '../../util/stateFile.js';

interface TrayPinState {
  /** The time of the user's answer, in ms since 1970. Missing before the answer. */
  shownAtMs?: number;
  /** True when the user asked not to be reminded. */
  suppressed?: boolean;
}

export type TrayPinOutcome =
  'not-windows' | 'suppressed-by-user' | 'already-shown' | 'shown' | 'shown-and-opened-settings';

export const PIN_STEPS = [
  'Click the ˄ arrow at the left of the clock to open hidden icons.',
  'Drag the KORVA icon out of that flyout and onto the taskbar.',
] as const;

const BUTTONS = ['Show me where', 'Got it', 'Don’t remind me'];
const [SHOW_ME, GOT_IT, NEVER] = [0, 1, 2];
const TASKBAR_SETTINGS = 'ms-settings:taskbar';

const stateFile = createStateFile({
  path: () => join(shell().lifecycle.userDataDir, 'tray-pin-prompt.json'),
  parse: parseState,
  onWriteError: (error) => console.warn('[trayPin] could not persist prompt state', error),
});

export async function maybeShowTrayPinPrompt(): Promise<TrayPinOutcome> {
  if (process.platform !== 'win32') return 'not-windows';
  const { suppressed, shownAtMs } = stateFile.load();
  if (suppressed) return 'suppressed-by-user';
  if (shownAtMs !== undefined) return 'already-shown';

  const answer = await shell().dialogs.showMessage({
    type: 'info',
    title: 'KORVA is running in the background',
    message: 'Windows hides new status icons — pin KORVA’s so you can see it.',
    detail: `${PIN_STEPS.join('\n')}\n\nYou don’t have to. KORVA keeps recording either way, and anything that needs your attention arrives as a notification rather than only on the icon.`,
    buttons: BUTTONS,
    defaultId: GOT_IT,
    cancelId: GOT_IT,
  });
  stateFile.save({ shownAtMs: Date.now(), suppressed: answer === NEVER });
  if (answer === NEVER) {
    console.log('[trayPin] user asked not to be reminded');
    return 'suppressed-by-user';
  }
  if (answer !== SHOW_ME) return 'shown';
  shell()
    .opener.openExternal(TASKBAR_SETTINGS)
    .catch((error: unknown) => console.warn('[trayPin] could not open taskbar settings', error));
  return 'shown-and-opened-settings';
}

function parseState(content: unknown): TrayPinState {
  const { shownAtMs, suppressed } = asRecord(content);
  return { ...(typeof shownAtMs === 'number' && { shownAtMs }), suppressed: suppressed === true };
}
