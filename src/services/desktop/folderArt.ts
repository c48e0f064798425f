/** Decides how the details window draws a folder of recordings, and keeps its caption readable over the posters. */

/** `single` is one poster, `stack` one poster drawn as a pile, and `mosaic` four posters in a square. */
export type FolderArtPlan =
  { kind: 'single' | 'stack'; poster: string | null } | { kind: 'mosaic'; posters: string[] };

/** `at` is the height, from 0 at the top of the tile to 1 at the bottom. `alpha` is the opacity of the black there. */
export interface GradientStop {
  at: number;
  alpha: number;
}

interface Colour {
  r: number;
  g: number;
  b: number;
}

const CLEAR: GradientStop = { at: 0.45, alpha: 0 };
const DARKEST: GradientStop = { at: 1, alpha: 0.92 };
export const FOLDER_GRADIENT_STOPS: readonly GradientStop[] = [CLEAR, DARKEST];
/** The top of the caption, where the gradient is weakest. */
const CAPTION_TOP = 0.78;
export const CAPTION_MIN_ALPHA = gradientAlphaAt(CAPTION_TOP);
export const TEXT_OVER_ART_MIN_CONTRAST = 3;

/** The colour of a sports folder whose team has none, by league. */
export const LEAGUE_STRIPE_COLOURS: Readonly<Record<string, string>> = {
  nfl: '#2E63C9',
  nba: '#E0392B',
  mlb: '#2A5BB5',
  nhl: '#6B7A99',
  ncaaf: '#C9402E',
  ncaab: '#D67A1C',
  mls: '#3C9D4B',
};

export function distinctPosters(posters: readonly (string | null)[]): string[] {
  return [...new Set(posters.flatMap((poster) => poster || []))];
}

/** `posters` are newest first. Episodes that share one poster are a stack, not a mosaic of four equal pictures. */
export function planFolderArt(posters: readonly (string | null)[], itemCount: number): FolderArtPlan {
  const distinct = distinctPosters(posters);
  if (itemCount >= 4 && distinct.length >= 4) return { kind: 'mosaic', posters: distinct.slice(0, 4) };
  return { kind: itemCount <= 1 ? 'single' : 'stack', poster: distinct[0] ?? null };
}

export function gradientAlphaAt(y: number): number {
  const share = (y - CLEAR.at) / (DARKEST.at - CLEAR.at);
  return DARKEST.alpha * Math.min(1, Math.max(0, share));
}

/** Returns the relative luminance of an sRGB colour as WCAG 2 defines it. The channels go from 0 to 255. */
export function relativeLuminance(r: number, g: number, b: number): number {
  const linear = (channel: number) => {
    const share = channel / 255;
    return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(r) + 0.7152 * linear(g) + 0.0722 * linear(b);
}

export function contrastRatio(l1: number, l2: number): number {
  return (Math.max(l1, l2) + 0.05) / (Math.min(l1, l2) + 0.05);
}

/** Returns the contrast of a caption over a white poster, which is the worst case. */
export function captionContrastOverWorstPoster({ r, g, b }: Colour, alpha = CAPTION_MIN_ALPHA): number {
  const grey = 255 * (1 - alpha);
  return contrastRatio(relativeLuminance(r, g, b), relativeLuminance(grey, grey, grey));
}

/** Returns a text that says nothing about the results of the games. */
export function spoilerSafeGameCount(games: number): string {
  const count = Math.max(0, Math.trunc(games));
  return `${count} game${count === 1 ? '' : 's'}`;
}

export function folderStripeColour(league: string | null, teamColour: string | null): string | null {
  if (teamColour !== null && /^#[0-9a-f]{6}$/i.test(teamColour)) return teamColour;
  return (league !== null && LEAGUE_STRIPE_COLOURS[league.toLowerCase()]) || null;
}
