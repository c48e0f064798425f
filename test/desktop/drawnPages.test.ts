/** Draws the agent's pages in a browser, in all their states, and uses them like a person. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Browser, Page } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { PageStates } from '../../household/desktop/pageStates.js';
import { buildPageStates, MARKUP_TITLE } from '../../household/desktop/pageStates.js';
import { config } from '../../src/config.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';
import { findBrowser } from '../../src/shell/linux/browser.js';
import { PAGE_ORIGIN, PAGES, readPageFile } from '../../src/shell/linux/pageFiles.js';

/**
 * Width and height of each window in pixels. The keys are also the names of the HTML files that
 * `open` loads.
 */
const SIZES = { glance: [340, 720], details: [660, 480], directPort: [340, 190] } as const;
const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
/** Gives the page a `window.trevik` that passes every call to the test. */
const BRIDGE = `
const plain = (value) => (value instanceof Event ? null : value);
window.close = () => window.callAgent('close', []);
window.trevik = new Proxy({ platform: 'linux' }, {
  get: (own, name) => own[name] ?? (name === 'onGlanceShown'
    ? (run) => { window.showAgain = run; }
    : (...args) => window.callAgent(name, args.map(plain))),
});`;

let browser: Browser;
/**
 * Built once for all tests, so a test that needs another state makes a changed copy and leaves
 * this one alone.
 */
let states: PageStates;

beforeAll(async () => {
  setShell(createFakeShell());
  states = await buildPageStates();
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
});
afterEach(() => Promise.all(browser.contexts().map((context) => context.close()))); // otherwise each page is drawn every second
afterAll(() => browser.close());

/**
 * What `open` returns. `calls` and `answers` are the objects that the running page uses, so a test
 * can replace an answer at any time, and the next call of the page gets it.
 */
interface OpenPage {
  page: Page;
  /** The calls that would change something, as the agent receives them. */
  calls: unknown[][];
  /** What the agent answers. An error makes the call fail. */
  answers: Record<string, unknown>;
  /** The origins outside the agent that the page has asked for something. */
  strangers: Set<string>;
  /** Waits until the page has asked for its state twice more, and so has drawn it once more. */
  repaint(): Promise<void>;
}

async function open(name: keyof typeof SIZES, state: keyof PageStates): Promise<OpenPage> {
  const [width, height] = SIZES[name];
  // A new context keeps the pages apart. With the page's own content policy switched off, a
  // request that the policy would have stopped still shows up in `strangers`.
  const context = await browser.newContext({ viewport: { width, height }, bypassCSP: true });
  const page = await context.newPage();
  const calls: unknown[][] = [];
  const strangers = new Set<string>();
  const { snapshot, controls } = states[state];
  // A call without an entry here gets `undefined` as its answer.
  const answers: Record<string, unknown> = {
    ...{ getGlance: snapshot, getDetails: snapshot, getGlanceControls: controls, getDirectPort: 31_000 },
  };
  let asked = 0;
  await page.exposeFunction('callAgent', (call: string, args: unknown[]) => {
    if (call === 'getGlance' || call === 'getDetails') asked += 1;
    // Reading the state and adjusting the height happen without the user, so they are left out.
    // What remains can be compared exactly.
    if (!call.startsWith('get') && call !== 'setGlanceHeight') calls.push([call, ...args]);
    // The error reaches the page as a rejected promise. An answer may also be a promise, and then
    // the page waits for it.
    if (answers[call] instanceof Error) throw answers[call];
    return answers[call];
  });
  // Has to be registered before `goto`, because the page's own scripts need `window.trevik` as
  // soon as they run.
  await page.addInitScript(BRIDGE);
  await page.route('**/*', async (route) => {
    const url = route.request().url();
    // A request to another origin is only noted. It is then answered from the page files like the
    // rest, so nothing goes out to the network.
    if (!url.startsWith(PAGE_ORIGIN)) strangers.add(new URL(url).origin);
    const { status, headers, body } = await readPageFile(PAGES, url, undefined);
    const pairs = headers.map((header) => [header.name, header.value]);
    await route.fulfill({ status, headers: Object.fromEntries(pairs), body });
  });
  await page.goto(`${PAGE_ORIGIN}/${name}.html`);
  // The port prompt does not show the headline, so there is nothing to wait for.
  if (name !== 'directPort') await page.getByText(snapshot.headline).waitFor();
  const repaint = async () => {
    const before = asked;
    // Two more requests are needed: the first may come before its answer is drawn, but when the
    // second arrives, the first has been dealt with.
    await vi.waitFor(() => expect(asked).toBeGreaterThan(before + 1));
  };
  return { page, calls, answers, strangers, repaint };
}

