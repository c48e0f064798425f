/** The programmes of the simulated tuners. ffmpeg creates them once, and they are kept in `node_modules/.cache`. */
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { Broadcast } from './broadcast.js';
import type { Stretch } from './station.js';
import { makeStation, secondsOf } from './station.js';

const FOLDER = fileURLToPath(new URL('../../node_modules/.cache/programmes', import.meta.url));
/**
 * The length of the loop. It contains whole numbers of video frames (960) and AC-3 frames (1001), so that it repeats
 * seamlessly.
 */
const LOOP_SECONDS = 32.032;
/** Interlaced video, as broadcasters send it. */
const INTERLACED = '-vf interlace=lowpass=off,setfield=tff -c:v mpeg2video -g 15 -bf 2 -flags +ildct+ilme';

/** The coloured programmes flash for 8 of 240 fields. */
export const FLASH_EVERY_SEC = 4.004;
const FLASH_SEC = 0.1334;

interface Recipe {
  picture: string;
  video: string;
  tone?: string;
}

/** A test picture with a running clock, and a tone that beeps once a second. */
const RECIPES = {
  hd: {
    picture: 'testsrc2=s=1920x1080:r=60000/1001',
    video: `${INTERLACED} -b:v 6M -maxrate 8M -bufsize 2M`,
  },
  sd: {
    picture: 'testsrc2=s=704x480:r=60000/1001',
    video: `${INTERLACED} -aspect 4:3 -b:v 1500k -maxrate 2M -bufsize 1M`,
  },
  h264: {
    picture: 'testsrc2=s=1280x720:r=30000/1001',
    video: '-c:v libx264 -preset veryfast -g 30 -b:v 2M -maxrate 3M -bufsize 2M',
  },
  hevc: {
    picture: 'testsrc2=s=1280x720:r=30000/1001',
    video: '-c:v libx265 -preset ultrafast -b:v 2M -x265-params log-level=error:open-gop=0:keyint=30',
  },
  red: flashing('red'),
  green: flashing('green'),
  blue: flashing('blue'),
  grey: flashing('gray'),
} satisfies Record<string, Recipe>;

/** "station" has a logo and two commercial breaks. It is only made when a channel shows it. */
export type Programme = keyof typeof RECIPES | 'station';

/** Contains whole numbers of video and AC-3 frames, like the other loop. */
const STATION_SECONDS = 19 * LOOP_SECONDS;
const BREAKS: Stretch[] = [
  ['programme', 150],
  ['black', 0.5],
  ['commercials', 90],
  ['black', 0.5],
  ['programme', 160],
  ['black', 0.5],
  ['commercials', 75],
  ['black', 0.5],
];
const STATION: Stretch[] = [...BREAKS, ['programme', STATION_SECONDS - secondsOf(BREAKS)]];

const loaded = new Map<Programme, Promise<Broadcast>>();

export function loadProgramme(name: Programme): Promise<Broadcast> {
  let broadcast = loaded.get(name);
  if (broadcast === undefined) {
    const [file, seconds] =
      name === 'station' ? [stationFile(), STATION_SECONDS] : [programmeFile(name), LOOP_SECONDS];
    broadcast = file.then((path) => new Broadcast(readFileSync(path), seconds));
    loaded.set(name, broadcast);
  }
  return broadcast;
}

/** Creates the missing programmes, which takes a few seconds the first time. */
export async function prepareProgrammes(): Promise<void> {
  await Promise.all((Object.keys(RECIPES) as (keyof typeof RECIPES)[]).map(programmeFile));
}

/** Returns the path of the station's programme, which takes ten minutes. */
export function stationFile(): Promise<string> {
  const codecs = '-r 30000/1001 -c:v mpeg2video -g 15 -b:v 2M -c:a ac3 -ac 2 -b:a 192k -f mpegts';
  const length = ['-t', String(STATION_SECONDS)];
  return keepOnce('station-1.ts', (path) => makeStation(path, STATION, [...length, ...codecs.split(' ')]));
}

function programmeFile(name: keyof typeof RECIPES): Promise<string> {
  const { picture, video, tone = 'sine=f=330:b=4:r=48000' }: Recipe = RECIPES[name];
  const sources = [picture, tone].flatMap((source) => [
    '-f',
    'lavfi',
    '-t',
    String(LOOP_SECONDS),
    '-i',
    source,
  ]);
  // Increase the number in the file name after every change of the ffmpeg arguments.
  return makeOnce(`${name}-1.ts`, [
    ...[...sources, ...video.split(' '), '-c:a', 'ac3', '-ac', '2', '-b:a', '192k'],
    ...['-metadata', `service_name=${name.toUpperCase()}`],
  ]);
}

/** A colour that flashes white while a beep sounds, which shows whether picture and sound are in step. */
function flashing(colour: string): Recipe {
  return {
    picture: `color=${colour}:s=704x480:r=60000/1001,drawbox=c=white:t=fill:enable='lt(mod(n\\,240)\\,8)'`,
    tone: `aevalsrc='0.5*sin(2*PI*1000*t)*lt(mod(t\\,${FLASH_EVERY_SEC})\\,${FLASH_SEC})':s=48000`,
    video: `${INTERLACED} -b:v 1500k -maxrate 2M -bufsize 1M`,
  };
}

/** Creates a transport stream with these ffmpeg arguments, unless the file exists. Returns its path. */
export function makeOnce(name: string, args: string[]): Promise<string> {
  return keepOnce(name, (path) =>
    promisify(execFile)('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...args, '-f', 'mpegts', path]),
  );
}

async function keepOnce(name: string, create: (path: string) => Promise<unknown>): Promise<string> {
  const path = join(FOLDER, name);
  if (existsSync(path)) return path;
  mkdirSync(FOLDER, { recursive: true });
  const unfinished = `${path}.${process.pid}.tmp`;
  await create(unfinished);
  renameSync(unfinished, path); // another process may create the same file at the same time
  return path;
}
