/** Creates small films for tests, and reads the results of conversions. */
import { execFile, execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { loadProgramme } from '../../household/tuner/programmes.js';

/** How long a test waits for a conversion. On a busy machine even a short film takes a while. */
export const CONVERSION_LIMIT_MS = 60_000;

const run = promisify(execFile);

const VIDEO = {
  h264: '-c:v libx264 -preset ultrafast -g 30',
  h264TenBit: '-c:v libx264 -preset ultrafast -pix_fmt yuv420p10le',
  /** After a keyframe, some pictures refer to others before it, as on many Blu-ray discs. */
  h264OpenGop: '-c:v libx264 -preset ultrafast -g 30 -bf 2 -x264-params open-gop=1',
  hevc: '-c:v libx265 -preset ultrafast -x265-params log-level=none',
  /** An HDR10 video with the same colours as the other videos. */
  hdr: '-vf format=yuv420p,zscale=tin=bt709:pin=bt709:min=bt709:t=smpte2084:p=bt2020:m=bt2020nc:npl=203 -pix_fmt yuv420p10le -c:v libx265 -preset ultrafast -x265-params log-level=none',
  mpeg2: '-c:v mpeg2video -b:v 1M -g 15',
  /** Supports odd sizes, which the others refuse. */
  mjpeg: '-c:v mjpeg',
} as const;

export interface FilmRecipe {
  video?: keyof typeof VIDEO;
  audio?: 'aac' | 'ac3';
  /** ffmpeg's name for the places of the speakers. */
  layout?: string;
  size?: string;
  rate?: string;
  seconds?: number;
}

/** Creates a film and returns its path. The extension of the path determines the container. */
export async function makeFilm(path: string, recipe: FilmRecipe = {}): Promise<string> {
  const {
    video = 'h264',
    audio = 'aac',
    layout = 'mono',
    size = '160x90',
    rate = '30',
    seconds = 20,
  } = recipe;
  await run('ffmpeg', [
    ...['-v', 'error', '-nostdin', '-y', '-f', 'lavfi', '-i', `testsrc2=s=${size}:r=${rate}:d=${seconds}`],
    ...[
      '-f',
      'lavfi',
      '-i',
      `sine=b=4:r=48000:d=${seconds},aformat=channel_layouts=${layout}`,
      ...VIDEO[video].split(' '),
      '-c:a',
      audio,
      path,
    ],
  ]);
  return path;
}

/** Repeats a film several times, so that converting it takes a while. Returns the path of the long film. */
export async function lengthenFilm(film: string, times: number, path: string): Promise<string> {
  const input = ['-stream_loop', String(times - 1), '-i', film];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...input, '-c', 'copy', path]);
  return path;
}

/** Copies an MP4 film and tells players to turn the picture, like the video of a phone. Returns the copy's path. */
export function turnFilm(film: string, path: string): string {
  const bytes = readFileSync(film);
  const matrix = bytes.indexOf('tkhd') + 44; // of the first track, which is the video
  const quarterTurn = [0, 1, 0, -1, 0, 0];
  for (const [index, value] of quarterTurn.entries()) bytes.writeInt32BE(value * 0x10000, matrix + 4 * index);
  writeFileSync(path, bytes);
  return path;
}

/** Copies a film whose sound then starts this many seconds after its picture. Returns the copy's path. */
export async function delaySound(film: string, seconds: number, path: string): Promise<string> {
  const inputs = ['-i', film, '-itsoffset', String(seconds), '-i', film];
  const args = [...inputs, '-map', '0:v', '-map', '1:a', '-c', 'copy', path];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...args]);
  return path;
}

/** Writes a film with the picture of one film and the sound of another. Returns its path. */
export async function joinTracks(picture: string, sound: string, path: string): Promise<string> {
  const args = ['-i', picture, '-i', sound, '-map', '0:v', '-map', '1:a', '-c', 'copy', path];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', ...args]);
  return path;
}

