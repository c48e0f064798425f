/** Opens the settings of the operating system that decide whether the computer can wake for a recording. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { shell } from '../../shell/index.js';
import type { PowerSettingsTarget } from '../update/wakeCapability.js';
import { powerSettingsTarget } from '../update/wakeCapability.js';
import { errorText } from '../util/records.js';
import type { PowerSettingsAnswer } from './bridge.js';

/** The answer explains which setting matters, because the panel does not say so. */
export async function openPowerSettings(): Promise<PowerSettingsAnswer> {
  const place = powerSettingsTarget();
  if (place === null) return { opened: false, reason: 'unsupported-platform' };
  try {
    await open(place);
    console.log(`[wake] opened power settings (${place.kind}: ${place.target})`);
    return { opened: true, explain: place.explain };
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
