/*
 * Pins down how the app decides what a page response means, how it reads and rewrites HLS
 * playlists, and how long it waits for a hidden page to yield a stream. The playlist tests feed
 * text to the parser and check what the picking, rewriting and master-building functions make of
 * the result. The harvest tests install a fake shell first, then push responses through the hidden
 * page's watcher while fake timers stand in for real waiting.
 */
import { expect, test, vi } from 'vitest';
import { classifyPageResponse, isChallengeRequest } from '../../src/services/tve/botSignals.js';
import { harvest } from '../../src/services/tve/harvester.js';
import {
  buildLocalMaster,
  classifyEncryption,
  isMasterPlaylist,
  isPlaylist,
  parseMasterPlaylist,
  pickAudio,
  pickVariant,
  rewriteMediaPlaylist,
} from '../../src/services/tve/hlsPlaylist.js';
import { createFakeShell } from '../../src/shell/fake.js';
import { setShell } from '../../src/shell/index.js';

/**
 * Relative addresses resolve against the folder /live/, and the query t=1 is not carried over to
 * them.
 */
const BASE = 'https://edge.example/live/master.m3u8?t=1';

// The rows come in near-miss pairs. Header names match in any case and a cookie header may be a
// string or a list, but a marker cookie counts only under its exact name and not on a 200. A
// server that merely sits behind Cloudflare stays ok, and an address that cannot be parsed is
// still judged by its status.
test.each<[string, number, Record<string, string | string[]>, string]>([
  ['https://tv.example/', 403, { 'Set-Cookie': ['a=1', 'datadome=x; Path=/'] }, 'bot_defense'],
  ['https://tv.example/', 200, { 'set-cookie': 'datadome=x' }, 'ok'],
  ['https://tv.example/', 403, { 'set-cookie': 'datadome_id=x' }, 'ok'],
  ['https://tv.example/', 503, { 'set-cookie': 'cf_chl_rc_ni=1' }, 'bot_defense'],
  ['https://tv.example/', 429, { 'x-datadome': 'protected' }, 'bot_defense'],
  ['https://tv.example/', 429, {}, 'rate_limited'],
  ['https://tv.example/', 200, { 'CF-Mitigated': 'Challenge' }, 'bot_defense'],
  ['https://tv.example/', 503, { server: 'cloudflare', 'cf-ray': '1' }, 'ok'],
  ['https://newassets.hcaptcha.com/', 200, {}, 'bot_defense'],
  ['https://nothcaptcha.com/', 200, {}, 'ok'],
  ['no address', 429, {}, 'rate_limited'],
])('classifies the response of %s with status %i and %o as %s', (url, status, headers, expected) => {
  expect(classifyPageResponse({ url, status, headers })).toBe(expected);
});

// Two entries are not valid URLs: one still matches by its path text, the other must give false
// instead of throwing.
test('recognises the requests of a bot check, but not scripts that only protect a page', () => {
  expect(
    [
      'https://tv.example/cdn-cgi/challenge-platform/h/b',
      'https://tv.example/cdn-cgi/challenge-platform/scripts/jsd/main.js',
      'https://tv.example/cdn-cgi/challenge-platform/h/g/jsd/r/0.5:1798:abc/9b1',
      'broken /_Incapsula_Resource',
      'https://client.perimeterx.net/PX1/captcha.js',
      'https://client.perimeterx.net/PX1/main.min.js',
      'https://www.google.com/recaptcha/api.js',
      'broken',
    ].map(isChallengeRequest),
  ).toEqual([true, false, false, true, true, false, false, false]);
});

const variant = (attributes: string, uri = 'v.m3u8') => `#EXT-X-STREAM-INF:${attributes}\n${uri}\n`;
const pick = (...variants: string[]) =>
  pickVariant(parseMasterPlaylist(`#EXTM3U\n${variants.join('')}`, BASE).variants);

