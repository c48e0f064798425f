/** A player in a separate process. It reads one recording and sends its length to the parent, which also gets its offers. */
import { once } from 'node:events';
import { connectP2pPlayer } from '../../household/away/p2pPlayer.js';

const [ticket = '', path = ''] = process.argv.slice(2);
const player = await connectP2pPlayer(async (offer) => {
  process.send?.(offer);
  const [answer] = await once(process, 'message');
  return answer;
});
const { body } = await player.request(path, { ticket });
process.send?.(body.length);
player.close();
process.disconnect();
