/** Asks the user for the port of direct access, in a small window. */
import { shell } from '../../shell/index.js';
import { errorText } from '../../util/records.js';
import { setDirectPortFromTray } from '../away/directAccess.js';
import { updateTray } from '../core/agentState.js';
import { isValidDirectPort } from '../core/userConfig.js';
import { createSingleWindow } from './singleWindow.js';

const REFUSAL =
  'Choose a number from 10000 to 65535. A few ports used by other services (such as 27017 and 32400) are not allowed.';

const prompt = createSingleWindow('directPort', () =>
  shell().windows.open({
    title: 'Direct access port',
    width: 340,
    height: 190,
    resizable: false,
    content: { page: 'directPort.html' },
  }),
);

export const showDirectPortWindow = () => void prompt.show();

/** Returns what to tell the user when the port cannot be used. */
export async function setDirectPort(asked: unknown): Promise<{ ok: boolean; error?: string }> {
  const port = Number(asked);
  if (!isValidDirectPort(port)) return { ok: false, error: REFUSAL };
  try {
    await setDirectPortFromTray(port);
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
  updateTray();
  return { ok: true };
}
