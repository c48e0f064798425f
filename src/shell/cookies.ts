/** Shares the cookies of the provider browser with requests that are sent without it. */
import type { Cookie } from 'tough-cookie';
import { CookieJar } from 'tough-cookie';
import type { SessionCookies } from './types.js';

export class SharedCookies implements SessionCookies {
  private jar = new CookieJar();
  private forgotten = false;
  /** The cookies of responses that arrived while the browser's cookies were being read. They may be missing there. */
  private meanwhile: { url: string; lines: string[] }[] | null = null;
  private readonly onKept: (cookies: Cookie[]) => void;
  /** The cookies from which this copy was made, or null. They also get every new cookie of the copy. */
  private original: SharedCookies | null = null;

  constructor(onKept: (cookies: Cookie[]) => void = () => {}) {
    this.onKept = onKept;
  }

  headerFor(url: string): string {
    return this.jar.getCookieStringSync(url);
  }

  keep(url: string, lines: string[]): void {
    this.original?.keep(url, lines);
    if (this.forgotten) return;
    this.meanwhile?.push({ url, lines });
    const kept = lines.map((line) => this.jar.setCookieSync(line, url, { ignoreError: true }));
    this.onKept(kept.filter((cookie) => cookie !== undefined));
  }

  copy(): SharedCookies {
    const copy = new SharedCookies();
    copy.jar = this.jar.cloneSync() ?? copy.jar;
    copy.original = this;
    return copy;
  }

  all(): Promise<Cookie[]> {
    return this.jar.store.getAllCookies();
  }

  /** Replaces all cookies by those of the browser, which `ask` returns. */
  async takeOver(ask: () => Promise<Cookie[]>): Promise<void> {
    const meanwhile: { url: string; lines: string[] }[] = [];
    this.meanwhile = meanwhile;
    try {
      const jar = new CookieJar();
      for (const cookie of await ask()) await jar.store.putCookie(cookie);
      if (this.forgotten) return;
      this.jar = jar;
    } finally {
      this.meanwhile = null;
    }
    for (const { url, lines } of meanwhile) this.keep(url, lines);
  }

  /** Deletes all cookies, and ignores new ones. */
  forget(): void {
    this.forgotten = true;
    this.jar = new CookieJar();
  }
}
