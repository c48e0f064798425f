/*
 * Runs the agent against a local backend on a desktop with a display and a keyring, and checks
 * that one sign-in is enough for later starts and leaves no secret behind. Four agents run one
 * after another on the same home folder and keyring, so the session created by the first is what
 * the others rely on. The backend records the requests, from which the test finally collects the
 * secrets to search for in the files and in the printed lines.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import type { Desktop } from '../../household/desktop/desktop.js';
import { startDesktop } from '../../household/desktop/desktop.js';
import { startAgent } from '../../household/harness.js';
import { startTunerBox } from '../../household/tuner/box.js';

let backend: Backend;
let desktop: Desktop;
let home: string;

beforeAll(async () => {
  backend = await startBackend();
  desktop = await startDesktop(['display', 'keyring']);
  home = mkdtempSync(join(tmpdir(), 'signed-'));
});

afterAll(async () => {
  await desktop.stop();
  await backend.close();
  rmSync(home, { recursive: true, force: true });
});

/**
 * The argument is spread last, so a test can add or replace variables for one start.
 */
const startOnDesktop = (env: Record<string, string> = {}) =>
  startAgent({
    home,
    env: { ...desktop.env, BACKEND_URL: backend.url, DASHBOARD_URL: backend.url, ...env },
  });

/** Returns the secrets that were sent between the agent and the backend. */
function secretsSeen(): string[] {
  const sent = backend.requests.flatMap(({ body, headers }) => [
    body.code_verifier,
    body.refresh_token,
    headers.authorization?.replace('Bearer ', ''),
  ]);
  // Missing values are dropped. An empty string must go too, because every text contains it and
  // each search would then report a hit.
  return [...sent, ...backend.session.credentials.keys()].flatMap((secret) =>
    secret ? [String(secret)] : [],
  );
}

test('signs in through the dashboard in a real browser, and later starts need no sign-in', async () => {
  const first = await startOnDesktop(); // the agent runs while the sign-in window is open
  await vi.waitFor(() => expect(backend.received('GET /signin')).toHaveLength(1));
  await vi.waitFor(
    async () => {
      // A key pressed before the page has loaded is lost, so it is pressed again every 200 ms
      // until the form arrives at the backend.
      await desktop.input('key', 'Return'); // the button has the focus as soon as the page is loaded
      expect(backend.received('POST /signin')).not.toEqual([]);
    },
    { interval: 200 },
  );
  await first.line('[main] Login completed.');
  await first.stop();

  // With the access token expired, the next start has to renew the session, still without a second
  // visit to the sign-in page.
  backend.session.expireAccessTokens();
  const next = await startOnDesktop();
  expect(next.lines).toContainEqual(expect.stringContaining('[main] Authenticated.'));
  await next.stop();
  expect(backend.received('GET /signin')).toHaveLength(1);

  backend.setFault('*', 'down'); // as when the router starts more slowly than the computer
  const early = await startOnDesktop();
  backend.setFault('*', null);
  await early.line('[main] The backend does not answer');
  await early.stop();

  backend.setFault('*', 'silent');
  const box = await startTunerBox({ ip: '127.1.9.30' });
  const alone = await startOnDesktop({ HDHOMERUN_IP: box.ip });
  // True as long as the agent has not given up on the backend. Checked after the playlist has
  // arrived, it shows that the channel did not wait for that.
  const isWaiting = () => !alone.lines.some((line) => line.includes('[main] The backend does not answer'));
  const playlist = await fetch(`http://127.0.0.1:${alone.port}/stream/5.1/playlist.m3u8`);
  expect([playlist.status, isWaiting()]).toEqual([200, true]);
  await alone.stop();
  await box.close();
  expect(backend.received('GET /signin')).toHaveLength(1);

  const secrets = secretsSeen();
  // Without this minimum, the searches below would also pass if no secret had been collected.
  expect(secrets.length).toBeGreaterThanOrEqual(4);
  const files = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const holding = files.filter((file) => {
    // Latin-1 turns each byte into one character, so binary files can be searched as well.
    const text = readFileSync(join(file.parentPath, file.name), 'latin1');
    return secrets.some((secret) => text.includes(secret));
  });
  expect(holding.map(({ name }) => name)).toEqual([]);

  // The sign-in code is looked for only in the printed lines, not in the files.
  const code = backend.received('POST /api/auth/agent-code/exchange')[0]?.body.code;
  const printed = [...first.lines, ...next.lines, ...early.lines, ...alone.lines].filter((line) =>
    [...secrets, code].some((secret) => line.includes(String(secret))),
  );
  expect(printed).toEqual([]);
});
