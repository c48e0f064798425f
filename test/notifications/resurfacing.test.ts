/*
 * Checks the reminder that the agent shows for alerts left unread while nobody was at the screen.
 * Each test starts an agent on a fake clock, fires alerts and ages them by advancing that clock.
 * It then emits power events or calls `resurfaceUnreadAlerts` directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Agent } from './agent.js';
import { startAgent } from './agent.js';

const MIN = 60_000;
let agent: Agent;

beforeEach(async () => {
  // The clock is faked before the agent starts, so that whatever the agent schedules or timestamps
  // from then on follows the advanced time.
  vi.useFakeTimers();
  agent = await startAgent();
  agent.startAlertResurfacing();
});
afterEach(() => void vi.useRealTimers());

function raise(category: 'missed' | 'offline', title: string): void {
  agent.fire(category, { title, body: 'b' });
  // Drops the alert's own notification, so that a later look at the list finds reminders only.
  agent.desktop.notificationsShown.length = 0;
}

test('reminds of an unread alert once, after the screen is unlocked', async () => {
  raise('missed', 'old');
  vi.advanceTimersByTime(5 * MIN);
  agent.desktop.emitPower('lock');
  vi.advanceTimersByTime(10 * MIN);
  agent.desktop.emitPower('resume');
  // The alert is 15 minutes old by now, but the screen is still locked, so the resume shows
  // nothing.
  expect(agent.banners()).toEqual([]);
  agent.desktop.emitPower('unlock');
  agent.desktop.emitPower('resume');
  expect(agent.desktop.notificationsShown).toMatchObject([
    {
      title: 'You may have missed a KORVA alert',
      body: expect.stringMatching(/^old — click the KORVA icon/),
    },
  ]);
  agent = await agent.restart();
  // The alert is still in the inbox, but a reminder already given counts even after a restart.
  expect(agent.resurfaceUnreadAlerts()).toEqual({ fired: false, count: 0 });
  expect(agent.getInbox()).toHaveLength(1);
});

test('counts all unread alerts in the reminder, and names the latest one that is old enough', () => {
  raise('missed', 'older');
  raise('offline', 'silenced');
  vi.advanceTimersByTime(15 * MIN);
  raise('missed', 'fresh');
  // Of the two alerts that are 15 minutes old, 'silenced' is the later one. With its category off,
  // the reminder names 'older' instead, yet still counts all 3.
  agent.setCategoryEnabled('offline', false);
  agent.desktop.emitPower('resume');
  expect(agent.desktop.notificationsShown).toMatchObject([
    { title: 'You may have missed 3 KORVA alerts', body: expect.stringMatching(/^Including: older\. Click/) },
  ]);
  agent.setCategoryEnabled('offline', true);
});

test('repeats a reminder at the next unlock if it could not be shown', () => {
  raise('missed', 'old');
  vi.advanceTimersByTime(15 * MIN);
  agent.desktop.notificationsSupported = false;
  // A reminder that could not be shown is not used up: the count stays 1 until the last call
  // succeeds.
  expect(agent.resurfaceUnreadAlerts()).toEqual({ fired: false, count: 1 });
  agent.desktop.notificationsSupported = true;
  agent.setCategoryEnabled('missed', false);
  expect(agent.resurfaceUnreadAlerts()).toEqual({ fired: false, count: 1 });
  agent.setCategoryEnabled('missed', true);
  expect(agent.resurfaceUnreadAlerts()).toEqual({ fired: true, count: 1 });
});