/** Copies an MP4 film and puts a cover picture before its video, as some tagging tools do. Returns the copy's path. */
export async function addCover(film: string, path: string): Promise<string> {
  const cover = ['-f', 'lavfi', '-i', 'color=s=60x90:r=1:d=1', '-map', '0', '-map', '1'];
  const kinds = ['-c', 'copy', '-c:v:1', 'mjpeg', '-disposition:v:1', 'attached_pic'];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', '-i', film, ...cover, ...kinds, path]);
  const bytes = readFileSync(path);
  const index = bytes.lastIndexOf('moov') + 4;
  const tags = bytes.lastIndexOf('udta') - 4; // the last part of the index
  writeFileSync(
    path,
    Buffer.concat([bytes.subarray(0, index), bytes.subarray(tags), bytes.subarray(index, tags)]),
  );
  return path;
}

/** Copies a film and announces a second sound track without any sound, as some broadcasts do. Returns the copy's path. */
export async function announceSilentTrack(film: string, path: string): Promise<string> {
  const args = ['-v', 'error', '-nostdin', '-y', '-i', film, '-map', '0', '-map', '0:a', '-c', 'copy', path];
  await run('ffmpeg', args);
  const packets = readFileSync(path);
  const isOfTrack = (at: number) => (packets.readUInt16BE(at + 1) & 0x1fff) === 0x102;
  const starts = Array.from({ length: packets.length / 188 }, (_, index) => index * 188);
  const kept = starts.filter((at) => !isOfTrack(at)).map((at) => packets.subarray(at, at + 188));
  writeFileSync(path, Buffer.concat(kept));
  return path;
}

/** Copies an MP4 film and puts a sound track before its own that ffmpeg does not know. Returns the copy's path. */
export async function addUnknownTrack(film: string, path: string): Promise<string> {
  const tracks = ['-map', '0', '-map', '0:a', '-c', 'copy'];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', '-i', film, ...tracks, path]);
  const bytes = readFileSync(path);
  for (const name of ['mp4a', 'esds']) bytes.write('apac', bytes.indexOf(name));
  writeFileSync(path, bytes);
  return path;
}

/** Returns false from version 7 of ffmpeg on, which gives all pictures the shape of the first one. */
export function canChangeShape(): boolean {
  const [, version] =
    /^ffmpeg version \D*(\d+)/.exec(execFileSync('ffmpeg', ['-version'], { encoding: 'utf8' })) ?? [];
  return Number(version) < 7;
}

/** Writes eight seconds of a broadcast that changes from 4:3 to 16:9 in the middle. Returns the path. */
export async function widenPicture(path: string): Promise<string> {
  const broadcast = await loadProgramme('sd');
  const wide = broadcast.between(4, 8);
  const isSequenceHeader = (at: number) => wide.readUInt32BE(at) === 0x1b3;
  for (let at = 0; at < wide.length - 7; at += 1)
    if (isSequenceHeader(at)) wide.writeUInt8(0x30 | (wide.readUInt8(at + 7) & 0x0f), at + 7);
  writeFileSync(path, Buffer.concat([broadcast.between(0, 4), wide]));
  return path;
}

/** Returns the different shapes of a video's pixels, in order, such as "10:11". */
export async function shapesOf(path: string): Promise<string[]> {
  const frames = ['-select_streams', 'v', '-show_entries', 'frame=sample_aspect_ratio', '-of', 'flat'];
  const { stdout } = await run('ffprobe', ['-v', 'error', ...frames, path]);
  return [...new Set([...stdout.matchAll(/"(.+)"/g)].map(([, ratio = '']) => ratio))];
}

/** The caption "HELLO" as television sends it, in pairs of bytes: three commands, the text, and the command to clear it. */
const CAPTION = ['9425', '94ad', '9470', 'c845', '4c4c', '4f20', '942c'];
const NO_CAPTION = '8080';

/** How the part of a picture's header begins that the caption follows, and how many bytes follow this beginning. */
const PICTURE_EXTENSION = '\0\0\x01\xb5\x8f\xff';
const EXTENSION_REST = 3;

/** Makes a second of interlaced video with the closed caption "HELLO". Returns the path. */
export async function makeCaptionedFilm(path: string): Promise<string> {
  const encode = (input: string, output: string) => {
    const args = `-v error -nostdin -y ${input} -vf setfield=tff -c:v mpeg2video -flags +ildct+ilme -g 1`;
    return run('ffmpeg', [...args.split(' '), output]);
  };
  const plain = `${path}.m2v`;
  await encode('-f lavfi -i testsrc2=s=160x96:r=30:d=1', plain);
  const [start, ...pictures] = readFileSync(plain, 'latin1').split(PICTURE_EXTENSION);
  const captioned = pictures.map((picture, index) => {
    const caption = Buffer.from(`000001b2474139340341fffc${CAPTION[index] ?? NO_CAPTION}ff`, 'hex');
    return picture.slice(0, EXTENSION_REST) + caption.toString('latin1') + picture.slice(EXTENSION_REST);
  });
  writeFileSync(plain, [start, ...captioned].join(PICTURE_EXTENSION), 'latin1');
  await encode(`-i ${plain}`, path);
  return path;
}

