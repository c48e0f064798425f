/** Reads the pages of the simulated tuner box. */
import { outside } from '../../outside.js';

export class HttpStatusError extends Error {}

export const httpGetJson = (url: string, timeoutMs: number) => outside.askBox(url, timeoutMs);

export const httpGetText = async (url: string, timeoutMs: number) =>
  JSON.stringify(await outside.askBox(url, timeoutMs));
