/** Runs the tools of macOS. */
import { execFile } from 'node:child_process';

export interface ToolAnswer {
  /** The exit status. Null when the tool could not be started, or has been killed. */
  status: number | null;
  /** The standard output, followed by the standard error: the signing tools use both for their reports. */
  text: string;
}

/** Some tools read a whole app, or ask Apple's servers. */
const TIME_LIMIT_MS = 300_000;

/** Never rejects. A tool that is still running after `limitMs` is killed. */
export function runTool(program: string, args: string[], limitMs = TIME_LIMIT_MS): Promise<ToolAnswer> {
  return new Promise((resolve) => {
    execFile(program, args, { timeout: limitMs, killSignal: 'SIGKILL' }, (error, output, errors) => {
      const code = error === null ? 0 : error.code;
      resolve({ status: typeof code === 'number' ? code : null, text: output + errors });
    });
  });
}
