/** A simulated https server, at `localhost` and 127.0.0.1. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Router } from './backend/router.js';
import { startRouter } from './backend/router.js';

export interface SecureHost extends Router {
  /** The certificate file for `NODE_EXTRA_CA_CERTS` of the server's clients. */
  readonly authorityFile: string;
}

export async function startSecureHost(): Promise<SecureHost> {
  const folder = mkdtempSync(join(tmpdir(), 'secure-host-'));
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const subject = ['-subj', '/CN=Simulated host', '-addext', 'subjectAltName=IP:127.0.0.1,DNS:localhost'];
  const newKey = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', key];
  execFileSync('openssl', ['req', '-x509', ...newKey, '-out', cert, ...subject], { stdio: 'pipe' });
  const router = await startRouter(0, { key: readFileSync(key), cert: readFileSync(cert) });
  const close = async () => {
    await router.close();
    rmSync(folder, { recursive: true, force: true });
  };
  return { ...router, authorityFile: cert, close };
}