/**
 * If nothing has the focus, the active element is the body, and this returns the text of the whole
 * page.
 */
const focused = (page: Page) => page.evaluate('document.activeElement.textContent');

/** Presses Tab until the element with this text has the focus, which must be visible. */
async function tabTo(page: Page, text: string): Promise<void> {
  // The limit ends the search when the element cannot be reached, since Tab would otherwise go
  // round for ever.
  for (let presses = 0; presses < 80; presses += 1) {
    await page.keyboard.press('Tab');
    if ((await focused(page)) !== text) continue;
    expect(await page.evaluate('getComputedStyle(document.activeElement).outlineStyle')).toBe('solid');
    return;
  }
  throw new Error(`the keyboard does not reach ${text}`);
}

/** Returns the faults that axe-core finds, and the elements that are not inside their window. */
async function faultsOf(page: Page): Promise<unknown> {
  await page.evaluate(AXE);
  // Elements without a width are not shown and are skipped. One pixel is allowed for fractions.
  // Only left and right are checked, because the content may be longer than the window and scroll.
  return page.evaluate(`(async () => {
    const tags = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'];
    const { violations } = await axe.run({ runOnly: tags });
    const outside = [...document.querySelectorAll('body *')].filter((element) => {
      const { width, left, right } = element.getBoundingClientRect();
      return width > 0 && (left < -1 || right > innerWidth + 1);
    });
    return [
      ...violations.map(({ id, nodes }) => id + ': ' + nodes[0].html),
      ...outside.map((element) => 'outside: ' + element.outerHTML.slice(0, 100)),
    ];
  })()`);
}

test.each(['first', 'usual', 'noSpace', 'full', 'signedOut', 'locked'] as const)(
  'in the state "%s", glance and details are accessible, fit their windows and load nothing from elsewhere but posters',
  async (state) => {
    for (const name of ['glance', 'details'] as const) {
      const { page, strangers } = await open(name, state);
      // Measured before the groups are opened and the page is scrolled, so it is the position that
      // the user sees first.
      const footer = await page.locator('#footer').boundingBox();
      if (name === 'glance' && states[state].snapshot.recordingNow.length > 0) {
        const recordings = await page.getByText('Recording now', { exact: true }).boundingBox();
        expect(recordings?.y).toBeLessThan((footer?.y ?? 0) - 100); // seen without scrolling
      }
      // The content of a closed group is not drawn, so its faults would not be found.
      await page.evaluate(`for (const group of document.querySelectorAll('details')) group.open = true`);
      if (state === 'full') {
        // Opens the question before stopping a recording, so that it is checked for faults as
        // well.
        if (name === 'details')
          await page
            .getByRole('button', { name: /^Stop the recording/ })
            .first()
            .click();
        // The title contains markup. It must appear as plain text, and if it were taken as HTML,
        // the next line would find an image.
        expect(await page.getByText(MARKUP_TITLE).count()).toBeGreaterThan(1);
        expect(await page.locator('img[src=x]').count()).toBe(0);
      }
      expect(await faultsOf(page)).toEqual([]);
      expect((footer?.y ?? 0) + (footer?.height ?? 0)).toBeLessThanOrEqual(SIZES[name][1]);
      // Images that load only when they come near the visible part are requested after scrolling
      // to the end.
      await page.evaluate(`document.querySelector('main').scrollTop = 9999`);
      // Posters appear only in the details, and there are none in the state `first`. All other
      // origins are refused by the exact comparison.
      const posters = name === 'details' && state !== 'first' ? [`https://${config.posterImageHost}`] : [];
      await vi.waitFor(() => expect([...strangers]).toEqual(posters));
      await page.context().close();
    }
  },
);

