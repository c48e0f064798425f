/** Decides in which order the test files start. */
import type { TestSpecification } from 'vitest/node';
import { BaseSequencer } from 'vitest/node';

/**
 * The files that take longest. If one of them started last, it would run on alone while all other workers have nothing to do.
 * This list only changes how long a run takes, so it need not be exact.
 */
const LONGEST = [
  'tve/harvest',
  'server/live',
  'e2e/provider',
  'server/silentDrive',
  'e2e/recording',
  'library/hlsCache',
  'analysis/commercialDetector',
  'desktop/drawnPages',
  'e2e/fromAway',
  'server/watching',
  'away/directAccess',
  'analysis/episodeFrames',
  'live/streamer',
  'multiview/session',
  'server/library',
  'e2e/playback',
  'library/deadServer',
  'multiview/colours',
  'recording/scheduler',
  'recording/restOfProgramme',
  'link/recordingCommands',
  'library/serverOff',
  'analysis/liveBreaks',
  'live/clock',
  'recording/recorder',
  'library/deadDrive',
  'e2e/peerToPeer',
  'session/desktop',
  'library/cacheSpace',
];

/** Starts the longest files first, and the others as Vitest would: by their last duration, or by their size. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const others = await super.sort(files);
    const first = LONGEST.flatMap((name) =>
      others.filter(({ moduleId }) => moduleId.endsWith(`/test/${name}.test.ts`)),
    );
    return [...new Set([...first, ...others])];
  }
}
