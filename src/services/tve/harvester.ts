/**
 * Finds a network's live stream as a viewer's browser does: loads the network's own player page, unseen and silent, and
 * watches for the playlist that the page asks for. It never clicks or types there. If the page needs a
 * person, the harvest ends.
 */
import { shell } from '../../shell/index.js';
import type { PageWatcher, SessionCookies, WatchedRequest, WatchedResponse } from '../../shell/types.js';
import { isFetchableUrl, logSafeUrl } from '../tuners/channelSourceMap.js';
import { classifyPageResponse, headerOf, isChallengeRequest } from './botSignals.js';
import type { HarvestFailure, HarvestResult, HarvestTarget } from './harvestResult.js';
import { DRM, failure, PAGE_GONE } from './harvestResult.js';
import type { EncryptionClass } from './hlsPlaylist.js';
import {
  classifyEncryption,
  isMasterPlaylist,
  parseMasterPlaylist,
  pickAudio,
  pickVariant,
  strongerEncryption,
} from './hlsPlaylist.js';
import { AUTH_DOMAINS, isHostOf } from './knownServices.js';
import type { PlaylistState } from './streamLife.js';
import { playlistState } from './streamLife.js';
import type { FetchedText } from './tveSession.js';
import { fetchText, replayHeaders, sessionUpstreamFetch } from './tveSession.js';

/** A playlist that the page asked for. */
type HarvestCandidate = Pick<WatchedRequest, 'url' | 'headers'>;

type ReadPlaylist = Pick<FetchedText, 'text' | 'finalUrl'> & { state: PlaylistState };

