/** Chooses one picture that stands for a recording or film: from the programme, bright, and no commercial. */
import { join } from 'node:path';
import { exists } from '../core/drives.js';
import { candidateTimes, logoScanTimes } from './frameChoice/times.js';
import type { ItemFacts } from './itemFacts.js';
import { readCachedLogoMask } from './logoCache.js';
import type { CropRect, FrameProbe, LumaStats } from './pictures.js';
import { grab, logoShare, probe } from './pictures.js';
import type { LogoMask } from './stationLogo.js';

export interface Candidate {
  /** Where its window starts, in seconds. */
  at: number;
  stats: LumaStats | null;
  crop: CropRect | null;
  /** The file with the picture. */
  path: string;
  /** False when the station's logo is away, so that this is probably a commercial. */
  logo: boolean;
}

export interface FrameChoice {
  /** Null when no picture can be shown. */
  chosen: Candidate | null;
  /** Whether the chosen picture shows the station's logo; "n/a" when the logo is not known. */
  bug: 'on' | 'off' | 'n/a';
  refusedAsBreak: number;
  /** The processor time that the choice took. */
  cpuSec: number;
}

/** How the names of all pictures that a search writes begin. */
export const GRAB_PREFIX = '.grab-';
/** A shorter file is a recording that failed early. */
const MIN_FRAME_DURATION_SEC = 180;
/** Average brightness: below these values, a picture is dim, shows nothing, or is black. */
const DIM_YAVG = 45;
const DARK_YAVG = 34;
const BLACK_YAVG = 22;
/** A picture with less difference between dark and bright is a plain card. */
const FLAT_SPREAD = 20;
const LOGO_MIN_ON_FRAC = 0.75;

/** What a search looks at, and what it has taken so far. */
interface Search {
  file: string;
  video: FrameProbe;
  /** The folder for the pictures. */
  folder: string;
  markers: ItemFacts['markers'];
  /** The logo of the station; null when it is not known. */
  mask: LogoMask | null;
  cpuSec: number;
  refusedAsBreak: number;
}

/** Writes the chosen picture and others to `folder`. Rejects only when the folder cannot be used. */
export async function chooseFrame(file: string, folder: string, facts: ItemFacts): Promise<FrameChoice> {
  const { channel, markers } = facts;
  const mask = channel === null ? null : readCachedLogoMask(channel);
  const video = await probe(file);
  if (!video || video.durationSec < MIN_FRAME_DURATION_SEC)
    return { chosen: null, bug: mask === null ? 'n/a' : 'off', refusedAsBreak: 0, cpuSec: 0 };
  const search: Search = { file, video, folder, markers, mask, cpuSec: 0, refusedAsBreak: 0 };
  const best = await findBest(search);
  const chosen = best?.logo && !isBlack(best) ? best : null;
  const bug = mask === null ? 'n/a' : chosen ? 'on' : 'off';
  const cpuSec = Math.round(search.cpuSec * 1000) / 1000;
  return { chosen, bug, refusedAsBreak: search.refusedAsBreak, cpuSec };
}

async function findBest(search: Search): Promise<Candidate | null> {
  const tried = candidateTimes(search.video.durationSec, search.markers);
  let best: Candidate | null = null;
  for (const at of tried) {
    const picture = await take(search, at);
    if (picture === null) continue;
    const logo = (await showsLogo(search, at)) !== false;
    if (!logo) search.refusedAsBreak += 1;
    const candidate = { ...picture, logo };
    if (best === null || isBetter(candidate, best)) best = candidate;
    if (isGood(candidate)) break;
  }
  return best?.logo === false ? findLogo(search, tried) : best;
}

/** Looks for the logo in more of the file, because all pictures so far are probably commercials. */
async function findLogo(search: Search, tried: readonly number[]): Promise<Candidate | null> {
  for (const at of logoScanTimes(search.video.durationSec, search.markers, tried)) {
    if (!(await showsLogo(search, at))) {
      search.refusedAsBreak += 1;
      continue;
    }
    const picture = await take(search, at);
    if (picture && judgeFrame(picture.stats) !== 'flat' && !isBlack(picture))
      return { ...picture, logo: true };
  }
  return null;
}

/** Returns null when the file has no picture there. */
async function take(search: Search, at: number): Promise<Omit<Candidate, 'logo'> | null> {
  const path = join(search.folder, `${GRAB_PREFIX}${at}.jpg`);
  const { ok, stats, crop, cpuSec } = await grab(search.file, search.video, at, path);
  search.cpuSec += cpuSec;
  return ok && (await exists(path)) ? { at, stats, crop, path } : null;
}

/** Returns null when that cannot be told. */
async function showsLogo(search: Search, at: number): Promise<boolean | null> {
  if (search.mask === null) return null;
  const { share, cpuSec } = await logoShare(search.file, at, search.mask);
  search.cpuSec += cpuSec;
  return share === null ? null : share >= LOGO_MIN_ON_FRAC;
}

export function judgeFrame(stats: LumaStats | null): 'unknown' | 'dark' | 'flat' | 'ok' {
  if (stats === null) return 'unknown';
  const { yavg, ylow, yhigh } = stats;
  if (yavg < DARK_YAVG) return 'dark';
  return ylow !== undefined && yhigh !== undefined && yhigh - ylow < FLAT_SPREAD ? 'flat' : 'ok';
}

/** Returns whether a picture is better than the one that is kept. Of equal ones, the earlier is kept. */
export function isBetter(candidate: Candidate, kept: Candidate): boolean {
  if (candidate.logo !== kept.logo) return candidate.logo;
  const [verdict, keptVerdict] = [judgeFrame(candidate.stats), judgeFrame(kept.stats)];
  const showsSomething = (one: string) => one === 'ok' || one === 'unknown';
  if (keptVerdict === 'flat' && showsSomething(verdict)) return true;
  if (verdict === 'flat' && showsSomething(keptVerdict)) return false;
  return (candidate.stats?.yavg ?? 0) > (kept.stats?.yavg ?? 0);
}

/** Returns true when no better picture needs to be looked for. */
function isGood({ logo, stats }: Candidate): boolean {
  const verdict = judgeFrame(stats);
  return logo && (verdict === 'unknown' || (verdict === 'ok' && (stats?.yavg ?? 0) >= DIM_YAVG));
}

function isBlack({ stats }: Pick<Candidate, 'stats'>): boolean {
  return stats !== null && stats.yavg < BLACK_YAVG;
}