// Resolution outranks bandwidth, so hd wins although small has the higher peak rate.
test('picks the variant with the highest resolution up to 1080 lines', () => {
  const uhd = variant('BANDWIDTH=15000000,RESOLUTION=3840x2160', 'uhd');
  const hd = variant('BANDWIDTH=9000000,AVERAGE-BANDWIDTH=6000000,RESOLUTION=1920x1080', 'hd');
  const small = variant('BANDWIDTH=7000000,AVERAGE-BANDWIDTH=3000000,RESOLUTION=1280x720', 'small');
  // The capital X keeps this size from being read. Such a variant loses to one of known size
  // despite its 20000000 bandwidth, yet is still usable when the only other choice exceeds 1080
  // lines.
  const unsized = variant('BANDWIDTH=20000000,RESOLUTION=1280X720', 'unsized');
  expect(pick(uhd, small, hd, unsized)?.uri).toBe('https://edge.example/live/hd');
  expect(pick(uhd, unsized)?.uri).toBe('https://edge.example/live/unsized');
  expect(pick(uhd)).toBeNull();
  // The average rate of 6000000 is reported in place of the 9000000 peak, and the entry followed
  // by no address line does not disturb the choice.
  expect(pick(hd, '#EXT-X-STREAM-INF:BANDWIDTH=1\n#no address\n')?.bandwidth).toBe(6_000_000);
});

test('picks the default audio rendition, else the English one, else the first', () => {
  const rendition = (name: string, rest: string) =>
    `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",NAME="${name}",${rest}\n`;
  const choose = (...renditions: string[]) => {
    const master = parseMasterPlaylist(
      `#EXTM3U\n${renditions.join('')}${variant('BANDWIDTH=1,AUDIO="a"')}`,
      BASE,
    );
    // The optional chaining turns a null pick into undefined, so undefined below means that no
    // separate audio is to be fetched.
    return master.variants[0] && pickAudio(master, master.variants[0])?.name;
  };
  const [spanish, english] = [
    rendition('es', 'LANGUAGE="es",URI="e"'),
    rendition('en', 'LANGUAGE="en-US",URI="n"'),
  ];
  expect(choose(spanish, english, rendition('fr', 'DEFAULT=yes,URI="f"'))).toBe('fr');
  expect(choose(spanish, english)).toBe('en');
  expect(choose(spanish)).toBe('es');
  expect(choose(rendition('muxed', 'DEFAULT=YES'))).toBeUndefined();
  // A default rendition without a URI has its sound inside the variant itself, so it wins over the
  // Spanish one and leaves nothing separate to pick.
  expect(choose(spanish, rendition('muxed', 'DEFAULT=YES'))).toBeUndefined();
});

// An identity key format equals none given, while another format makes even AES-128 count as drm.
// In the last row one drm tag outweighs a plain AES-128 key beside it.
test.each([
  ['#EXT-X-KEY:METHOD=NONE', 'none'],
  ['#EXT-X-KEY:METHOD=AES-128,URI="k"', 'aes128'],
  ['#EXT-X-KEY:METHOD=AES-128,URI="k",KEYFORMAT="identity"', 'aes128'],
  ['#EXT-X-KEY:METHOD=AES-128,URI="k",KEYFORMAT="com.apple.streamingkeydelivery"', 'drm'],
  ['#EXT-X-KEY:METHOD=SAMPLE-AES,URI="k"', 'drm'],
  ['#EXT-X-KEY:METHOD=AES-128,URI="k"\n#EXT-X-SESSION-KEY:METHOD=SAMPLE-AES-CTR,URI="k"', 'drm'],
])('classifies %s as %s', (tags, expected) => {
  expect(classifyEncryption(`#EXTM3U\r\n${tags}\r\n`)).toBe(expected);
});

test('rewrites every address of a media playlist and drops the low-latency tags', () => {
  // Mixes a byte order mark, both line endings, indented lines and a blank line, all of which the
  // rewritten text must be free of.
  const text = `\uFEFF#EXTM3U\r\n#EXT-X-KEY:METHOD=AES-128,URI="../key",IV=0x1\r\n#EXT-X-MAP:URI="/init.mp4"
    #EXT-X-PART:URI="part.m4s"\n\n#EXTINF:2,\n seg.m4s?x=1 \n#EXT-X-KEY:METHOD=NONE\nhttps://other.example/s\n#EXT-X-PRELOAD-HINT:URI="p"`;
  expect(isPlaylist(text)).toBe(true);
  expect(isMasterPlaylist(text)).toBe(false);
  // The angle brackets show which addresses went through the callback, already made absolute:
  // ../key climbs out of /live/ to /key.
  expect(rewriteMediaPlaylist(text, BASE, (url) => `<${url}>`)).toBe(
    `#EXTM3U
#EXT-X-KEY:METHOD=AES-128,URI="<https://edge.example/key>",IV=0x1
#EXT-X-MAP:URI="<https://edge.example/init.mp4>"
#EXTINF:2,
<https://edge.example/live/seg.m4s?x=1>
#EXT-X-KEY:METHOD=NONE
<https://other.example/s>
`,
  );
  // An address that cannot be resolved throws, so it never slips through unrewritten.
  expect(() => rewriteMediaPlaylist('#EXTM3U\nhttp://', BASE, (url) => url)).toThrow();
});

