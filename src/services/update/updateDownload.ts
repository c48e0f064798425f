/** Downloads the installer of an offered release. */
import type { ReleaseOffer } from './updater.js';

/** Returns true when the release has an installer whose signature can be checked. Only those for macOS have one. */
export function canDownloadInApp(
  release: ReleaseOffer | null,
  platform: NodeJS.Platform = process.platform,
): release is ReleaseOffer & { downloadUrl: string } {
  return platform === 'darwin' && Boolean(release?.downloadUrl);
}
