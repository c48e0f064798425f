/**
 * Runs a command in a network namespace of its own. There, ports below 1024 need no root, two runs do not disturb each
 * other, and nothing reaches the real home network.
 */
import { spawn, spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';

const enter = ['-rnm', 'sh', fileURLToPath(new URL('../household/ownNetwork.sh', import.meta.url))];

if (spawnSync('unshare', [...enter, 'true']).status !== 0) {
  console.error(
    'This machine does not let programs make a network of their own. Allow it until the next start with\n' +
      '  sudo sysctl -w kernel.unprivileged_userns_clone=1 kernel.apparmor_restrict_unprivileged_userns=0\n' +
      '(a name that this system does not know can be left out), then try again. In a container its host must allow it.',
  );
  process.exit(1);
}
const child = spawn('unshare', [...enter, ...process.argv.slice(2)], { stdio: 'inherit' });
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
child.on('exit', (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
