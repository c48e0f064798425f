/** Gives the dashboard's commands the same actions as the tray menu, and the state that their answers carry. */
import { config } from '../../config.js';
import { getDirectTrayState, setDirectModeFromTray, setDirectPortFromTray } from '../away/directAccess.js';
import {
  getP2pStats,
  isP2pSwitchOn,
  p2pTrayWords,
  p2pUnavailableReason,
  setP2pEnabledFromControls,
} from '../away/p2pAccess.js';
import { updateTray } from '../core/agentState.js';
import { resolveRecordingsDir } from '../core/paths.js';
import { getHardwareEncoding, getSurroundSound } from '../core/userConfig.js';
import type { RecorderControlState } from '../link/recorderControls.js';
import { plainStatus, RECORDER_CONTROL_PROTOCOL, setRecorderControlHost } from '../link/recorderControls.js';
import { hardwareEncodingIsAChoice } from '../media/ffmpegCaps.js';
import { applyHardwareEncoding } from '../media/hwPipeline.js';
import { currentUpdateAdvice } from '../update/currentUpdateAdvice.js';
import { checkForUpdate, getUpdateState } from '../update/updater.js';
import { applySurroundSound, rescanTuners } from './actions.js';
import { trayStatus } from './tray.js';
import { trayStatusLabel } from './trayLabels.js';

/** Must run before the tunnel connects, because the first command may arrive at once. */
export function installRecorderControlHost(): void {
  // `getState` is handed over as a function, so each answer is computed when it is asked for and
  // includes what the command before it changed.
  setRecorderControlHost({
    getState: recorderControlState,
    setDirectMode: setDirectModeFromTray,
    setDirectPort: setDirectPortFromTray,
    checkForUpdate,
    // This wrapper and the next two add "dashboard" as the origin of the request. The actions
    // passed by name get the command's arguments unchanged.
    rescanTuners: () => rescanTuners('dashboard'),
    setHardwareEncoding: (enabled) => applyHardwareEncoding(enabled, 'dashboard'),
    setSurroundSound: (enabled) => applySurroundSound(enabled, 'dashboard'),
    setP2pEnabled: setP2pEnabledFromControls,
    changed: updateTray,
  });
}

/**
 * There is no await in here, so nothing else runs between the reads and all values describe the
 * same moment. Keep it synchronous to preserve that.
 */
export function recorderControlState(): RecorderControlState {
  // Only these four fields are copied into the answer. A field added to the tray state stays on
  // this computer until it is listed here too.
  const { mode, port, words, notes } = getDirectTrayState();
  // The statistics can be missing, and the three counts are then 0. A reader therefore cannot tell
  // "no statistics" from "no viewers" by the counts alone.
  const p2p = getP2pStats();
  // `headline` and `busyReason` are sent only while an update is available, but `latestVersion` is
  // sent whenever a release is known. A reader must therefore decide by `available`, not by the
  // presence of a version.
  const { updateAvailable, headline, busyReason } = currentUpdateAdvice();
  const { latest, lastCheckAt } = getUpdateState();
  // In `status`, `isOffline: false` stands after the spread so that it replaces the tray's own
  // value; in the opposite order the tray's value would win.
  return {
    protocol: RECORDER_CONTROL_PROTOCOL,
    version: config.agentVersion,
    platform: process.platform,
    // The protocol has no "Offline": a reader reaches the agent, so it is online.
    status: plainStatus(trayStatusLabel({ ...trayStatus(), isOffline: false })),
    direct: { mode, port, words, notes },
    p2p: p2pTrayWords(),
    p2pSwitch: {
      on: isP2pSwitchOn(),
      available: p2pUnavailableReason() === null,
      peersNow: p2p?.viewersNow ?? 0,
      connectedSinceStart: p2p?.viewersConnected ?? 0,
      failedSinceStart: p2p?.viewersFailed ?? 0,
    },
    update: {
      available: updateAvailable,
      latestVersion: latest?.version ?? null,
      headline: updateAvailable ? headline : null,
      busyReason: updateAvailable ? busyReason : null,
      lastCheckAt,
    },
    hardwareEncoding: { choice: hardwareEncodingIsAChoice(), enabled: getHardwareEncoding() },
    surroundSound: { enabled: getSurroundSound() },
    recordingsDir: resolveRecordingsDir(),
  };
}
