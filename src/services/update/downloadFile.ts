/** Downloads large files over HTTPS. */
import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import type { ClientRequest, IncomingMessage } from 'node:http';
import { get } from 'node:https';
import { pipeline } from 'node:stream/promises';

const MAX_REDIRECTS = 5;
const SILENCE_LIMIT_MS = 60_000;

/**
 * Writes the file to `path`. Sends no credentials. `onProgress` gets the number of received bytes, and the size of the
 * file if the server states it. Rejects when the file is not complete.
 */
export async function downloadFile(
  url: string,
  path: string,
  onProgress: (receivedBytes: number, totalBytes: number | null) => void,
): Promise<void> {
  let source: ClientRequest | IncomingMessage;
  const silence = setTimeout(() => {
    source.destroy(new Error(`the download server sent nothing for ${SILENCE_LIMIT_MS / 1000} s`));
  }, SILENCE_LIMIT_MS);
  const request = async (address: URL): Promise<IncomingMessage> => {
    if (address.protocol !== 'https:') throw new Error(`${address.origin} is not an HTTPS address`);
    const sent = get(address, { agent: false, headers: { 'User-Agent': 'KORVA-Agent' } });
    sent.on('error', () => {}); // an error that ends the response is reported here as well
    source = sent;
    const [response] = await once(sent, 'response');
    source = response;
    silence.refresh();
    return response;
  };

  try {
    let address = new URL(url);
    let response = await request(address);
    for (let redirects = 0; isRedirect(response); redirects++) {
      response.destroy();
      if (redirects === MAX_REDIRECTS) throw new Error('too many redirects');
      address = new URL(response.headers.location ?? '', address);
      response = await request(address);
    }
    if (response.statusCode !== 200) {
      response.destroy();
      throw new Error(`the download server answered ${response.statusCode}`);
    }
    const length = response.headers['content-length'] ?? '';
    const totalBytes = /^\d+$/.test(length) ? Number(length) : null;
    let receivedBytes = 0;
    response.on('data', (chunk: Buffer) => {
      silence.refresh();
      receivedBytes += chunk.length;
      onProgress(receivedBytes, totalBytes);
    });
    await pipeline(response, createWriteStream(path));
  } finally {
    clearTimeout(silence);
  }
}

function isRedirect({ statusCode = 0, headers }: IncomingMessage): boolean {
  return statusCode >= 300 && statusCode < 400 && headers.location !== undefined;
}
