/** The dashboard's sign-in page, and the routes for sessions. A refresh token can be used only once. */
import { createHash, randomBytes } from 'node:crypto';
import type { ShellKeychain } from '../../src/shell/types.js';
import type { JsonRecord } from '../../src/util/records.js';
import type { Answer, Router } from './router.js';

export interface SessionState {
  /** The account that signs in at the dashboard. */
  account: string;
  /** If true, the sign-in page redirects immediately, as for a user who is already signed in at the dashboard. */
  signsInByItself: boolean;
  accessTokenLifeMs: number;
  issuesCredentials: boolean;
  /** The valid recorder credentials, with their accounts. */
  credentials: Map<string, string>;
  /** Signs an agent in without a window, by storing a new session in its keychain. */
  signIn(keychain: ShellKeychain): Promise<void>;
  /** Makes all access tokens expire. Refresh tokens stay valid. */
  expireAccessTokens(): void;
  /** Ends all sessions, as when the user signs out on all devices. Recorder credentials stay valid. */
  revokeSessions(): void;
}

interface Session {
  account: string;
  /** The latest refresh token, which is the only valid one. */
  refreshToken: string;
}

interface Tokens {
  access_token: string;
  refresh_token: string;
  agent_token?: string;
}

interface Code {
  account: string;
  challenge: string;
  redirectUri: string;
}

const REFUSED: Answer = { status: 401, body: { error: 'refused' } };

export function addSessionRoutes(router: Router): SessionState {
  const codes = new Map<string, Code>();
  const accessTokens = new Map<string, { session: Session; expiresAt: number }>();
  /** All refresh tokens, including used ones, to detect a second use. */
  const refreshTokens = new Map<string, Session>();
  const sessions = new Set<Session>();

  const state: SessionState = {
    account: 'ann',
    signsInByItself: false,
    accessTokenLifeMs: 15 * 60_000,
    issuesCredentials: true,
    credentials: new Map(),
    async signIn(keychain) {
      const { access_token, refresh_token, agent_token } = openSession(state.account);
      const entries = { jwt: access_token, refresh_token, agent_credential: agent_token };
      for (const [account, secret] of Object.entries(entries))
        if (secret !== undefined) await keychain.set('Trevik Agent', account, secret);
    },
    expireAccessTokens: () => accessTokens.clear(),
    revokeSessions: () => sessions.clear(),
  };

  router.accountOf = (token) => {
    const known = accessTokens.get(token);
    return known && known.expiresAt > Date.now() && sessions.has(known.session)
      ? known.session.account
      : null;
  };

  function issueTokens(session: Session): Tokens {
    const expiresAt = Date.now() + state.accessTokenLifeMs;
    const claims = { sub: session.account, exp: Math.floor(expiresAt / 1000), jti: secret() };
    const accessToken = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}.${secret()}`;
    accessTokens.set(accessToken, { session, expiresAt });
    session.refreshToken = secret();
    refreshTokens.set(session.refreshToken, session);
    sessions.add(session);
    return { access_token: accessToken, refresh_token: session.refreshToken };
  }

  function openSession(account: string): Tokens {
    const tokens = issueTokens({ account, refreshToken: '' });
    if (!state.issuesCredentials) return tokens;
    const credential = secret();
    state.credentials.set(credential, account);
    return { ...tokens, agent_token: credential };
  }

  function redirectWithCode({ redirect_uri, code_challenge, state: attempt }: JsonRecord): Answer {
    const redirectUri = String(redirect_uri);
    if (!/^http:\/\/127\.0\.0\.1:\d+\/callback$/.test(redirectUri))
      return { status: 400, body: 'This address is not one of ours.' };
    const code = secret();
    codes.set(code, { account: state.account, challenge: String(code_challenge), redirectUri });
    const location = `${redirectUri}?${new URLSearchParams({ code, state: String(attempt) })}`;
    return { status: 302, headers: { location } };
  }

  router.route(
    'GET /signin',
    ({ query }) => {
      const asked = Object.fromEntries(query);
      return state.signsInByItself ? redirectWithCode(asked) : { body: signInPage(asked) };
    },
    { open: true },
  );
  router.route('POST /signin', ({ body }) => redirectWithCode(body), { open: true });

  router.route(
    'POST /api/auth/agent-code/exchange',
    ({ body }) => {
      const code = codes.get(String(body.code));
      codes.delete(String(body.code));
      const challenge = createHash('sha256').update(String(body.code_verifier)).digest('base64url');
      if (code?.challenge !== challenge || code.redirectUri !== body.redirect_uri)
        return { status: 400, body: { error: 'invalid code' } };
      return { body: openSession(code.account) };
    },
    { open: true },
  );

  router.route('GET /auth/me', ({ account }) => ({ body: { id: account } }));

  router.route(
    'POST /auth/refresh',
    ({ body }) => {
      const token = String(body.refresh_token);
      const session = refreshTokens.get(token);
      if (!session || !sessions.has(session)) return REFUSED;
      if (session.refreshToken === token) return { body: issueTokens(session) };
      sessions.delete(session); // a second use means that the token may be stolen
      return REFUSED;
    },
    { open: true },
  );

  router.route(
    'POST /api/auth/agent-session',
    ({ body }) => {
      const account = state.credentials.get(String(body.agent_token));
      return account === undefined ? REFUSED : { body: issueTokens({ account, refreshToken: '' }) };
    },
    { open: true },
  );

  router.route(
    'POST /api/auth/agent-session/revoke',
    ({ body }) => ({ status: state.credentials.delete(String(body.agent_token)) ? 200 : 404 }),
    { open: true },
  );

  return state;
}

function secret(): string {
  return randomBytes(24).toString('base64url');
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}

function signInPage(asked: Record<string, string>): string {
  const attribute = (text: string) => text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`);
  const fields = Object.entries(asked).map(
    ([name, value]) => `<input type="hidden" name="${attribute(name)}" value="${attribute(value)}">`,
  );
  return `<!doctype html><meta charset="utf-8"><title>Sign in</title>
<h1>Sign in</h1><form method="post" action="/signin">${fields.join('')}<button autofocus>Sign in</button></form>`;
}
