/** The programmes that the simulated tuners receive: made once by ffmpeg and kept with the installed packages. */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { Broadcast } from './broadcast.js';

const FOLDER = fileURLToPath(new URL('../../node_modules/.cache/programmes', import.meta.url));
/** The first time in which 29.97 Hz pictures (960) and AC-3 frames (1001) both come out even: the seam cannot be heard or seen. */
const LOOP_SECONDS = 32.032;
/** Two pictures a frame, half the lines of each, as broadcasters send them. */
const INTERLACED = '-vf interlace=lowpass=off,setfield=tff -c:v mpeg2video -g 15 -bf 2 -flags +ildct+ilme';

/** The test picture carries its own running clock; the tone beeps once a second. */
const RECIPES = {
  hd: { picture: 's=1920x1080:r=60000/1001', video: `${INTERLACED} -b:v 6M -maxrate 8M -bufsize 2M` },
  sd: {
    picture: 's=704x480:r=60000/1001',
    video: `${INTERLACED} -aspect 4:3 -b:v 1500k -maxrate 2M -bufsize 1M`,
  },
  h264: {
    picture: 's=1280x720:r=30000/1001',
    video: '-c:v libx264 -preset veryfast -g 30 -b:v 2M -maxrate 3M -bufsize 2M',
  },
  hevc: {
    picture: 's=1280x720:r=30000/1001',
    video: '-c:v libx265 -preset ultrafast -b:v 2M -x265-params log-level=error:open-gop=0:keyint=30',
  },
} as const;

export type Programme = keyof typeof RECIPES;

const loaded = new Map<Programme, Promise<Broadcast>>();

export function loadProgramme(name: Programme): Promise<Broadcast> {
  let broadcast = loaded.get(name);
  if (broadcast === undefined) {
    broadcast = programmeFile(name).then((path) => new Broadcast(readFileSync(path), LOOP_SECONDS));
    loaded.set(name, broadcast);
  }
  return broadcast;
}

/** Makes what is missing, which takes a few seconds on a fresh machine. */
export async function prepareProgrammes(): Promise<void> {
  await Promise.all((Object.keys(RECIPES) as Programme[]).map(programmeFile));
}

function programmeFile(name: Programme): Promise<string> {
  const { picture, video } = RECIPES[name];
  const source = `testsrc2=${picture}:d=${LOOP_SECONDS}`;
  const tone = `sine=f=330:b=4:r=48000:d=${LOOP_SECONDS}`;
  // The number rises with every change of a recipe.
  return makeOnce(`${name}-1.ts`, [
    ...['-f', 'lavfi', '-i', source, '-f', 'lavfi', '-i', tone],
    ...[...video.split(' '), '-c:a', 'ac3', '-ac', '2', '-b:a', '192k'],
    ...['-metadata', `service_name=${name.toUpperCase()}`],
  ]);
}

/** The transport stream that ffmpeg makes with these arguments, kept under this name; returns its path. */
export async function makeOnce(name: string, args: string[]): Promise<string> {
  const path = join(FOLDER, name);
  if (existsSync(path)) return path;
  mkdirSync(FOLDER, { recursive: true });
  const unfinished = `${path}.${process.pid}.tmp`;
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...args, '-f', 'mpegts', unfinished]);
  renameSync(unfinished, path); // whoever else makes it at the same time gets the same
  return path;
}