test('a repaint keeps the focus, the selection, the scroll position, open lists and a half-pressed button', async () => {
  const { page, calls, answers, repaint } = await open('details', 'full');
  await page.getByText('Choose what you are told about').click();
  const button = page.getByRole('button', { name: 'Send Test Notification' });
  await button.hover();
  // The button is held down across the repaint. A click needs the press and the release on the
  // same element, so a repaint that replaced the button would lose it.
  await page.mouse.down();
  // Selected after the press, because a press can clear a selection.
  await page.evaluate(`getSelection().selectAllChildren(document.querySelector('.path'))`);
  const view = `[document.querySelector('main').scrollTop, document.activeElement.textContent,
    getSelection().toString(), document.querySelector('#switches').open]`;
  const before = await page.evaluate(view);
  const { updateDownload } = states.full.snapshot;
  // The new state must differ from the old one. Without a visible change, a page that does not
  // redraw would pass as well.
  const later = { ...updateDownload, percent: 60, progressText: '60 of 100 MB' };
  answers.getDetails = { ...states.full.snapshot, updateDownload: later };
  await repaint();
  await page.getByText('60 of 100 MB').waitFor();
  expect(await page.evaluate(view)).toEqual(before);
  expect(before).toEqual([
    expect.any(Number),
    'Send Test Notification',
    states.full.snapshot.storage.dir,
    true,
  ]);
  // Completes the click that began before the repaint. Exactly one call must result.
  await page.mouse.up();
  await vi.waitFor(() => expect(calls).toEqual([['testNotification']]));
});

test('while the agent cannot be asked, the headline says so above the last known state', async () => {
  const { page, answers } = await open('glance', 'usual');
  answers.getGlance = new Error('no answer');
  // Runs the function that the page registered for being shown again.
  await page.evaluate('window.showAgain()');
  const failure = page.getByText('Could not read agent status');
  await failure.waitFor();
  await page.evaluate('new Promise((resolve) => setTimeout(resolve, 1500))'); // the page is drawn every second
  expect(await failure.isVisible()).toBe(true);
  // The programme from the last good answer stays visible below the failure.
  expect(await page.getByText('Late Film').isVisible()).toBe(true);
});

test('after a sleep, the headline does not repeat the last state until the agent has answered', async () => {
  const { page, answers } = await open('glance', 'usual');
  // Never settles, like an agent that has not answered yet. This differs from the failure in the
  // previous test.
  answers.getGlance = new Promise(() => {});
  // Moves the page's clock on by eight hours at once, as after a sleep. The braces keep `now` from
  // becoming a global name.
  await page.evaluate('{ const now = Date.now; Date.now = () => now() + 8 * 3_600_000; }');
  await page.getByText('Checking…').waitFor();
});

test('after a sign-out, the windows still show the recording that continues', async () => {
  const { snapshot } = states.signedOut;
  // The signed-out state has no recording, so the running one is borrowed from another state.
  const { recordingNow } = states.noSpace.snapshot;
  for (const name of ['glance', 'details'] as const) {
    const { page, answers } = await open(name, 'signedOut');
    await page.getByText(/not signed in, so nothing will be recorded/).waitFor();
    expect(await page.getByText('Late Film').count()).toBe(0);
    answers[name === 'glance' ? 'getGlance' : 'getDetails'] = { ...snapshot, recordingNow };
    await page.getByText('Recording now', { exact: true }).waitFor();
    // The sentence changes from "nothing" to "nothing else", since a recording is still running.
    await page.getByText(/not signed in, so nothing else will be recorded/).waitFor();
  }
});

test('the glance says that nothing is scheduled only after the backend has sent its list', async () => {
  const { page, answers } = await open('glance', 'first');
  await page.getByText('Nothing scheduled').waitFor();
  // The list is empty as before. Only the flag tells an empty list from one that has not arrived.
  answers.getGlance = { ...states.first.snapshot, isScheduleKnown: false };
  await page.getByText('Not known yet').waitFor();
  expect(await page.getByText('Nothing scheduled').count()).toBe(0);
});

