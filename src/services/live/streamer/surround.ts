/** Texts and the request flag for surround sound. The tray menu and the glance window show the same texts. */

export const SURROUND_LABEL = 'Surround sound (5.1)';
export const SURROUND_ON_DETAIL =
  'On: TV and phone apps get 5.1 when the channel carries it. Browsers and recordings stay stereo.';
export const SURROUND_OFF_DETAIL = 'Off: everything is stereo.';

export function isSurroundQuery(params: URLSearchParams): boolean {
  return params.get('audio') === 'surround';
}
