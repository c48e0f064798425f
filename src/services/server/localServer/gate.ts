/** Decides who may use the local server, before any route runs. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { config } from '../../../config.js';
import { crossSiteWithoutOrigin, localServerOrigins, originVerdict } from '../../viewers/browserOrigins.js';
import { authorizeCaller, isAcceptableHost } from '../../viewers/callerGate.js';
import { firstHeader, isLabelledForwarder } from '../../viewers/streamPath.js';
import { json } from './answers.js';

const allowedOrigins = localServerOrigins([config.dashboardUrl], config.isDev);

const OUTSIDE_HOME_BODY = {
  error: 'outside_home',
  message: 'This recorder answers here only on its home network. Away from home, open KORVA and sign in.',
};

/**
 * Refuses requests for unknown host names or from unknown websites. Returns null when it has sent the
 * refusal.
 */
export function admitBrowser(req: IncomingMessage, res: ServerResponse): { loopbackTrusted: boolean } | null {
  if (!isAcceptableHost(firstHeader(req, 'host'))) return refuse(res, 421, 'Misdirected request');
  // The agent's own forwarders copy the viewer's headers, including Origin, and have checked the viewer.
  if (isLabelledForwarder(req)) return { loopbackTrusted: true };
  res.setHeader('Vary', 'Origin');
  const origin = firstHeader(req, 'origin');
  const verdict = originVerdict(origin, allowedOrigins);
  if (verdict === 'foreign') return refuse(res, 403, 'Forbidden origin');
  if (verdict === 'none') return { loopbackTrusted: !crossSiteWithoutOrigin(req) };
  res.setHeader('Access-Control-Allow-Origin', origin ?? '');
  return { loopbackTrusted: true };
}

/**
 * Checks the caller's credential. Returns the request's address without the token, for the routes; null when
 * it has sent a refusal.
 */
export function authorize(
  req: IncomingMessage,
  res: ServerResponse,
  target: string,
  loopbackTrusted = true,
): string | null {
  if (!URL.canParse(target, 'http://localhost')) {
    json(res, 400, { error: 'Bad request target' });
    return null;
  }
  const url = new URL(target, 'http://localhost');
  const queryToken = url.searchParams.get('token');
  url.searchParams.delete('token');
  const verdict = authorizeCaller(req, queryToken, loopbackTrusted);
  if (verdict === 'outside') json(res, 403, OUTSIDE_HOME_BODY);
  else if (verdict === 'unauthorized') json(res, 401, { error: 'Unauthorized' });
  else return url.searchParams.size > 0 ? `${url.pathname}?${url.searchParams}` : url.pathname;
  return null;
}

/** Refuses without CORS headers, so that the website cannot read the response. */
function refuse(res: ServerResponse, status: number, error: string): null {
  res.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify({ error }));
  return null;
}
