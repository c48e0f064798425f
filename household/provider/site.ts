/** Simulates a TV provider with a sign-in page, and the sites where its networks stream to signed-in customers. */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { Socket } from 'node:net';
import { fileURLToPath } from 'node:url';
import { prepareAuthority, siteCertificate } from './authority.js';
import { currentSegments, isRendition, prepareBroadcasts, SEGMENT_SEC, segment } from './broadcasts.js';
import type { NetworkSwitches } from './pages.js';
import { botCheckPage, livePage, SERVICE_WORKER, signedInFrame, signInPage } from './pages.js';

export interface SiteRequest {
  host: string;
  path: string;
  method: string;
  cookie: string;
  atMs: number;
  /** The status of the response, or 0 before there is one. */
  status: number;
}

export interface Provider {
  /** The address of the provider's sign-in. */
  readonly login: string;
  /** The address of the servers that send the streams. */
  readonly edge: string;
  /** All requests, oldest first. */
  readonly requests: SiteRequest[];
  /** If true, every viewer counts as signed in. */
  signsInByItself: boolean;
  /** Changes how a network behaves. By default, it plays. */
  set(id: string, switches: Partial<NetworkSwitches>): void;
  /** Ends the network's streams. Its page gets a new one when it is loaded again. */
  endStreams(id: string): void;
  /** Returns the address of a network's live page. */
  pageOf(id: string): string;
  /** Returns how often the network's page was loaded. */
  pageLoads(id: string): number;
  /** Signs a viewer in. Returns the `Set-Cookie` header that identifies the viewer to the provider. */
  signIn(): string;
  close(): Promise<void>;
}

const PORT = 443;
const HLS_LIBRARY = fileURLToPath(new URL('../../node_modules/hls.js/dist/hls.min.js', import.meta.url));
const PLAIN: NetworkSwitches = {
  asks: 'on a page of the provider',
  offers: 'hls',
  wall: null,
  inContract: true,
  isIntrusive: false,
  hasServiceWorker: false,
  tokenLifeMs: 3_600_000,
};

/** What a viewer has got with a token. */
interface Stream {
  network: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
  /** The numbers of the last segments, or null before the stream has ended. */
  last: number[] | null;
}

type Handler = (request: IncomingMessage, response: ServerResponse, url: URL) => void | Promise<void>;

/**
 * Starts the sites. Programs find their names only in a network that was created by `ownNetwork.sh`. Two providers can
 * run at the same time if they have different numbers.
 */
