/** A certificate authority that works like a public one, and its DNS server. It refuses some requests on purpose. */
import type { SpawnOptions } from 'node:child_process';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { endProgram, printedLine, startProgram } from '../programs.js';

export interface Authority {
  readonly directoryUrl: string;
  /** The certificate file of its servers, for `NODE_EXTRA_CA_CERTS` of its clients. */
  readonly trustFile: string;
  /** The time window for renewing certificates that clients receive. Null if the authority does not send one. */
  renewalWindow: { start: string; end: string } | null;
  /** The ids of the certificates whose renewal window clients have requested. */
  readonly renewalQuestions: string[];
  publishTxt(name: string, value: string): Promise<void>;
  removeTxt(name: string): Promise<void>;
  stop(): Promise<void>;
}

const DNS = '127.0.0.1:8053';
const RECORDS = 'http://127.0.0.1:8055';
const AUTHORITY_PORT = 14_000;
const FRONT_PORT = 14_443;

/** Starts the authority on fixed ports, so only one can run at a time in a network. */
export async function startAuthority(): Promise<Authority> {
  const dir = mkdtempSync(join(tmpdir(), 'authority-'));
  const [key, certificate, settings] = ['key', 'certificate', 'settings'].map((name) => join(dir, name));
  execFileSync(
    'openssl',
    `req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout ${key} -out ${certificate} -days 30 -subj /CN=localhost -addext subjectAltName=DNS:localhost`.split(
      ' ',
    ),
    { stdio: 'ignore' },
  );
  const pebble = { listenAddress: `127.0.0.1:${AUTHORITY_PORT}`, certificate, privateKey: key };
  writeFileSync(String(settings), JSON.stringify({ pebble }));
  const output: SpawnOptions = {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, PEBBLE_VA_NOSLEEP: '1' },
  };
  const names = startProgram(
    ['pebble-challtestsrv', '-dns01', DNS, '-http01', '', '-https01', '', '-tlsalpn01', ''],
    output,
  );
  const issuer = startProgram(['pebble', '-config', String(settings), '-dnsserver', DNS], output);
  await Promise.all([printedLine(names, names.stdout), printedLine(issuer, issuer.stdout, 'Listening')]);

  const change = async (what: string, record: { host: string; value?: string }) => {
    const { ok } = await fetch(`${RECORDS}/${what}`, { method: 'POST', body: JSON.stringify(record) });
    if (!ok) throw new Error(`the name server refused to ${what}`);
  };
  const authority: Authority = {
    directoryUrl: `https://localhost:${FRONT_PORT}/`,
    trustFile: String(certificate),
    renewalWindow: null,
    renewalQuestions: [],
    publishTxt: (name, value) => change('set-txt', { host: `${name}.`, value }),
    removeTxt: (name) => change('clear-txt', { host: `${name}.` }),
    async stop() {
      front.close();
      await Promise.all([names, issuer].map(endProgram));
      rmSync(dir, { recursive: true, force: true });
    },
  };
  // The authority's program does not support renewal windows, so this proxy adds them to its directory.
  const tls = { key: readFileSync(String(key)), cert: readFileSync(String(certificate)) };
  const front = createServer(tls, async (request, response) => {
    if (request.url === '/') {
      const [answer] = await once(
        get(`https://localhost:${AUTHORITY_PORT}/dir`, { ca: tls.cert }),
        'response',
      );
      const directory = JSON.parse(await text(answer));
      return void response.end(
        JSON.stringify({ ...directory, renewalInfo: `${authority.directoryUrl}renewal/` }),
      );
    }
    authority.renewalQuestions.push(request.url?.replace('/renewal/', '') ?? '');
    const { renewalWindow } = authority;
    response.writeHead(renewalWindow ? 200 : 404).end(JSON.stringify({ suggestedWindow: renewalWindow }));
  });
  await once(front.listen(FRONT_PORT, '127.0.0.1'), 'listening');
  return authority;
}