const HARVEST_TIMEOUT_MS = 45_000;
/** How many more times a harvest may take that long while the page plays adverts before its stream. */
const MAX_ADVERT_WAITS = 3;
const CANDIDATE_SETTLE_MS = 3000; // a master playlist may follow the playlist of an advert
const PLAYLIST_URL = /\.m3u8(?:$|[?#])|[?&](?:format|type)=m3u8?(?!\w)/i;
const DASH_URL = /\.mpd(?:$|[?#])/i;
/** Beside the known services, each provider has a host such as `login.provider.com`. */
const PROVIDER_LOGIN_HOST = /(?:^|\.)login\.[a-z0-9-]+\.(?:com|net)$/i;
const AUTHORIZE_PATH = /\/(?:authorize|authz|tokens\/authz)(?!\w)/i;
const ABORTED = -3; // happens whenever a player navigates to another page

/** The master playlist of a stream could be read, but not the playlists of its renditions. */
const UNREADABLE = failure('load_failed', "The network's stream could not be read.");
const MISSING: ReadPlaylist = { state: 'missing', text: '', finalUrl: '' };
const NO_STREAM = failure('no_stream', 'The network page never requested a live stream.');
const NO_WINDOW = failure('load_failed', 'Could not open a browser window for this network.');
const BOT_DEFENSE = failure('bot_defense', 'The network showed a bot challenge.');

/** Loads the network's page and returns its live stream, or the reason why there is none. Never rejects. */
export function harvest(target: HarvestTarget, timeoutMs = HARVEST_TIMEOUT_MS): Promise<HarvestResult> {
  return new Promise((resolve) => new Harvest(target, resolve).start(timeoutMs));
}

class Harvest {
  private readonly target: HarvestTarget;
  private readonly settle: (result: HarvestResult) => void;
  private finished = false;
  /** Null until the page is open. */
  private closePage: (() => void) | null = null;
  private deadline: NodeJS.Timeout | undefined;
  private settling: NodeJS.Timeout | null = null;
  private candidates: HarvestCandidate[] = [];
  private readonly seen = { authHost: false, signedIn: false, dash: false, unreadable: false, advert: false };
  private advertWaits = 0;

  constructor(target: HarvestTarget, settle: (result: HarvestResult) => void) {
    this.target = target;
    this.settle = settle;
  }

  start(timeoutMs: number): void {
    this.deadline = setTimeout(() => this.endAtDeadline(), timeoutMs);
    const watcher: PageWatcher = {
      onRequest: (request) => this.finished || this.noteRequest(request),
      onResponse: (response) => this.finished || this.noteResponse(response),
      onLoadFailed: ({ url, code, description }) => {
        if (this.finished || code === ABORTED) return;
        this.warn(`page failed to load — ${description} (${code}) at ${logSafeUrl(url)}`);
        this.finish(failure('load_failed', `The network page failed to load (${code}).`));
      },
      onGone: () => this.finish(PAGE_GONE),
    };
    shell()
      .providerBrowser.openHidden(this.target.liveUrl, watcher)
      .then(
        (page) => {
          if (this.finished) return page.close();
          this.closePage = page.close;
          this.deadline?.refresh(); // a busy computer may have needed most of the time to start the browser
        },
        (error: unknown) => {
          if (this.finished) return;
          console.warn(`[tve] ${this.target.id}: could not open a browser window`, error);
          this.finish(NO_WINDOW);
        },
      );
  }

  private finish(result: HarvestResult): void {
    if (this.finished) return;
    this.finished = true;
    clearTimeout(this.deadline);
    if (this.settling !== null) clearTimeout(this.settling);
    this.closePage?.();
    this.settle(result);
  }

  private endAtDeadline(): void {
    const outcome = this.outcomeAtDeadline();
    const mayFollow = outcome === NO_STREAM && this.seen.advert && this.advertWaits < MAX_ADVERT_WAITS;
    if (!mayFollow) {
      this.finish(outcome);
      return;
    }
    this.advertWaits += 1;
    this.seen.advert = false; // the next one is loaded when it begins
    this.deadline?.refresh();
  }

  private outcomeAtDeadline(): HarvestFailure {
    if (this.closePage === null) return NO_WINDOW;
    if (this.seen.dash)
      return failure('dash_only', 'The network only offers a DASH stream, which KORVA does not record yet.');
    if (this.seen.unreadable) return UNREADABLE;
    if (this.seen.authHost && !this.seen.signedIn)
      return failure('needs_sign_in', 'The network asked for a TV provider sign-in.');
    return NO_STREAM;
  }

  private noteRequest({ url, method, headers }: WatchedRequest): void {
    if (isChallengeRequest(url)) {
      this.warn(`bot challenge from ${logSafeUrl(url)}`);
      this.finish(BOT_DEFENSE);
    }
    if (this.finished || !URL.canParse(url)) return;
    if (isAuthHost(url)) this.seen.authHost = true;
    if (DASH_URL.test(url)) this.seen.dash = true;
    if (method !== 'GET' || !PLAYLIST_URL.test(url)) return;
    this.candidates.push({ url, headers });
    this.settling ??= setTimeout(() => {
      this.settling = null;
      void this.judgeCandidates();
    }, CANDIDATE_SETTLE_MS);
  }

  private noteResponse({ url, status, headers, isMainFrame, isForScript }: WatchedResponse): void {
    if (headerOf(headers, 'content-type').startsWith('video/')) this.seen.advert = true;
    if (isMainFrame) {
      const judgement = classifyPageResponse({ url, status, headers });
      if (judgement === 'bot_defense') this.finish(BOT_DEFENSE);
      if (judgement === 'rate_limited')
        this.finish(failure('rate_limited', 'The network asked us to slow down.'));
    } else if (isAuthHost(url) && AUTHORIZE_PATH.test(url)) {
      if (status === 403)
        this.finish(failure('not_entitled', 'Your TV provider does not include this channel.'));
      // The page may still not play, for example if the provider allows one stream at a time and another network is playing.
      if (status === 200 && isForScript) this.seen.signedIn = true;
    }
  }

  /** Judges the playlists that the page has requested so far. Later ones are judged next time. */
  private async judgeCandidates(): Promise<void> {
    const isLikelyMaster = ({ url }: HarvestCandidate) => /master|index/i.test(url);
    const candidates = this.candidates.splice(0);
    candidates.sort((one, other) => Number(isLikelyMaster(other)) - Number(isLikelyMaster(one)));
    await shell()
      .providerBrowser.syncCookies()
      .catch(() => {}); // the known cookies may be sufficient
    let refusal: HarvestFailure | null = null;
    for (const { url, headers } of candidates) {
      if (this.finished) return;
      const verdict = await judgeCandidate(url, replayHeaders(headers));
      if (typeof verdict === 'string') continue;
      if (verdict.ok) return this.finish(verdict);
      if (verdict === UNREADABLE) this.seen.unreadable = true;
      else refusal = verdict;
    }
    if (refusal !== null) this.finish(refusal);
  }

  private warn(text: string): void {
    console.warn(`[tve] ${this.target.id}: ${text}`);
  }
}

/**
 * Returns the stream at a playlist's address, `DRM` or `UNREADABLE`; "finished" for an advert, and "missing" if there is no
 * playlist that can be recorded. Also reads the chosen renditions of a master playlist, because only they tell how the
 * segments are encrypted.
 */
export async function judgeCandidate(
  url: string,
  headers: Record<string, string>,
): Promise<HarvestResult | 'finished' | 'missing'> {
  const cookies = shell().providerBrowser.cookies.copy();
  const candidate = await readPlaylist(url, headers, cookies);
  if (candidate.state !== 'live') return candidate.state;
  const { text, finalUrl } = candidate;
  const renditions = isMasterPlaylist(text) ? chosenRenditions(text, finalUrl) : [];
  if (renditions === null) return 'missing';
  let encryption: EncryptionClass = classifyEncryption(text);
  for (const uri of renditions) {
    const rendition = isFetchableUrl(uri) ? await readPlaylist(uri, headers, cookies) : MISSING;
    if (rendition.state === 'missing') return UNREADABLE;
    if (rendition.state === 'finished') return 'finished';
    encryption = strongerEncryption(encryption, classifyEncryption(rendition.text));
  }
  if (encryption === 'drm') return DRM;
  return { ok: true, masterUrl: url, masterBase: finalUrl, masterText: text, headers, cookies, encryption };
}

/** Returns the addresses of the chosen renditions, or null if none can be recorded. */
function chosenRenditions(masterText: string, baseUrl: string): string[] | null {
  try {
    const master = parseMasterPlaylist(masterText, baseUrl);
    const video = pickVariant(master.variants);
    if (video === null) return null;
    const audio = pickAudio(master, video)?.uri;
    return audio ? [video.uri, audio] : [video.uri];
  } catch {
    return null;
  }
}

async function readPlaylist(
  url: string,
  headers: Record<string, string>,
  cookies: SessionCookies,
): Promise<ReadPlaylist> {
  try {
    const answer = await fetchText(sessionUpstreamFetch, url, headers, cookies);
    return { ...answer, state: playlistState(answer) };
  } catch {
    return MISSING;
  }
}

function isAuthHost(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { hostname } = new URL(url);
  return isHostOf(hostname, AUTH_DOMAINS) || PROVIDER_LOGIN_HOST.test(hostname);
}