test('builds a local master playlist of one variant with its separate audio', () => {
  // The second variant has no BANDWIDTH, and its group b has no rendition. The local master then
  // falls back to BANDWIDTH=1 and names no audio group.
  const master = parseMasterPlaylist(
    `#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="a",URI="a.m3u8",LANGUAGE="en"\n${variant('BANDWIDTH=5,RESOLUTION=640x360,CODECS="avc1,mp4a",AUDIO="a"')}${variant('AUDIO="b"')}`,
    BASE,
  );
  const [withSound, plain] = master.variants;
  const [rendition] = master.renditions;
  if (!withSound || !plain || !rendition) throw new Error('not parsed');
  expect(buildLocalMaster(plain, '/v')).toBe(
    '#EXTM3U\n#EXT-X-VERSION:3\n#EXT-X-STREAM-INF:BANDWIDTH=1\n/v\n',
  );
  // The group is renamed from a to aud in both tags, which must agree for a player to link them.
  // The comma inside CODECS must not split the value.
  expect(buildLocalMaster(withSound, '/v', { rendition, path: '/a' })).toBe(`#EXTM3U
#EXT-X-VERSION:3
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="aud",NAME="Audio",DEFAULT=YES,AUTOSELECT=YES,LANGUAGE="en",URI="/a"
#EXT-X-STREAM-INF:BANDWIDTH=5,RESOLUTION=640x360,CODECS="avc1,mp4a",AUDIO="aud"
/v
`);
});

test('gives a page its 45 s from when it opens, and blames a browser that does not start, not the network', async () => {
  vi.useFakeTimers();
  const fake = createFakeShell();
  setShell(fake);
  const { openHidden } = fake.providerBrowser;
  // Opening takes 40 s, so at 50 s the page has been open for only 10 s. Were the limit counted
  // from the call to harvest, it would have run out at 45 s, before the 403 arrives.
  fake.providerBrowser.openHidden = async (url, watcher) => {
    await new Promise((resolve) => setTimeout(resolve, 40_000));
    return openHidden(url, watcher);
  };
  const result = harvest({ id: 'lake', liveUrl: 'https://lake.example/' });
  await vi.advanceTimersByTimeAsync(50_000);
  const url = 'https://login.provider.com/authorize';
  fake.hiddenPages[0]?.watcher.onResponse?.({ url, status: 403, headers: {}, isMainFrame: false });
  expect(await result).toMatchObject({ reason: 'not_entitled' });
  // This promise never settles, so only the time limit on opening can end the harvest.
  fake.providerBrowser.openHidden = () => new Promise(() => {});
  const stuck = harvest({ id: 'lake', liveUrl: 'https://lake.example/' });
  await vi.advanceTimersByTimeAsync(45_000);
  expect(await stuck).toMatchObject({ reason: 'load_failed' });
  vi.useRealTimers();
});

test('waits longer for the stream while the page plays adverts, but not without end', async () => {
  vi.useFakeTimers();
  const fake = createFakeShell();
  setShell(fake);
  const endsAfterSec = async (advertsAtSec: number[]) => {
    let isOver = false;
    // Not awaited, because the loop below has to move the clock before the harvest can finish.
    void harvest({ id: 'lake', liveUrl: 'https://lake.example/' }).then(() => {
      isOver = true;
    });
    for (let second = 1; ; second += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      if (isOver) return second;
      const advert = {
        url: 'https://adverts.example/1',
        status: 200,
        headers: { 'Content-Type': 'video/mp4' },
      };
      // The runs share one fake shell, so the newest page belongs to the current run.
      if (advertsAtSec.includes(second))
        fake.hiddenPages.at(-1)?.watcher.onResponse?.({ ...advert, isMainFrame: false });
    }
  };
  expect(await endsAfterSec([])).toBe(45);
  // The advert at 65 s falls after the plain 45 s limit, so it counts only because the earlier
  // ones have already prolonged the wait.
  expect(await endsAfterSec([5, 35, 65])).toBe(135);
  // Adverts continue up to second 299, so the end at 180 comes from a fixed ceiling and not from
  // the adverts stopping.
  expect(await endsAfterSec(Array.from({ length: 300 }, (_, second) => second))).toBe(180);
  vi.useRealTimers();
});
