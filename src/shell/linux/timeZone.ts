/** Follows the computer's time zone. Otherwise Node.js names all times as in the zone in which the agent has started. */
import { platformEnv } from '../../config.js';
import { createRepeatedTask } from '../../util/repeatedTask.js';

export const timeZone = createRepeatedTask(readTimeZone, {
  everyMs: 10_000,
  failure: '[main] the time zone could not be read',
});

function readTimeZone(): void {
  // Node.js reads the computer's zone again at every change of this variable, even if there is none to delete.
  if (platformEnv.TZ === undefined) delete platformEnv.TZ;
}