/** Returns the closed captions of a video as text. */
export async function captionsOf(path: string): Promise<string> {
  const args = ['-f', 'lavfi', '-i', `movie=${path}[out+subcc]`, '-map', 's', '-f', 'srt', '-'];
  return (await run('ffmpeg', ['-v', 'error', ...args])).stdout;
}

/** Writes eight seconds of a broadcast, in the middle of which the reception is lost. Returns the path. */
export async function loseReception(lostSec: number, soundCodec: string, path: string): Promise<string> {
  const broadcast = await loadProgramme('sd');
  writeFileSync(path, Buffer.concat([broadcast.between(0, 4), broadcast.between(4 + lostSec, 8 + lostSec)]));
  if (soundCodec === 'ac3') return path;
  const other = `${path}.${soundCodec}.ts`;
  const codecs = ['-copyts', '-c:v', 'copy', '-c:a', soundCodec];
  await run('ffmpeg', ['-v', 'error', '-nostdin', '-y', '-i', path, ...codecs, other]);
  return other;
}

/** Returns how strong the colours of a video's first picture are on a normal screen, from 0 for grey. */
export async function saturationOf(path: string): Promise<number> {
  const filters = 'signalstats,metadata=print:key=lavfi.signalstats.SATAVG:file=-';
  const args = ['-v', 'error', '-i', path, '-frames:v', '1', '-vf', filters, '-f', 'null', '-'];
  return Number((await run('ffmpeg', args)).stdout.split('=').at(-1));
}

/** Decodes the sound of a file and returns its length, without gaps. */
export async function soundSecondsOf(path: string): Promise<number> {
  const decode = ['-v', 'error', '-i', path, '-ac', '1', '-ar', '8000', '-f', 's16le', '-'];
  const { stdout } = await run('ffmpeg', decode, { encoding: 'buffer', maxBuffer: 1e8 });
  return stdout.length / 2 / 8000;
}

export interface FilmFacts {
  /** The video codec, then the audio codec. */
  codecs: string[];
  size: string;
  frames: number;
}

/** Reads a whole film from a file or a URL. */
export async function readFilm(source: string): Promise<FilmFacts> {
  const show = 'stream=codec_type,codec_name,width,height,nb_read_packets';
  const args = ['-v', 'error', '-count_packets', '-show_entries', show, '-of', 'json', source];
  const { streams } = JSON.parse((await run('ffprobe', args)).stdout);
  const of = (type: string) => streams.find((stream: { codec_type: string }) => stream.codec_type === type);
  const [video, audio] = [of('video'), of('audio')];
  return {
    codecs: [video.codec_name, audio.codec_name],
    size: `${video.width}x${video.height}`,
    frames: Number(video.nb_read_packets),
  };
}

/** Returns the time of the first packet of each stream, in seconds. */
export async function readStarts(path: string): Promise<number[]> {
  const args = ['-v', 'error', '-show_entries', 'stream=start_time', '-of', 'csv=p=0', path];
  return (await run('ffprobe', args)).stdout.trim().split(/\s+/).map(Number);
}

/** Returns a broadcast with this many seconds of surround sound and then as many of stereo sound. */
export async function surroundThenStereo(seconds: number): Promise<Buffer> {
  const part = async (layout: string, startSec: number) => {
    const inputs = `-f lavfi -i testsrc2=s=320x180:r=30 -f lavfi -i sine -t ${seconds}`;
    const sound = `-c:a ac3 -af aformat=channel_layouts=${layout}`;
    const args = `-v error ${inputs} -c:v mpeg2video ${sound} -output_ts_offset ${startSec} -f mpegts -`;
    return (await run('ffmpeg', args.split(' '), { encoding: 'buffer', maxBuffer: 1e8 })).stdout;
  };
  return Buffer.concat(await Promise.all([part('5.1', 0), part('stereo', seconds)]));
}
