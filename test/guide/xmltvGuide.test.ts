/** Tests the XMLTV parser, and compares it with a browser's XML parser. */
import type { Browser } from 'playwright-core';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { xmltv } from '../../household/guideHost.js';
import { CHANNELS } from '../../household/tuner/channels.js';
import type { GuideChannel, GuideProgramme } from '../../src/services/guide/xmltvGuide.js';
import { decodeEntities, parseXmltv, parseXmltvTime } from '../../src/services/guide/xmltvGuide.js';
import { findBrowser } from '../../src/shell/linux/browser.js';

let browser: Browser;
beforeAll(async () => {
  // Chromium refuses to run as root with its sandbox on.
  browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
});
afterAll(() => browser.close());

/** JavaScript that runs in the browser and returns the guide as its XML parser reads it. */
const READ_GUIDE = `
  const text = (parent, selector) => parent.querySelector(selector)?.textContent;
  [...tree.querySelectorAll('channel')].map((channel) => ({
    GuideNumber: text(channel, 'lcn'),
    GuideName: text(channel, 'display-name'),
    Guide: [...tree.querySelectorAll('programme[channel="' + channel.id + '"]')].map((programme) => ({
      Title: text(programme, 'title'),
      EpisodeTitle: text(programme, 'sub-title'),
      Synopsis: text(programme, 'desc'),
      SeriesID: text(programme, 'series-id'),
      ProgramID: text(programme, '[system=dd_progid]'),
      EpisodeNumber: text(programme, '[system=onscreen]'),
      Categories: [...programme.querySelectorAll('category')].map(({ textContent }) => textContent),
      New: programme.querySelector('new') !== null,
      ImageURL: programme.querySelector('icon').getAttribute('src'),
    })),
  }))`;

test('finds the same channels and programmes as a real XML parser', async () => {
  const document = xmltv(CHANNELS, 1_800_000_000);
  const page = await browser.newPage();
  // JSON.stringify makes the document a string literal with its quotes and line breaks escaped.
  // READ_GUIDE reads the constant tree, so both run as one script, and its last expression is what
  // evaluate returns.
  const tree = `const tree = new DOMParser().parseFromString(${JSON.stringify(document)}, 'text/xml');`;
  const expected = await page.evaluate<GuideChannel[]>(tree + READ_GUIDE);
  const guide = await parseXmltv(document);
  // Fields that only the guide has, such as StartTime, are ignored here. Arrays must still be
  // equally long, so a missing or surplus programme fails.
  expect(guide).toMatchObject(expected);
  // Two parsers that both found nothing would agree above, so the count is checked by itself.
  expect(guide.map(({ Guide }) => Guide.length)).toEqual(CHANNELS.map(() => 48));
  // The guide begins at 1_800_000_000, so the second half-hour programme starts 1800 seconds
  // later.
  expect(guide[0]?.Guide[1]).toMatchObject({ StartTime: 1_800_001_800, EndTime: 1_800_003_600 });
});

const CHANNEL = '<channel id="A"><display-name>WXYZ</display-name><lcn>45.1</lcn></channel>';
const TIMES = 'start="20261022210000 +0000" stop="20261022220000 +0000"';
/**
 * Gives undefined when the programme is left out, and also when its channel is.
 */
const programme = async (body: string, attributes = `channel="A" ${TIMES}`) =>
  (await parseXmltv(`${CHANNEL}<programme ${attributes}>${body}</programme>`))[0]?.Guide[0];

// Two surrogate halves in a row become one character, and a lone half becomes U+FFFD. The date
// 20191105 is read as midnight UTC.
test.each<[string, Partial<GuideProgramme>]>([
  ['<date>2019</date><episode-num system="dd_progid">MV01</episode-num>', { ProgramID: 'MV01', Year: 2019 }],
  ['<date>20191105</date>', { OriginalAirdate: 1_572_912_000 }],
  ['<date>2019</date>', {}],
  ['<new />', { New: true }],
  ['<previously-shown start="x"/><new></new>', { New: true }],
  ['<previously-shown start="x"/>', { New: false }],
  ['<episode-num system="onscreen">S07e04</episode-num>', { EpisodeNumber: 'S07E04' }],
  ['<episode-num system="xmltv_ns">6.3.</episode-num>', {}],
  [
    '<category/><category>News</category><icon width="1"/><icon src="a?b&amp;c"/>',
    { Categories: ['News'], ImageURL: 'a?b&c' },
  ],
  ['<desc>&#xD83D;&#xDE00; &#xD83D;</desc>', { Synopsis: '😀 \ufffd' }],
])('reads %s', async (body, expected) => {
  // A field that the row does not list fails toEqual, so {} means that the body adds nothing: the
  // date 2019 alone gives no Year, but beside the ID MV01 it does.
  expect(await programme(`<title>Caf&#233;</title>${body}`)).toEqual({
    Title: 'Café',
    StartTime: 1_792_702_800,
    EndTime: 1_792_706_400,
    ...expected,
  });
});

test('leaves out programmes without a title or an end, and channels without a number or programmes', async () => {
  expect(await programme('<title> </title>')).toBeUndefined();
  expect(
    await programme(
      '<title>A</title>',
      `channel="A" start="20261022210000 +0000" stop="20261022210000 +0000"`,
    ),
  ).toBeUndefined();
  // No channel B is declared, so A is left without programmes.
  expect(await programme('<title>A</title>', `channel="B" ${TIMES}`)).toBeUndefined();
  const named = (names: string) => `<channel id="A">${names}</channel>`;
  const guide = await parseXmltv(
    `${named('<display-name>WXYZ</display-name><display-name>News</display-name>')}
    ${named('<display-name>WXYZ</display-name><display-name>2.1</display-name>')}
    ${named('<display-name>WXYZ</display-name><lcn>102.1</lcn>')}
    <programme channel="A" ${TIMES}><title>A</title></programme>`,
  );
  // The first channel has no number and is dropped. The second takes 2.1 from a display-name, the
  // third 102.1 from its lcn, and both get the one programme because they share the id A.
  expect(guide.map(({ GuideNumber, Guide }) => [GuideNumber, Guide.length])).toEqual([
    ['2.1', 1],
    ['102.1', 1],
  ]);
});

test('refuses a guide in which more than ten channels share one id, because each gets all programmes', async () => {
  // Ten are still accepted. The result is empty only because these channels have no programmes.
  expect(await parseXmltv(CHANNEL.repeat(10))).toEqual([]);
  await expect(parseXmltv(CHANNEL.repeat(11))).rejects.toThrow('too many channels share one id');
});

test('rejects times without a numeric offset, and decodes only the five named XML entities', () => {
  const times = [
    '20261022210000 -0400',
    ' 20261022210000+0000 ',
    '20261022210000',
    '20261022210000 Z',
    '20261022210000 +00:00',
  ];
  // 21:00 at -0400 is 01:00 UTC on the next day, 14,400 seconds after 21:00 at +0000.
  expect(times.map(parseXmltvTime)).toEqual([1_792_717_200, 1_792_702_800, null, null, null]);
  // The text is decoded once, so an ampersand that comes out of an entity does not form a new one
  // with the letters behind it. 0x110000 is one past the last Unicode code point and stays as it
  // is.
  expect(decodeEntities('&#38;&#x26;&AMP;lt; &nbsp; &#x110000;')).toBe('&&&lt; &nbsp; &#x110000;');
});
