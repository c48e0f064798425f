import { shell } from '../../../shell/index.js';

/** Shows how a scan went. Categories and the inbox do not apply, because the user has just asked for the scan. */
export function notify(body: string): void {
  try {
    const { notifications } = shell();
    if (notifications.isSupported()) notifications.show({ title: 'KORVA', body });
  } catch (error) {
    console.warn('[libraryScanner] notification failed', error);
  }
}
