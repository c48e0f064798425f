import { shell } from '../../../shell/index.js';

/** Tells the user how a scan went, past the categories and the inbox: it answers something that the user has just asked for. */
export function notify(body: string): void {
  try {
    const { notifications } = shell();
    if (notifications.isSupported()) notifications.show({ title: 'KORVA', body });
  } catch (error) {
    console.warn('[libraryScanner] notification failed', error);
  }
}
