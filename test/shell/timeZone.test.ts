/*
 * Checks that `timeZone.run()` makes a running process adopt the zone that `/etc/localtime` now
 * points to. The inner program changes that link in a mount namespace of its own, over an empty
 * `/etc`, so the real settings stay untouched.
 */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

/** Runs a command in a place where the computer's settings can be changed. */
const inOwnSettings = (...command: string[]) =>
  spawnSync('unshare', ['-rm', 'sh', '-c', 'mount -t tmpfs none /etc && exec "$0" "$@"', ...command], {
    encoding: 'utf8',
    env: { PATH: process.env.PATH },
  });

// Skipped where the system does not permit such a namespace.
test.runIf(inOwnSettings('true').status === 0)(
  'names times in the zone to which the computer has moved',
  () => {
    const program = `
    import { rmSync, symlinkSync } from 'node:fs';
    import { timeZone } from '${fileURLToPath(new URL('../../src/shell/linux/timeZone.ts', import.meta.url))}';
    for (const zone of ['Asia/Tokyo', 'America/New_York']) {
      rmSync('/etc/localtime', { force: true });
      symlinkSync('/usr/share/zoneinfo/' + zone, '/etc/localtime');
      await timeZone.run();
      console.log(new Date(0).toLocaleTimeString());
    }`;
    const { stdout } = inOwnSettings(
      process.execPath,
      '--import',
      'tsx',
      '--input-type=module',
      '-e',
      program,
    );
    // Time 0 is midnight UTC: nine hours later in Tokyo, and five hours earlier, on the previous
    // evening, in New York.
    expect(stdout.trim().split('\n')).toEqual(['9:00:00 AM', '7:00:00 PM']);
  },
);
