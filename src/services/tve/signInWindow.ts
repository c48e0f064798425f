/**
 * The one place where a person signs this recorder in to the TV provider: a window that shows the networks' pages one
 * after the other. The agent only watches for the video to start; it never reads, types or clicks there.
 */
import { shell } from '../../shell/index.js';
import type { WalkWindow, WatchedRequest, WatchedResponse } from '../../shell/types.js';
import { isChallengeRequest } from './botSignals.js';
import { judgeCandidate } from './harvester.js';
import type { TveNetwork } from './networks.js';
import { replayHeaders } from './tveSession.js';

export type WalkNetwork = Pick<TveNetwork, 'id' | 'name' | 'liveUrl'>;

export interface SignInCallbacks {
  /** A network's page plays its stream. Called once for each network. */
  onStreamSeen(id: string): void;
  /** The window has closed. `played` are the ids of the networks whose streams were seen, in their order. */
  onClosed(played: string[]): void;
}

const BAR_HEIGHT = 64;
const ADVANCE_DELAY_MS = 4000; // long enough to see the video play
const BAR_COMMAND = 'https://bar.korva.invalid/';
const PLAYLIST_URL = /\.m3u8(?:$|[?#])/i;

const CHOOSE_FIRST =
  'Choose your TV provider on the page and sign in. When the video starts, KORVA moves on by itself.';
const CHOOSE_AGAIN =
  'Choose your TV provider if the page asks. When the video starts, KORVA moves on by itself.';
const BOT_CHECK =
  'This network is showing a bot check. KORVA does not work around those, so it will skip this network.';

/** The open window, or the one that is opening. */
let openWalk: Promise<WalkWindow> | null = null;

export function isSignInWindowOpen(): boolean {
  return openWalk !== null;
}

/**
 * Opens the window, or brings the open one to the front. Returns false if there is no network to show or the window
 * cannot be opened.
 */
export async function openSignInWindow(
  networks: readonly WalkNetwork[],
  callbacks: SignInCallbacks,
): Promise<boolean> {
  if (openWalk === null && networks.length === 0) return false;
  try {
    if (openWalk !== null) {
      await (await openWalk).focus();
      return true;
    }
    openWalk = walk(networks, callbacks);
    await openWalk;
    return true;
  } catch (error) {
    openWalk = null;
    console.warn('[tve] the sign-in window could not be opened', error);
    return false;
  }
}

async function walk(networks: readonly WalkNetwork[], callbacks: SignInCallbacks): Promise<WalkWindow> {
  const played: string[] = [];
  let index = -1;
  /** True when the current network's page has loaded. Until then, requests may come from the previous page. */
  let isPageThere = false;
  let advance: NodeJS.Timeout | undefined;
  let isClosed = false;

  const window = await shell().providerBrowser.openWalk({
    title: 'Sign in to your TV provider — KORVA (Beta)',
    width: 1180,
    height: 860,
    minWidth: 720,
    minHeight: 520,
    barHeight: BAR_HEIGHT,
    barLinkPrefix: BAR_COMMAND,
    onBarLink(command) {
      if (command === 'skip') moveOn();
      if (command === 'done') void window.close();
    },
    watcher: { onRequest, onResponse },
  });
  window.onClosed(() => {
    isClosed = true;
    clearTimeout(advance);
    openWalk = null;
    callbacks.onClosed([...played]);
  });
  moveOn();
  return window;

  function moveOn(): void {
    clearTimeout(advance);
    index += 1;
    isPageThere = false;
    const network = networks[index];
    if (network === undefined) return void window.close();
    showBar(network.name, index === 0 ? CHOOSE_FIRST : CHOOSE_AGAIN);
    window.load(network.liveUrl);
  }

  function onResponse({ status, isMainFrame }: WatchedResponse): void {
    const isRedirect = status >= 300 && status <= 399;
    if (isMainFrame && !isRedirect) isPageThere = true;
  }

  function onRequest({ url, method, headers }: WatchedRequest): void {
    const network = networks[index];
    if (isClosed || !isPageThere || network === undefined) return;
    if (isChallengeRequest(url)) {
      showBar(network.name, BOT_CHECK);
      return;
    }
    if (method === 'GET' && PLAYLIST_URL.test(url) && !played.includes(network.id))
      void notePlaylist(network, url, headers);
  }

  /** Ignores adverts and previews. Pages also play them to viewers who still have to sign in. */
  async function notePlaylist(
    network: WalkNetwork,
    url: string,
    headers: WatchedRequest['headers'],
  ): Promise<void> {
    await shell()
      .providerBrowser.syncCookies()
      .catch(() => {}); // the known cookies may be sufficient
    if ((await judgeCandidate(url, replayHeaders(headers))) === 'finished') return;
    if (isClosed || network !== networks[index] || played.includes(network.id)) return;
    played.push(network.id);
    callbacks.onStreamSeen(network.id);
    showBar(`${network.name} is working`, 'Moving to the next network…');
    advance = setTimeout(moveOn, ADVANCE_DELAY_MS);
  }

  function showBar(title: string, detail: string): void {
    void window.setBar(barHtml(title, detail, `${index + 1} of ${networks.length}`));
  }
}

/** The bar above the network's page. Its links are commands to the walk. */
function barHtml(title: string, detail: string, step: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Sign in to your TV provider — KORVA (Beta)</title>
<style>
  body { display: flex; align-items: center; gap: 1rem; box-sizing: border-box; height: ${BAR_HEIGHT}px; margin: 0; padding: 0 1rem; overflow: hidden; font: 14px/1.35 system-ui, sans-serif; color: #f2f4f7; background: #101828; }
  small { padding: .1rem .4rem; font-size: 11px; letter-spacing: .05em; text-transform: uppercase; border: 1px solid #667085; border-radius: .25rem; }
  div { flex: 1; min-width: 0; }
  p { margin: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  p, span { color: #98a2b3; }
  a { padding: .45rem .9rem; color: #f2f4f7; text-decoration: none; white-space: nowrap; background: #344054; border-radius: .375rem; }
  a.primary { background: #1570ef; }
</style>
<small>Beta</small>
<div><b>${escapeHtml(title)}</b><p>${escapeHtml(detail)}</p></div>
<span>${escapeHtml(step)}</span>
<a href="${BAR_COMMAND}skip">Skip</a>
<a class="primary" href="${BAR_COMMAND}done">Done</a>
</html>`;
}

function escapeHtml(text: string): string {
  const entities: Record<string, string> = {
    '&': '&amp;',
    '<': '&lt;',
    '>': '&gt;',
    '"': '&quot;',
    "'": '&#39;',
  };
  return text.replace(/[&<>"']/g, (char) => entities[char] ?? char);
}
