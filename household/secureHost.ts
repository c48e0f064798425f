/** Simulates an HTTPS host. Programs can only connect if they trust the certificate authority in `AUTHORITY_FILE`. */
import type { Router } from './backend/router.js';
import { startRouter } from './backend/router.js';
import { prepareAuthority, siteCertificate } from './provider/authority.js';

export async function startSecureHost(): Promise<Router> {
  prepareAuthority();
  const router = await startRouter(0, siteCertificate());
  return { ...router, url: router.url.replace('127.0.0.1', 'localhost') }; // the certificate is valid for names, not for addresses
}
