/** Opens the settings of the operating system that decide whether the computer can wake for a recording. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { shell } from '../../shell/index.js';
import { errorText } from '../../util/records.js';
import type { PowerSettingsTarget } from '../uptime/wakeCapability.js';
import { powerSettingsTarget } from '../uptime/wakeCapability.js';
import type { PowerSettingsAnswer } from './bridge.js';

/** Returns an explanation of the setting that matters, because the opened panel does not name it. */
export async function openPowerSettings(): Promise<PowerSettingsAnswer> {
  const panel = powerSettingsTarget();
  if (panel === null) return { opened: false, reason: 'unsupported-platform' };
  try {
    await open(panel);
    console.log(`[wake] opened power settings (${panel.kind}: ${panel.target})`);
    return { opened: true, explain: panel.explain };
  } catch (error) {
    console.warn('[wake] could not open power settings', error);
    return { opened: false, reason: 'launch-failed', detail: errorText(error) };
  }
}

async function open({ kind, target, args = [] }: PowerSettingsTarget): Promise<void> {
  if (kind === 'uri') {
    void shell().opener.openExternal(target);
    return;
  }
  // The dialog may stay open for a long time, so the agent does not wait for it.
  const dialog = spawn(target, args, { detached: true, stdio: 'ignore' });
  await once(dialog, 'spawn');
  dialog.unref();
}
