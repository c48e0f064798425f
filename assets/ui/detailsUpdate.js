/** The card about a new version of the agent, and its download. */
import { card, quiet, row } from './cards.js';
import { h } from './dom.js';

const agent = window.trevik;

/**
 * Returns null when there is nothing to offer. If the update cannot be downloaded here, the same
 * button opens the release page instead.
 */
export function updateCard({ update, version, updateDownloadable, updateDownload }) {
  if (!update.updateAvailable) return null;
  const { security, latestVersion, notesSummary, busyReason, safeNow } = update;
  // safeNow changes only the label and the emphasis: the button works while the recorder is busy,
  // too.
  const download = (click) =>
    h(
      'div',
      { class: 'buttons' },
      h(
        'button',
        { class: safeNow && 'primary', click },
        safeNow ? 'Download Update' : 'Download Update Anyway',
      ),
    );
  return card(
    'update',
    security ? 'Security update available — Install now' : 'Software update',
    {},
    row('Installed', `v${version}`),
    latestVersion && row('Latest', `v${latestVersion}`),
    h(
      'p',
      { class: 'notes quiet', tabindex: 0 },
      notesSummary ?? 'No release notes were published for this version.',
    ),
    busyReason && quiet(busyReason),
    updateDownloadable ? downloadSection(update, updateDownload, download) : download(agent.openReleasePage),
  );
}

function downloadSection({ latestVersion, safeNow, busyReason }, status, download) {
  // The status may belong to an earlier version. If 1.2 is ready but 1.3 is the latest, isOwn is
  // false, the switch matches no phase, and the default offers the new download. A null version
  // counts as the latest one.
  const isOwn = status.version === null || status.version === latestVersion;
  switch (isOwn && status.phase) {
    case 'downloading':
      return [
        h('progress', { max: 100, value: status.percent ?? 0, 'aria-label': 'Download' }),
        quiet(status.progressText ? `Downloading — ${status.progressText}` : 'Downloading…'),
      ];
    // The bar stays full, since the transfer is over and only the check remains.
    case 'verifying':
      return [
        h('progress', { max: 100, value: 100, 'aria-label': 'Download' }),
        quiet('Checking the signature…'),
      ];
    case 'ready':
      return [
        quiet(
          safeNow
            ? 'Ready to install — nothing is recording and nobody is watching.'
            : `Ready to install — ${lowerFirst(busyReason ?? 'the recorder is busy')}.`,
        ),
        quiet(
          'Opening it mounts the disk image. Quit KORVA from the menu bar first, then drag it to Applications — the agent does not replace itself.',
        ),
        h(
          'div',
          { class: 'buttons' },
          h('button', { class: safeNow && 'primary', click: agent.openInstaller }, 'Open Installer'),
          h('button', { click: agent.resetUpdateDownload }, 'Discard'),
        ),
      ];
    // Lists only the checks that did not pass. The findings must be an array, though it may be
    // empty; the error text then stands alone above the button.
    case 'failed':
      return [
        h('p', { class: 'wrong' }, status.error ?? 'The download failed.'),
        status.findings.filter(({ ok }) => !ok).map(({ name, detail }) => row(name, detail, 'bad')),
        h('div', { class: 'buttons' }, h('button', { click: agent.startUpdateDownload }, 'Try Again')),
      ];
    default:
      return download(agent.startUpdateDownload);
  }
}

/**
 * Fits a full sentence into the middle of another: “Two recordings are running.” becomes “two
 * recordings are running”. One final full stop is dropped because the caller adds its own.
 */
function lowerFirst(text) {
  return text.charAt(0).toLowerCase() + text.slice(1).replace(/\.$/, '');
}
