/** Chooses one picture that stands for a recording or film: from the programme, bright, and no commercial. */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { CropRect, LumaStats } from './frameChoice/pictures.js';
import { grab, logoShare, probe } from './frameChoice/pictures.js';
import { candidateTimes, logoScanTimes } from './frameChoice/times.js';
import type { ItemFacts } from './itemFacts.js';
import { readCachedLogoMask } from './logoCache.js';

export interface Candidate {
  /** Where its window starts, in seconds. */
  at: number;
  stats: LumaStats | null;
  crop: CropRect | null;
  /** The temporary file with the picture. */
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

/** A shorter file is a recording that failed early. */
const MIN_FRAME_DURATION_SEC = 180;
/** Average brightness: below these values, a picture is dim, shows nothing, or is black. */
const DIM_YAVG = 45;
const DARK_YAVG = 34;
const BLACK_YAVG = 22;
/** A picture with less difference between dark and bright is a plain card. */
const FLAT_SPREAD = 20;
const LOGO_MIN_ON_FRAC = 0.75;

/** Leaves the chosen picture in `folder`. Rejects only when the folder cannot be used. */
export async function chooseFrame(file: string, folder: string, facts: ItemFacts): Promise<FrameChoice> {
  const mask = facts.channel === null ? null : readCachedLogoMask(facts.channel);
  const video = await probe(file);
  let cpuSec = 0;
  let refusedAsBreak = 0;
  let kept: Candidate | null = null;

  if (video && video.durationSec >= MIN_FRAME_DURATION_SEC) {
    const tried = candidateTimes(video.durationSec, facts.markers);
    for (const [i, at] of tried.entries()) {
      const candidate = await take(at, join(folder, `.grab-${i}.jpg`));
      if (candidate === null) continue;
      candidate.logo = (await showsLogo(at)) !== false;
      if (!candidate.logo) refusedAsBreak += 1;
      kept = await keepBetter(kept, candidate);
      if (isGood(candidate)) break;
    }
    if (kept?.logo === false) {
      for (const at of logoScanTimes(video.durationSec, facts.markers, tried)) {
        if (!(await showsLogo(at))) {
          refusedAsBreak += 1;
          continue;
        }
        const candidate = await take(at, join(folder, '.grab-scan.jpg'));
        if (candidate === null) continue;
        const isUseful = judgeFrame(candidate.stats) !== 'flat' && !isBlack(candidate);
        await rm(isUseful ? kept.path : candidate.path, { force: true });
        if (!isUseful) continue;
        kept = candidate;
        break;
      }
    }
  }
  const chosen = kept?.logo && !isBlack(kept) ? kept : null;
  if (kept && !chosen) await rm(kept.path, { force: true });
  const bug = mask === null ? 'n/a' : chosen ? 'on' : 'off';
  return { chosen, bug, refusedAsBreak, cpuSec: Math.round(cpuSec * 1000) / 1000 };

  async function take(at: number, path: string): Promise<Candidate | null> {
    if (!video) return null;
    const { ok, stats, crop, cpuSec: used } = await grab(file, video, at, path);
    cpuSec += used;
    return ok && existsSync(path) ? { at, stats, crop, path, logo: true } : null;
  }

  /** Returns null when that cannot be told. */
  async function showsLogo(at: number): Promise<boolean | null> {
    if (mask === null) return null;
    const { share, cpuSec: used } = await logoShare(file, at, mask);
    cpuSec += used;
    return share === null ? null : share >= LOGO_MIN_ON_FRAC;
  }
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

async function keepBetter(kept: Candidate | null, candidate: Candidate): Promise<Candidate> {
  if (kept === null) return candidate;
  const [winner, loser] = isBetter(candidate, kept) ? [candidate, kept] : [kept, candidate];
  await rm(loser.path, { force: true });
  return winner;
}

/** Returns true when no better picture needs to be looked for. */
function isGood({ logo, stats }: Candidate): boolean {
  const verdict = judgeFrame(stats);
  return logo && (verdict === 'unknown' || (verdict === 'ok' && (stats?.yavg ?? 0) >= DIM_YAVG));
}

function isBlack({ stats }: Candidate): boolean {
  return stats !== null && stats.yavg < BLACK_YAVG;
}
