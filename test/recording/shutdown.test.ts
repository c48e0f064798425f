/*
 * Runs the work done before a quit against a fake shell, a started backend and a mocked recorder
 * that lists three captures. Each test gets freshly loaded modules that already hold one granted
 * and one refused device claim, then checks what reached the mock or the backend.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Backend } from '../../household/backend/backend.js';
import { startBackend } from '../../household/backend/backend.js';
import { createFakeShell } from '../../src/shell/fake.js';

const salvageForShutdown = vi.hoisted(() => vi.fn(async (_recordingId: string) => {}));
vi.mock('../../src/services/recording/recorder.js', () => ({
  getActiveRecordings: () => ['fails', 'hangs', 'ends'].map((recordingId) => ({ recordingId })),
  salvageForShutdown,
}));

const desktop = createFakeShell();
let backend: Backend;
let shutdown: typeof import('../../src/services/recording/shutdown.js');
let claims: typeof import('../../src/services/recording/deviceClaim.js');

beforeEach(async () => {
  backend = await startBackend();
  await backend.session.signIn(desktop.keychain);
  process.env.BACKEND_URL = backend.url;
  backend.route('POST /system/heartbeat', () => ({}));
  // Claims live in module state, so the modules are loaded anew for each test. The shell must be
  // set on the new instance, and both modules must come from the same load to share their claims.
  vi.resetModules();
  (await import('../../src/shell/index.js')).setShell(desktop);
  shutdown = await import('../../src/services/recording/shutdown.js');
  claims = await import('../../src/services/recording/deviceClaim.js');
  claims.applyClaimResponse(
    [
      { hdhomerunId: 'MINE', granted: true },
      { hdhomerunId: 'THEIRS', granted: false },
    ],
    false,
  );
});

afterEach(() => backend.close());

test('reports all captures at the same time, and a slow or failing one delays neither the others nor the quit', async () => {
  // One-time results are used up in call order: `fails` rejects, `hangs` never settles, and `ends`
  // gets the default, which resolves. Waiting for one capture before starting the next would never
  // reach `ends`.
  salvageForShutdown.mockRejectedValueOnce(new Error('no')).mockReturnValueOnce(new Promise(() => {}));
  await shutdown.finalizeActiveRecordingsBeforeQuit(20);
  expect(salvageForShutdown.mock.calls).toEqual([['fails'], ['hangs'], ['ends']]);
});

test('releases only the devices of this agent', async () => {
  await shutdown.releaseDeviceClaimsBeforeQuit();
  const [request] = backend.received('POST /system/heartbeat');
  expect(request?.body).toEqual({ agentId: expect.any(String), releasing: true, deviceIds: ['MINE'] });
});

test.each(['silent', 'down'] as const)('a backend that is %s does not delay the quit', async (fault) => {
  backend.setFault('*', fault);
  await shutdown.releaseDeviceClaimsBeforeQuit(20);
  claims.applyClaimResponse([], false);
  // The first release may already be in the request log, so the count is compared with this value
  // and not with zero.
  const before = backend.requests.length;
  await shutdown.releaseDeviceClaimsBeforeQuit();
  expect(backend.requests).toHaveLength(before);
});
