/*
 * Checks where the glance lands next to its icon, and that a click still opens it after the clock
 * jumps back. The placement cases pass plain numbers to placeGlance and need no shell. The click
 * test must install its fake shell before showGlance, because it takes the window from that
 * shell's openWindows.
 */
import { expect, test, vi } from 'vitest';
import { hideGlance, placeGlance, showGlance, toggleGlance } from '../../src/services/desktop/glance.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

const SCREEN = { x: 0, y: 0, width: 1280, height: 800 };

// An icon at x 900 centres the 340 px glance at 900 - 170 = 730. Near an edge 8 px stay free: on
// the second screen x is 1280 + 1280 - 340 - 8 = 2212.
test.each([
  [
    'below an icon in a panel at the top',
    { x: 900, y: 12 },
    400,
    { ...SCREEN, y: 30, height: 770 },
    730,
    38,
    400,
  ],
  [
    'above an icon in a panel at the bottom',
    { x: 900, y: 780 },
    400,
    { ...SCREEN, height: 760 },
    730,
    352,
    400,
  ],
  ['beside a panel at the right', { x: 1260, y: 600 }, 400, { ...SCREEN, width: 1240 }, 892, 194, 400],
  ['6 px away from an icon that no panel covers', { x: 640, y: 100 }, 400, SCREEN, 470, 106, 400],
  ['in the middle if the position of the icon is unknown', null, 400, SCREEN, 470, 200, 400],
  ['lower than a small screen', { x: 20, y: 590 }, 720, { ...SCREEN, height: 600 }, 8, 8, 584],
  ['on the second screen', { x: 2500, y: 10 }, 400, { ...SCREEN, x: 1280 }, 2212, 16, 400],
])('places the glance %s', (_, icon, wanted, area, x, y, height) => {
  expect(placeGlance(icon, wanted, area)).toEqual({ x, y, width: 340, height });
});

test('a click on the icon opens the glance also after the clock was set back', async () => {
  const desktop = createFakeShell();
  setShell(desktop);
  await showGlance(null);
  const [glance] = desktop.openWindows;
  hideGlance();
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000);
  await vi.waitFor(() => {
    // Toggling only while the glance is hidden keeps a retry from closing it again.
    if (!glance?.isVisible()) toggleGlance(null);
    expect(glance?.isVisible()).toBe(true);
  });
});