export async function startProvider(number: 1 | 2 = 1): Promise<Provider> {
  prepareAuthority();
  await prepareBroadcasts();
  const networks = new Map<string, NetworkSwitches>();
  const signIns = new Set<string>();
  const streams = new Map<string, Stream>();
  const requests: SiteRequest[] = [];
  const networkOf = (id: string) => networks.get(id) ?? PLAIN;

  const suffix = number === 1 ? '' : number;
  const provider: Provider = {
    login: `https://login.sampleprovider${suffix}.com`,
    edge: `https://edge.lakecdn${suffix}.test`,
    requests,
    signsInByItself: false,
    set: (id, switches) => void networks.set(id, { ...networkOf(id), ...switches }),
    endStreams(id) {
      const open = [...streams.values()].filter(({ network, last }) => network === id && last === null);
      for (const stream of open) stream.last = currentSegments();
    },
    // The networks are on two different sites.
    pageOf: (id) =>
      `https://${id.startsWith('harbour') ? 'www.harbour' : 'live.lakeside'}${suffix}.test/${id}`,
    pageLoads: (id) =>
      requests.filter(({ host, path }) => !host.startsWith('edge') && path === `/${id}`).length,
    signIn() {
      const session = randomUUID();
      signIns.add(session);
      return `sso=${session}; Path=/; Secure; HttpOnly; SameSite=None`;
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const connection of connections) connection.destroy();
      }),
  };

  const isSignedIn = (request: IncomingMessage) =>
    provider.signsInByItself || signIns.has(cookieOf(request, 'sso') ?? '');

  const networkSite: Handler = (_request, response, { pathname }) => {
    if (pathname === '/hls.js') return void response.end(readFileSync(HLS_LIBRARY));
    if (pathname === '/worker.js') {
      response.setHeader('content-type', 'text/javascript');
      return void response.end(SERVICE_WORKER);
    }
    const id = pathname.slice(1);
    const { wall } = networkOf(id);
    if (wall === 'down') return void response.destroy();
    if (wall === 'slow down') return send(response, 429, 'Too many requests');
    if (wall === 'bot check') {
      response.setHeader('set-cookie', 'datadome=1; Path=/; Secure');
      return send(response, 403, botCheckPage());
    }
    send(response, 200, livePage(id, networkOf(id), provider));
  };

  const login: Handler = async (request, response, { pathname, searchParams }) => {
    if (pathname === '/authorize') {
      allowOrigin(request, response);
      const network = searchParams.get('network') ?? '';
      const { inContract, offers } = networkOf(network);
      if (!isSignedIn(request)) return send(response, 401, '');
      if (!inContract) return send(response, 403, '');
      const token = randomUUID();
      streams.set(token, { network, startedAt: Date.now(), last: null });
      if (offers !== 'nothing') return send(response, 200, JSON.stringify({ token }));
    } else if (pathname === '/frame') {
      return send(response, 200, isSignedIn(request) ? signedInFrame() : signInPage('/frame'));
    } else if (request.method === 'POST') {
      const form = new URLSearchParams(await textOf(request));
      response.setHeader('set-cookie', provider.signIn());
      response.setHeader('location', form.get('back') ?? '/');
      return send(response, 303, '');
    } else {
      return send(response, 200, signInPage(searchParams.get('back') ?? '/'));
    }
  };

  /** Serves the streams. Requests need a valid token and the cookie that the master playlist has set. */
  const edge: Handler = async (request, response, { pathname, searchParams }) => {
    allowOrigin(request, response);
    const [, id = '', name = '', file = ''] = pathname.split('/');
    const token = searchParams.get('token') ?? '';
    const stream = streams.get(token);
    const needsCookie = name !== 'master.m3u8' && !name.startsWith('advert');
    const { offers, tokenLifeMs } = networkOf(id);
    if (stream === undefined || Date.now() - stream.startedAt >= tokenLifeMs) return send(response, 403, '');
    if (needsCookie && cookieOf(request, 'edge') !== token) return send(response, 403, '');
    if (name === 'master.m3u8') {
      const title = Buffer.from('Tonight’s news').toString('latin1'); // a header has a character for each UTF-8 byte
      const cookies = [`edge=${token}`, `title=${title}`];
      response.setHeader(
        'set-cookie',
        cookies.map((cookie) => `${cookie}; Path=/; Secure; SameSite=None`),
      );
      return send(response, 200, masterPlaylist(token));
    }
    if (name === 'advert.m3u8')
      return send(response, 200, '#EXTM3U\n#EXT-X-TARGETDURATION:5\n#EXTINF:5,\nadvert.ts\n#EXT-X-ENDLIST\n');
    const [rendition = '', extension] = name.split('.');
    if (!isRendition(rendition)) return send(response, 404, '');
    if (extension === 'm3u8')
      return send(response, 200, mediaPlaylist(rendition, token, stream, offers === 'drm'));
    const number = Number.parseInt(file, 10);
    if (!(stream.last ?? currentSegments()).includes(number)) return send(response, 404, '');
    response.end(await segment(rendition, number));
  };

  const server = createServer(siteCertificate(), (request, response) => {
    const { host = '', cookie = '' } = request.headers;
    const url = new URL(request.url ?? '/', `https://${host}`);
    const { pathname: path } = url;
    const noted = { host, path, method: request.method ?? '', cookie, atMs: Date.now(), status: 0 };
    requests.push(noted);
    response.on('finish', () => {
      noted.status = response.statusCode;
    });
    const site = host.startsWith('login') ? login : host.startsWith('edge') ? edge : networkSite;
    Promise.resolve(site(request, response, url)).catch(() => response.destroy());
  });
  const connections = new Set<Socket>();
  server.on('connection', (connection: Socket) => {
    connections.add(connection.once('close', () => connections.delete(connection)));
  });
  await once(server.listen(PORT, `127.0.5.${number}`), 'listening');
  return provider;
}

function masterPlaylist(token: string): string {
  const variant = (size: string, bandwidth: number, name: string) =>
    `#EXT-X-STREAM-INF:BANDWIDTH=${bandwidth},RESOLUTION=${size},CODECS="avc1.640028,mp4a.40.2",AUDIO="sound"\n${name}.m3u8?token=${token}\n`;
  return `#EXTM3U
#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="sound",NAME="English",LANGUAGE="en",DEFAULT=YES,AUTOSELECT=YES,URI="sound.m3u8?token=${token}"
${variant('1280x720', 1_300_000, '720')}${variant('3840x2160', 20_000_000, '2160')}${variant('1920x1080', 8_500_000, '1080')}`;
}

function mediaPlaylist(rendition: string, token: string, { last }: Stream, isEncrypted: boolean): string {
  const numbers = last ?? currentSegments();
  const segments = numbers.map((n) => `#EXTINF:${SEGMENT_SEC},\n${rendition}/${n}.ts?token=${token}\n`);
  return `#EXTM3U
#EXT-X-VERSION:3
#EXT-X-TARGETDURATION:${SEGMENT_SEC}
#EXT-X-MEDIA-SEQUENCE:${numbers[0]}
${isEncrypted ? '#EXT-X-KEY:METHOD=SAMPLE-AES,URI="skd://key"\n' : ''}${segments.join('')}${last ? '#EXT-X-ENDLIST\n' : ''}`;
}

function send(response: ServerResponse, status: number, body: string): void {
  const type = body.startsWith('<')
    ? 'text/html'
    : body.startsWith('#')
      ? 'application/vnd.apple.mpegurl'
      : 'application/json';
  response.writeHead(status, { 'content-type': type }).end(body);
}

function allowOrigin(request: IncomingMessage, response: ServerResponse): void {
  response.setHeader('access-control-allow-origin', request.headers.origin ?? '*');
  response.setHeader('access-control-allow-credentials', 'true');
}

function cookieOf({ headers }: IncomingMessage, name: string): string | undefined {
  return headers.cookie
    ?.split('; ')
    .find((cookie) => cookie.startsWith(`${name}=`))
    ?.slice(name.length + 1);
}

async function textOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}
