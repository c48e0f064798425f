/** Opens the router's port when the backend announces a viewer away from home. */
import type { JsonRecord } from '../../../util/records.js';
import { textOrNull } from '../../../util/records.js';
import { openDirectOnDemand } from '../../away/directAccess.js';
import type { TunnelLink } from './links.js';
import { sendJson } from './links.js';

const MAX_REQUEST_ID_LENGTH = 64;

export async function handleDirectOpen(message: JsonRecord, link: TunnelLink): Promise<void> {
  const requestId = textOrNull(message.requestId);
  if (requestId === null || requestId.length > MAX_REQUEST_ID_LENGTH) return;
  const { reason } = message;
  const isWord = typeof reason === 'string' && /^[a-z_]{1,32}$/.test(reason); // other texts must not get into the log
  const result = await openDirectOnDemand(isWord ? reason : 'backend');
  sendJson(link, { type: 'direct:open_result', requestId, ...result });
}
