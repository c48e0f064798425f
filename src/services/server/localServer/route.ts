/** What a row of the route table says, and what its handler receives. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { SessionKind } from '../../viewers/remoteSessions.js';
import type { StreamPath } from '../../viewers/streamPath.js';

export interface RouteRequest {
  req: IncomingMessage;
  res: ServerResponse;
  /** The pattern's groups, decoded. */
  params: string[];
  /** Without the caller's token. */
  query: URLSearchParams;
  path: StreamPath;
  /** Known on the peer-to-peer path alone. */
  viewer: string | null;
}

export interface Route {
  /** Matches the whole path, the query aside. */
  pattern: RegExp;
  /** Where it is missing, a request that carries any query parameter finds no route. */
  query?: true;
  /** Refuses everything but GET and HEAD; other rows serve any method as if it were GET. */
  readOnly?: true;
  /** The relay carries video only, as the user is told. */
  notOverRelay?: true;
  /** Whose stream the first group names. A request from home shows that somebody there is watching it. */
  stream?: SessionKind;
  /** Sends that stream: its bytes count on away paths. */
  media?: true;
  /** Judges the id by itself: one that cannot be decoded arrives as an empty text instead of ending in the plain 404. */
  checksId?: true;
  /** A row without one waits for its service and answers the plain 404. */
  handler?: (request: RouteRequest) => void | Promise<void>;
}
