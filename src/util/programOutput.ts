/** Reads what a small program of the operating system prints. */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const TIME_LIMIT_MS = 3000;

/** Returns an empty text when the program fails or takes longer than three seconds. */
export async function programOutput(program: string, args: string[]): Promise<string> {
  const options = { timeout: TIME_LIMIT_MS, windowsHide: true };
  return promisify(execFile)(program, args, options).then(
    ({ stdout }) => stdout,
    () => '',
  );
}
