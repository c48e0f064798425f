/** The errors thrown when a router does not open, renew or close a port. */

/**
 * An error whose message may be shown by the backend and the dashboard. The message must not contain text from a device,
 * only numbers and addresses.
 */
export class RouterFailure extends Error {
  /** The router's public address, if the router reported it before the request failed. */
  readonly externalIp: string | null;

  constructor(message: string, externalIp: string | null = null) {
    super(message);
    this.externalIp = externalIp;
  }
}

/** No device on this network supports the protocol. */
export class ProtocolAbsent extends RouterFailure {}

/** The external port is already used by another device. */
export class MappingConflict extends RouterFailure {}

/** The router understood the request and refused it. */
export class RouterRefusal extends RouterFailure {}

/** The router refused a UPnP action. */
export class UpnpError extends RouterFailure {
  /** The error code in the router's answer; null when there is none. */
  readonly code: number | null;

  constructor(message: string, code: number | null) {
    super(message);
    this.code = code;
  }
}

/** Returns a message that may be shown. Errors other than `RouterFailure` could quote text from a device. */
export function describeFailure(error: unknown): string {
  return error instanceof RouterFailure ? error.message : 'request failed';
}
