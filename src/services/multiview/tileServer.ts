/** Serves the raw video and audio of the tiles to the composite, on this computer only. */
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Slot } from './slot.js';

/** The path of a tile's video, or with an "a" at its end of its audio. */
const ENDPOINT = /^\/tile(\d+)(a?)$/;

export class TileServer {
  readonly #slots: readonly Slot[];
  readonly #onConnect: (endpoint: string) => void;
  readonly #server: Server;

  constructor(slots: readonly Slot[], onConnect: (endpoint: string) => void) {
    this.#slots = slots;
    this.#onConnect = onConnect;
    this.#server = createServer({ noDelay: true }, (request, response) => this.#answer(request, response));
  }

  /** Rejects when the server cannot listen. */
  async listen(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    this.#server.on('error', (error) => console.error('[compositor] tile server error', error));
  }

  /** The port, once the server listens. */
  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  #answer(request: IncomingMessage, response: ServerResponse): void {
    const [endpoint = '', tile, isAudio] = ENDPOINT.exec(request.url ?? '') ?? [];
    const slot = tile === undefined ? undefined : this.#slots[Number(tile)];
    if (slot === undefined) {
      response.writeHead(404).end();
      return;
    }
    // A composite that is stopped closes its connections in the middle of a write.
    for (const side of [request, response]) side.on('error', () => {});
    response.useChunkedEncodingByDefault = false; // the composite would have to take the chunks apart again
    response.writeHead(200, {
      'Content-Type': 'application/octet-stream',
      'Cache-Control': 'no-store',
      'Accept-Ranges': 'none',
      Connection: 'close',
    });
    (isAudio ? slot.audio : slot.video).attach(response);
    this.#onConnect(endpoint);
  }
}
