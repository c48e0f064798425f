/** Reads the cookies of a running browser, and adds cookies to it. */
import { Cookie } from 'tough-cookie';
import type { JsonRecord } from '../../util/records.js';
import { asRecord } from '../../util/records.js';
import type { Browser } from './browser.js';

/** Marks partitioned cookies: these exist separately for every site that embeds the cookie's host. */
const PARTITIONED = 'Partitioned';

export async function readCookies(browser: Browser): Promise<Cookie[]> {
  const { cookies } = await browser.send('Storage.getCookies');
  return (Array.isArray(cookies) ? cookies : []).map((cookie) => fromBrowser(asRecord(cookie)));
}

/** Adds cookies to the browser, except partitioned ones: only the browser knows to which site each of them belongs. */
export async function writeCookies(browser: Browser, cookies: Cookie[]): Promise<void> {
  const shared = cookies.filter(({ extensions }) => !extensions?.includes(PARTITIONED));
  if (shared.length > 0) await browser.send('Storage.setCookies', { cookies: shared.map(forBrowser) });
}

function fromBrowser(cookie: JsonRecord): Cookie {
  const { name, value, path, expires, session, secure, httpOnly, sameSite, partitionKey } = cookie;
  const domain = String(cookie.domain);
  return new Cookie({
    key: String(name),
    value: Buffer.from(String(value)).toString('latin1'), // as in the headers of Node.js: a character for each UTF-8 byte
    domain: domain.replace(/^\./, ''), // a leading dot means that the cookie is valid for subdomains, too
    hostOnly: !domain.startsWith('.'),
    path: String(path),
    expires: session === true ? 'Infinity' : new Date(Number(expires) * 1000),
    secure: secure === true,
    httpOnly: httpOnly === true,
    sameSite: typeof sameSite === 'string' ? sameSite.toLowerCase() : undefined,
    extensions: partitionKey === undefined ? null : [PARTITIONED],
  });
}

function forBrowser(cookie: Cookie): JsonRecord {
  const { key, value, domain, hostOnly, path, secure, httpOnly, sameSite } = cookie;
  const expiry = cookie.expiryTime();
  const policy = { strict: 'Strict', lax: 'Lax', none: 'None' }[sameSite ?? ''];
  return {
    name: key,
    value: Buffer.from(value, 'latin1').toString(),
    path,
    secure,
    httpOnly,
    // A cookie without a domain is valid for the host of its URL only, without subdomains.
    ...(hostOnly ? { url: `http${secure ? 's' : ''}://${domain}${path}` } : { domain: `.${domain}` }),
    ...(expiry !== undefined && Number.isFinite(expiry) && { expires: expiry / 1000 }),
    ...(policy && { sameSite: policy }),
  };
}
