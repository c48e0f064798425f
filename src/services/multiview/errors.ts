/** The reasons why a request for the multiview is refused. */

export class CompositeBadRequestError extends Error {
  override readonly name = 'CompositeBadRequestError';
}

export class CompositeDrmError extends Error {
  override readonly name = 'CompositeDrmError';

  constructor(channel: string) {
    super(`Channel ${channel} is encrypted by the broadcaster and can't be composited`);
  }
}

export class CompositeTunersBusyError extends Error {
  override readonly name = 'CompositeTunersBusyError';

  constructor(needed: number, available: number) {
    super(`Composite needs ${needed} tuners but only ${available} are free`);
  }
}

/** A TV provider's channel cannot be played. */
export class CompositeTveError extends Error {
  override readonly name = 'CompositeTveError';
  readonly code: string;

  constructor(channel: string, reason: string, detail: string) {
    super(`Channel ${channel}: ${detail}`);
    this.code = `tve_${reason}`;
  }
}