test('while the recordings drive is away or has not answered yet, the details do not say that nothing was recorded', async () => {
  const { page, answers } = await open('details', 'first');
  await page.getByText(/^Nothing recorded yet/).waitFor();
  const { snapshot } = states.first;
  answers.getDetails = { ...snapshot, storage: { ...snapshot.storage, volumePresent: false } };
  await page.getByText('The recordings are listed here when their drive is connected.').waitFor();
  // Neither sentence may appear: an absent drive says nothing about how many recordings exist.
  expect(await page.getByText(/^(Nothing recorded yet|0 files)/).count()).toBe(0);
  const storage = { ...snapshot.storage, recordingCount: null };
  // Null stands for "not known yet", in contrast to an empty list or a count of 0.
  answers.getDetails = { ...snapshot, storage, recent: null, library: null };
  // Waits until the old sentence is gone, which shows that the new answer has been drawn.
  // Otherwise the next check could look at the previous state.
  await page.getByText('The recordings are listed here').waitFor({ state: 'detached' });
  expect(await page.getByText(/^(Nothing recorded yet|0 files)/).count()).toBe(0);
});

test('alerts are marked as read only by a button, and only those on the screen', async () => {
  const { snapshot } = states.full;
  const idsOf = (entries: { id: string }[]) => entries.map(({ id }) => id);
  const glance = await open('glance', 'full');
  await glance.page.getByText('7 alerts you may not have seen').click(); // a long list begins closed
  // Seven alerts are unread, but the snapshot holds five of them. Only these five may be marked,
  // because the user has not seen the other two. Opening the list has marked none.
  await glance.page.getByRole('button', { name: 'Got it (these 5)' }).click();
  await vi.waitFor(() => expect(glance.calls).toEqual([['markAlertsRead', idsOf(snapshot.alerts.items)]]));

  const details = await open('details', 'full');
  await tabTo(details.page, 'Mark all as read');
  await details.page.keyboard.press('Enter');
  // The details show the whole inbox, so here all unread entries are marked, and those already
  // read are left out of the call.
  const unread = snapshot.notifications.inbox.filter(({ readAtMs }) => readAtMs === null);
  await vi.waitFor(() => expect(details.calls).toEqual([['markAlertsRead', idsOf(unread)]]));
});

test('a recording is stopped with the keyboard, after a question, and the answer of the device is shown', async () => {
  const { page, calls, answers, repaint } = await open('details', 'full');
  answers.stopTuner = { ok: false, message: 'The tuner did not answer.' };
  await tabTo(page, 'Stop');
  await page.keyboard.press('Enter');
  // The question must survive being drawn again, and the focus must stay on the harmless answer.
  await repaint();
  expect(await focused(page)).toBe('Keep Recording');
  await page.getByText(/^Keeps the \d+ minutes already recorded/).waitFor();
  const { snapshot } = states.full;
  const [, ...holds] = snapshot.tunerHolds;
  const nextHold = { kind: 'recording', recordingId: 'next', title: 'The Next Programme', heldSinceTs: '' };
  // While the question is open, the first tuner moves on to another recording.
  answers.getDetails = { ...snapshot, tunerHolds: [{ hold: nextHold }, ...holds] };
  await page.getByText('The Next Programme').waitFor();
  // Goes back from "Keep Recording" to the button that confirms.
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Enter');
  await page.getByText('The tuner did not answer.').waitFor();
  // The call still names `recording0`, the recording that the user was asked about, and not the
  // one that holds the tuner now.
  expect(calls).toEqual([['stopTuner', '10AB20CD', 0, 'recording0']]);
});

// The phase decides which buttons the page offers. "Download Update Anyway" and "Try Again" lead
// to the same call.
test.each([
  ['idle', 'Download Update Anyway', 'startUpdateDownload'],
  ['ready', 'Discard', 'resetUpdateDownload'],
  ['ready', 'Open Installer', 'openInstaller'],
  ['failed', 'Try Again', 'startUpdateDownload'],
] as const)('in the phase "%s" of an update, "%s" calls `%s`', async (phase, label, call) => {
  const { page, calls, answers } = await open('details', 'full');
  const { snapshot } = states.full;
  answers.getDetails = { ...snapshot, updateDownload: { ...snapshot.updateDownload, phase } };
  await page.getByRole('button', { name: label }).click();
  // The null is the click event, which the bridge replaces because it cannot be passed to the
  // test.
  await vi.waitFor(() => expect(calls).toEqual([[call, null]]));
});

