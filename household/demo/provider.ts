/** Adds two networks of a TV provider as channels 900 and 901 of the demo. They need no sign-in. */
import type { Backend } from '../backend/backend.js';
import type { Provider } from '../provider/site.js';
import { startProvider } from '../provider/site.js';

const NETWORKS = [
  { id: 'lake', name: 'Lake TV', number: '900' },
  { id: 'harbour', name: 'Harbour News', number: '901' },
];

export async function addProvider({ tve, channels }: Backend): Promise<Provider> {
  const provider = await startProvider();
  provider.signsInByItself = true;
  provider.set('harbour', { asks: 'in a frame' });
  tve.catalog = NETWORKS.map(({ id, name }) => ({ id, name, live_url: provider.pageOf(id) }));
  for (const { id, name, number } of NETWORKS)
    channels.added.push({
      guide_number: number,
      guide_name: name,
      source_type: 'tve',
      source_key: `tve:${id}`,
    });
  return provider;
}
