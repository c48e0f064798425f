/**
 * A port forward or pinhole that the router keeps open for a limited time. It is stored in a file, so that the agent can
 * close it after a crash.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '../../../util/records.js';
import { within } from '../../../util/within.js';
import { directStoreDir, readStoreFile, writeStoreFile } from '../directCert.js';
import { isServing } from './listener.js';

export interface GrantKind<T> {
  /** Its name in log lines. */
  name: string;
  file: string;
  serialise(grant: T): string;
  deserialise(text: string): T | null;
  /** Asks the router to close the port. */
  remove(grant: T): Promise<void>;
  /** Returns the name of the port for log lines. */
  describePort(grant: T): string;
}

/** How long to wait before renewing a grant without a lifetime. */
const RENEW_ANYWAY_MS = 3_600_000;
const LEFTOVER_LIMIT_MS = 3000;
const CLOSE_AGAIN_MS = 5 * 60_000;

export class RouterGrant<T extends { method: string; lifetimeSec: number }> {
  held: T | null = null;
  /** When to renew the grant: after half of its lifetime. */
  renewAt: number | null = null;
  /** The port and time of the last failed request. Null after a success. */
  failed: { port: number; at: number } | null = null;
  private readonly kind: GrantKind<T>;
  /** The grants that the router did not close, with the time when their lease ends. */
  private readonly unclosed = new Map<T, number>();
  private lastCloseAt = 0;

  constructor(kind: GrantKind<T>) {
    this.kind = kind;
  }

  /**
   * Stores the router's answer for a port: the new or renewed grant, or null when it failed. Returns false if viewers can
   * no longer connect to the port, because direct access was disabled in the meantime. The port is then closed again.
   */
  async settle(port: number, grant: T | null): Promise<boolean> {
    if (grant) this.hold(grant);
    if (!isServing(port)) {
      await this.drop();
      return false;
    }
    if (!grant) this.lose(port);
    return true;
  }

  failedSince(port: number, sinceMs: number): boolean {
    return this.failed?.port === port && Date.now() - this.failed.at < sinceMs;
  }

  /** When to call `drop` again because the router did not close a port. Null while a port is held, which stays open. */
  get closeAgainAt(): number | null {
    return this.held === null && this.unclosed.size > 0 ? this.lastCloseAt + CLOSE_AGAIN_MS : null;
  }

  /** Asks the router to close the port, and earlier ones that it did not close. A failed request is repeated next time. */
  async drop(): Promise<void> {
    const { held, unclosed } = this;
    this.forget();
    if (held) unclosed.set(held, Date.now() + held.lifetimeSec * 1000);
    if (unclosed.size === 0) return;
    this.lastCloseAt = Date.now();
    await Promise.all([...unclosed].map(([grant, leaseEndsAt]) => this.close(grant, leaseEndsAt)));
    this.record();
  }

  /** Closes the port that a crashed agent has left open. */
  async removeLeftover(): Promise<void> {
    const { kind } = this;
    const text = readStoreFile(kind.file);
    if (text === null) return;
    try {
      const grant = kind.deserialise(text);
      if (grant === null) throw new Error('its record is damaged');
      await within(LEFTOVER_LIMIT_MS, kind.remove(grant), 'timeout');
      console.log(
        `[direct] removed a ${grant.method} ${kind.name} for ${kind.describePort(grant)} left by the previous run`,
      );
    } catch (error) {
      console.warn(
        `[direct] could not remove the previous run's ${kind.name} (its lease will lapse): ${errorText(error)}`,
      );
    }
    this.record();
  }

  private async close(grant: T, leaseEndsAt: number): Promise<void> {
    const { kind, unclosed } = this;
    try {
      await kind.remove(grant);
      unclosed.delete(grant);
      console.log(`[direct] removed ${grant.method} ${kind.name} for ${kind.describePort(grant)}`);
    } catch (error) {
      if (Date.now() >= leaseEndsAt) unclosed.delete(grant);
      console.warn(`[direct] could not remove ${grant.method} ${kind.name}: ${errorText(error)}`);
    }
  }

  private hold(grant: T): void {
    this.held = grant;
    this.renewAt = Date.now() + (grant.lifetimeSec > 0 ? (grant.lifetimeSec * 1000) / 2 : RENEW_ANYWAY_MS);
    this.failed = null;
    this.record();
  }

  private lose(port: number): void {
    this.forget();
    this.failed = { port, at: Date.now() };
    this.record();
  }

  private forget(): void {
    this.held = null;
    this.renewAt = null;
  }

  /** Stores the grant that the next start has to close, if this process cannot. */
  private record(): void {
    const { file, name, serialise } = this.kind;
    const [unclosed] = this.unclosed.keys();
    const grant = this.held ?? unclosed;
    try {
      if (grant) writeStoreFile(file, serialise(grant));
      else rmSync(join(directStoreDir(), file), { force: true });
    } catch (error) {
      console.warn(`[direct] could not record the ${name} on disk: ${errorText(error)}`);
    }
  }
}
