import { expect, test } from 'vitest';
import type { CaptureEnd, CaptureFacts } from '../../src/services/recording/recorder/verdict.js';
import { isCutOff, judgeCapture } from '../../src/services/recording/recorder/verdict.js';

const MIB = 1_048_576;
/** A complete recording of one hour with two minutes of padding. */
const whole: CaptureFacts = {
  recordingId: 'r-1',
  title: 'News',
  filePath: '/tv/News.ts',
  isFileMade: true,
  bytes: 3000 * MIB,
  capturedSec: 3720,
  requestedSec: 3720,
  programmeSec: 3600,
};
const ended: CaptureEnd = { by: 'exit', code: 0, signal: null };
const killed: CaptureEnd = { by: 'exit', code: null, signal: 'SIGKILL' };
const full: CaptureEnd = { by: 'diskFull', freeGb: 2.14 };

const cases: [string, CaptureEnd, Partial<CaptureFacts>, string, string | undefined, string | undefined][] = [
  ['a source that ends in the padding', ended, { capturedSec: 3660 }, 'completed', undefined, undefined],
  [
    'one that ends before',
    ended,
    { capturedSec: 3659 },
    'partial',
    'STREAM_ENDED_EARLY',
    'Stream ended early — captured ~3659s of 3720s',
  ],
  ['one that sent next to nothing', ended, { bytes: MIB - 1 }, 'failed', 'NO_SIGNAL', undefined],
  [
    'a crash',
    killed,
    { capturedSec: 9 },
    'partial',
    'FFMPEG_EXIT',
    'FFmpeg exited early (code null, signal SIGKILL) — captured ~9s of 3720s',
  ],
  ['a crash at once', killed, { bytes: null }, 'failed', 'FFMPEG_FAILED', undefined],
  ['a stop at the deadline', { by: 'stop' }, {}, 'completed', undefined, undefined],
  [
    'a stop in the last minute of the programme',
    { by: 'stop' },
    { capturedSec: 3540 },
    'completed',
    undefined,
    undefined,
  ],
  [
    'a stop before',
    { by: 'stop' },
    { capturedSec: 600 },
    'partial',
    'STOPPED_EARLY',
    'Stopped early — captured ~600s of 3600s',
  ],
  [
    'a stop where the guide names no end',
    { by: 'stop' },
    { capturedSec: 9, programmeSec: undefined },
    'completed',
    undefined,
    undefined,
  ],
  [
    'a full drive, also past the end',
    full,
    {},
    'partial',
    'DISK_FULL_RUNTIME',
    'Recording aborted — disk full (2.1 GB free); captured ~3720s',
  ],
  ['a full drive at once', full, { bytes: 600_000 }, 'failed', 'DISK_FULL_RUNTIME', undefined],
  [
    'a quit',
    { by: 'quit' },
    { capturedSec: 600 },
    'partial',
    'AGENT_SHUTDOWN',
    'Agent quit — captured ~600s of 3600s',
  ],
  ['a quit at once', { by: 'quit' }, { bytes: null }, 'failed', 'AGENT_SHUTDOWN', undefined],
];
test.each(cases)('%s', (_, end, facts, result, code, partialReason) => {
  const verdict = judgeCapture(end, { ...whole, ...facts });
  const told = 'partialReason' in verdict ? verdict.partialReason : undefined;
  expect([verdict.result, verdict.code, told]).toEqual([result, code, partialReason]);
});

test.each<[string, CaptureEnd, number, boolean]>([
  ['a crash', killed, 3659, true],
  ['a crash in the last minute', killed, 3660, false],
  ['a source that ends', ended, 9, true],
  ['a quit', { by: 'quit' }, 9, true],
  ['an almost full drive', { by: 'diskFull', freeGb: 1 }, 9, true],
  ['a stop', { by: 'stop' }, 9, false],
])('decides whether the rest of the programme is recorded after %s', (_, end, capturedSec, isRecorded) => {
  expect(isCutOff(end, { ...whole, capturedSec })).toBe(isRecorded);
});

test('searches for a missing file only if it once existed', () => {
  const seek = (isFileMade: boolean) => judgeCapture({ by: 'stop' }, { ...whole, bytes: null, isFileMade });
  expect([seek(true), seek(false)]).toMatchObject([{ isFileSought: true }, { isFileSought: false }]);
});
