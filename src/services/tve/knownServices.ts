/** The outside services that the pages of TV networks call, recognised by their addresses. */

/** Each serves nothing but bot checks. */
export const CHALLENGE_DOMAINS = ['challenges.cloudflare.com', 'hcaptcha.com', 'captcha-delivery.com'];

/** Pieces of an address that only a bot check has. */
export const CHALLENGE_PATHS = [
  /\/cdn-cgi\/challenge-platform\//,
  /\/_Incapsula_Resource/,
  /captcha-delivery\.com/,
  /\/px\/captcha/,
  /(?:perimeterx|px-cdn|px-cloud)\.net\/.*captcha/,
];

/** They ask a TV provider whether a viewer is its customer. */
export const AUTH_DOMAINS = ['auth.adobe.com', 'auth.tntdrama.com', 'auth.tbs.com'];

/** True for the domain itself and everything below it. */
export function isHostOf(host: string, domains: readonly string[]): boolean {
  return domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
}
