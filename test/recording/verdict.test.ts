/*
 * Checks how the end of a capture and the facts about its file become a verdict, and whether the
 * rest of the programme should still be recorded. The tests start from one complete recording and
 * override only the facts that matter, so a case shows exactly what tips the result. Many cases
 * sit on either side of a limit.
 */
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
  missingSec: 0,
};
const ended: CaptureEnd = { by: 'exit', code: 0, signal: null };
const killed: CaptureEnd = { by: 'exit', code: null, signal: 'SIGKILL' };
/**
 * The extra decimal shows that the message rounds: 2.14 is reported as 2.1 GB.
 */
const full: CaptureEnd = { by: 'diskFull', freeGb: 2.14 };

/**
 * Columns are the situation, the expected result, how the capture ended, the facts that differ
 * from `whole`, then the expected code and partial reason. The limits depend on the kind of end. A
 * source that ends by itself is measured against the requested 3720s and may fall 60s short, so
 * 3660 completes and 3659 is partial. A stop is measured against the programme's 3600s, so 3540
 * still completes.
 */
const cases: [
  string,
  result: string,
  CaptureEnd,
  Partial<CaptureFacts>,
  string | undefined,
  string | undefined,
][] = [
  ['a source that ends in the padding', 'completed', ended, { capturedSec: 3660 }, undefined, undefined],
  [
    'a source that ends before the padding',
    'partial',
    ended,
    { capturedSec: 3659 },
    'STREAM_ENDED_EARLY',
    'Stream ended early — captured ~3659s of 3720s',
  ],
  ['a source that sent next to nothing', 'failed', ended, { bytes: MIB - 1 }, 'NO_SIGNAL', undefined],
  [
    'a crash of ffmpeg',
    'partial',
    killed,
    { capturedSec: 9 },
    'FFMPEG_EXIT',
    'FFmpeg exited early (code null, signal SIGKILL) — captured ~9s of 3720s',
  ],
  ['a crash of ffmpeg that left no file', 'failed', killed, { bytes: null }, 'FFMPEG_FAILED', undefined],
  ['a stop at the deadline', 'completed', { by: 'stop' }, {}, undefined, undefined],
  [
    'a stop in the last minute of the programme',
    'completed',
    { by: 'stop' },
    { capturedSec: 3540 },
    undefined,
    undefined,
  ],
  [
    'a stop before the last minute of the programme',
    'partial',
    { by: 'stop' },
    { capturedSec: 600 },
    'STOPPED_EARLY',
    'Stopped early — captured ~600s of 3600s',
  ],
  [
    'a stop where the guide names no end',
    'completed',
    { by: 'stop' },
    { capturedSec: 9, programmeSec: undefined },
    undefined,
    undefined,
  ],
  [
    'a full drive, also past the end',
    'partial',
    full,
    {},
    'DISK_FULL_RUNTIME',
    'Recording aborted — disk full (2.1 GB free); captured ~3720s',
  ],
  [
    'a full drive that left almost nothing',
    'failed',
    full,
    { bytes: 600_000 },
    'DISK_FULL_RUNTIME',
    undefined,
  ],
  [
    'a quit',
    'partial',
    { by: 'quit' },
    { capturedSec: 600 },
    'AGENT_SHUTDOWN',
    'Agent quit — captured ~600s of 3600s',
  ],
  [
    'a late start',
    'partial',
    { by: 'stop' },
    { missingSec: 600 },
    undefined,
    'Started late — the first ~600s are missing',
  ],
  ['a quit that left no file', 'failed', { by: 'quit' }, { bytes: null }, 'AGENT_SHUTDOWN', undefined],
];
// The title takes its values from the front of the row, which is why the expected result comes
// second in the table.
test.each(cases)('after %s, the recording is %s', (_, result, end, facts, code, partialReason) => {
  // An explicit `undefined` also overrides, so the case without a known end really loses its
  // `programmeSec` of 3600.
  const verdict = judgeCapture(end, { ...whole, ...facts });
  // Not every kind of verdict has a `partialReason`, so the `in` check is needed before reading
  // it.
  const told = 'partialReason' in verdict ? verdict.partialReason : undefined;
  expect([verdict.result, verdict.code, told]).toEqual([result, code, partialReason]);
});

// Here the kind of end matters as well as the time. After a crash, 3659s leaves something to
// record and 3660s does not, but a stop after only 9s is final.
test.each<[string, boolean, CaptureEnd, number]>([
  ['a crash', true, killed, 3659],
  ['a crash in the last minute', false, killed, 3660],
  ['a source that ends', true, ended, 9],
  ['a quit', true, { by: 'quit' }, 9],
  ['an almost full drive', true, { by: 'diskFull', freeGb: 1 }, 9],
  ['a stop', false, { by: 'stop' }, 9],
])('after %s, the rest of the programme is recorded: %s', (_, isRecorded, end, capturedSec) => {
  expect(isCutOff(end, { ...whole, capturedSec })).toBe(isRecorded);
});

test('searches for a missing file only if it once existed', () => {
  // `bytes: null` stands for a file that is not there. Only `isFileMade` differs between the two
  // calls, so it alone decides whether the file is sought.
  const seek = (isFileMade: boolean) => judgeCapture({ by: 'stop' }, { ...whole, bytes: null, isFileMade });
  expect([seek(true), seek(false)]).toMatchObject([{ isFileSought: true }, { isFileSought: false }]);
});
