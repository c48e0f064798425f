/** Defines the rows of the route table and what their handlers receive. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { SessionKind } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';

export interface RouteRequest {
  req: IncomingMessage;
  res: ServerResponse;
  /** The decoded groups of the pattern. */
  params: string[];
  /** The query parameters without the caller's token. */
  query: URLSearchParams;
  path: StreamPath;
  /** The viewer's id. Only peer-to-peer requests have one. */
  viewer: string | null;
  /** The viewer's consumer key, which tells the viewers of one channel apart as far as possible. */
  consumer: string;
}

export interface Route {
  /** Matches the whole path, without the query. */
  pattern: RegExp;
  /** Allows query parameters. Without it, a request with any parameter does not match. */
  query?: true;
  /** Allows only GET and HEAD. Other rows treat every method like GET. */
  readOnly?: true;
  /** Not available over the relay, which only carries video. */
  notOverRelay?: true;
  /** The kind of stream that the first group names. A request from home proves a viewer of that stream. */
  stream?: SessionKind;
  /** The response is part of that stream, so its bytes are counted for viewers away from home. */
  media?: true;
  /** The response is the multiview's picture or sound, which may contain a playlist channel. */
  multiview?: true;
  /**
   * The handler checks the id itself. An id that cannot be decoded arrives as an empty text instead of
   * causing a 404.
   */
  checksId?: true;
  handler: (request: RouteRequest) => void | Promise<void>;
}
