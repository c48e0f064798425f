/** The outside services that the pages of TV networks call, recognised by their addresses. */

/** Hosts that serve only bot checks. */
export const CHALLENGE_DOMAINS = ['challenges.cloudflare.com', 'hcaptcha.com', 'captcha-delivery.com'];

/** Parts of addresses that occur only in bot checks. */
export const CHALLENGE_PATHS = [
  /\/cdn-cgi\/challenge-platform\/(?!.*\bjsd\/)/, // "jsd" is a script that the service adds to every ordinary page
  /\/_Incapsula_Resource/,
  /captcha-delivery\.com/,
  /\/px\/captcha/,
  /(?:perimeterx|px-cdn|px-cloud)\.net\/.*captcha/,
];

/** Services that ask a TV provider whether a viewer is its customer. */
export const AUTH_DOMAINS = ['auth.adobe.com', 'auth.tntdrama.com', 'auth.tbs.com'];

/** Returns true if the host is one of the domains or below one of them. */
export function isHostOf(host: string, domains: readonly string[]): boolean {
  return domains.some((domain) => host === domain || host.endsWith(`.${domain}`));
}