test('a setting is changed with the keyboard, and keeps the focus', async () => {
  const { page, calls, repaint } = await open('glance', 'usual');
  await tabTo(page, 'Tuners');
  await page.keyboard.press('Enter');
  await tabTo(page, 'Rescan for Tuners');
  // Moves from the button to the next control, a checkbox, which Space switches.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await repaint();
  // Which setting comes first and what its value was do not matter here, only that one is switched
  // once.
  expect(calls).toEqual([['runGlanceAction', expect.stringMatching(/^set-/), expect.any(Boolean)]]);
  expect(await page.evaluate('document.activeElement.type')).toBe('checkbox');
});

test('"Sign Out…" asks in the glance, and Escape takes back the question before it closes the glance', async () => {
  const { page, calls, answers, repaint } = await open('glance', 'usual');
  await tabTo(page, 'Account');
  await page.keyboard.press('Enter');
  await tabTo(page, 'Sign Out…');
  await page.keyboard.press('Enter');
  // Other controls arrive while the question is open, and the repaint must not remove it or move
  // its focus.
  answers.getGlanceControls = states.full.controls;
  await repaint();
  expect(await focused(page)).toBe('Cancel');
  await page.keyboard.press('Escape');
  // The focus returns to the button that asked, so Enter can open the question again below.
  expect(await focused(page)).toBe('Sign Out…');
  expect(calls).toEqual([]);
  await page.keyboard.press('Enter');
  // Showing the glance again drops an open question, so the next Escape closes the glance itself.
  await page.evaluate('window.showAgain()');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await vi.waitFor(() => expect(calls).toEqual([['closeGlance']]));
});

test('the glance opens at the top, also when it was closed after scrolling down', async () => {
  const { page } = await open('glance', 'full');
  const scrolledTo = () => page.locator('main').evaluate((main) => main.scrollTop);
  await page.getByText('Account', { exact: true }).scrollIntoViewIfNeeded();
  // Makes sure that the glance has really scrolled. Otherwise the 0 at the end would prove
  // nothing.
  expect(await scrolledTo()).toBeGreaterThan(0);
  await page.evaluate('window.showAgain()');
  expect(await scrolledTo()).toBe(0);
});

test('a double click opens a group and asks the question of an action, but does not answer it', async () => {
  const { page, calls } = await open('glance', 'usual');
  // The second click must not close the group again, or the button needed next would stay hidden.
  await page.getByText('Account', { exact: true }).dblclick();
  // The second click falls after the question has opened and must not hit its confirming button.
  await page.getByRole('button', { name: 'Quit KORVA Agent…' }).dblclick();
  await page.getByRole('alertdialog').waitFor();
  expect(calls).toEqual([]);
});

test('the port prompt selects the current port, stays open with the reason for a refusal, and closes after a change', async () => {
  const { page, calls, answers } = await open('directPort', 'usual');
  const refusal =
    'Choose a number from 10000 to 65535. A few ports used by other services (such as 27017 and 32400) are not allowed.';
  answers.setDirectPort = { ok: false, error: refusal };
  const save = async (port: string) => {
    await page.keyboard.type(port);
    await page.keyboard.press('Enter');
  };
  // The current port arrives from the agent after the page has loaded. Typing must wait for it,
  // since it replaces the selected number.
  await vi.waitFor(async () => expect(await page.locator('#port').inputValue()).toBe('31000'));
  // Too small, so the page refuses it by itself and the agent is not called.
  await save('9999');
  expect(calls).toEqual([]);
  await page.locator('#port').selectText();
  // Within the range, so it is sent, and the refusal comes from the agent.
  await save('27017');
  await page.getByText(refusal).waitFor();
  expect(await faultsOf(page)).toEqual([]);
  // The reason needs extra room, and the small window must still show everything without
  // scrolling.
  expect(await page.evaluate('document.documentElement.scrollHeight <= innerHeight')).toBe(true);
  answers.setDirectPort = { ok: true };
  // Typed without selecting the text first. The prompt has to select the refused port itself, or
  // 40000 would be added to 27017.
  await save('40000');
  await vi.waitFor(() =>
    expect(calls).toEqual([['setDirectPort', 27_017], ['setDirectPort', 40_000], ['close']]),
  );
});
