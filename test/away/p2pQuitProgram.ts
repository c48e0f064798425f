/** Closes a refused and an accepted data channel, then exits in the same way as the agent. Run with `--expose-gc`. */
import { connectP2pPlayer } from '../../household/away/p2pPlayer.js';
import { createDirect } from '../../household/backend/direct.js';
import { createP2pServer } from '../../src/services/away/p2pServer.js';
import { cleanUpWebRtc } from '../../src/services/away/webRtc.js';

const backend = createDirect();
const server = createP2pServer({ getCredentials: () => backend, gatherTimeoutMs: 100 });
const signal = async (offer: string) => {
  const answer = await server.answer(offer, null, null);
  return answer.ok ? answer.sdp : '';
};
const refused = await connectP2pPlayer(signal, { label: 'other' });
await refused.closed;
const player = await connectP2pPlayer(signal);
server.close();
await player.closed;
for (let round = 0; round < 3; round++) {
  globalThis.gc?.();
  await new Promise((resolve) => setTimeout(resolve, 50));
}
cleanUpWebRtc();
