import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';

let backend: Backend;
let desktop: Desktop;

beforeAll(async () => {
  backend = await startBackend();
  desktop = await startDesktop(['display', 'keyring']);
  Object.assign(process.env, desktop.env, { BACKEND_URL: backend.url, DASHBOARD_URL: backend.url });
});

afterAll(async () => {
  await desktop.stop();
  await backend.close();
});

/** What a new process knows: only what the keyring holds. */
async function startOnDesktop() {
  vi.resetModules();
  const { createLinuxShell } = await import('../../src/shell/linux/index.js');
  const shell = createLinuxShell();
  (await import('../../src/shell/index.js')).setShell(shell);
  expect((await shell.lifecycle.whenReady()).missing).not.toContain('keychain');
  return {
    shell,
    ...(await import('../../src/auth.js')),
    ...(await import('../../src/signIn.js')),
  };
}

test('the user presses the button on the dashboard; the next start needs no window', async () => {
  const first = await startOnDesktop();
  expect(await first.validateOrRefresh()).toBe(false);
  const asked = first.openLoginWindow();
  await vi.waitFor(
    async () => {
      await desktop.input('key', 'Return'); // the button has the focus once the page is there
      expect(backend.received('POST /signin')).not.toEqual([]);
    },
    { timeout: 20_000, interval: 200 },
  );
  expect(await asked).toBe(true);

  const next = await startOnDesktop();
  expect(await next.validateOrRefresh()).toBe(true);
  await next.clearToken();
  expect(await (await startOnDesktop()).validateOrRefresh()).toBe(false);
});
