/** Why a router did not do what it was asked. */

/**
 * A failure in our own words. The backend and the dashboard show these texts, so nothing that a device sent may be in
 * one of them except numbers and addresses.
 */
export class RouterFailure extends Error {
  /** The router's public address, when it was learned before the request failed. */
  readonly externalIp: string | null;

  constructor(message: string, externalIp: string | null = null) {
    super(message);
    this.externalIp = externalIp;
  }
}

/** No device on this network speaks the protocol. */
export class ProtocolAbsent extends RouterFailure {}

/** The router has given the external port to somebody else. */
export class MappingConflict extends RouterFailure {}

/** The router understood the request and will not do it. */
export class RouterRefusal extends RouterFailure {}

/** The router refused a UPnP action. */
export class UpnpError extends RouterFailure {
  /** The action's own error code; null when the answer has none. */
  readonly code: number | null;

  constructor(message: string, code: number | null) {
    super(message);
    this.code = code;
  }
}

/** Returns a text that may be shown. Errors of the system or of a parser could quote what a device sent. */
export function describeFailure(error: unknown): string {
  return error instanceof RouterFailure ? error.message : 'request failed';
}
