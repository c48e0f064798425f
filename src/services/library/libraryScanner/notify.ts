import { shell } from '../../../shell/index.js';

/** Shows a scan's result, whatever the notification settings are, because the user has requested the scan. */
export function notify(body: string): void {
  try {
    const { notifications } = shell();
    if (notifications.isSupported()) notifications.show({ title: 'KORVA', body });
  } catch (error) {
    console.warn('[libraryScanner] notification failed', error);
  }
}
