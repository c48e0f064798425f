/** The port of the local server. */
import { config } from '../../config.js';

const DEFAULT_LOCAL_PORT = 8089;

/**
 * Evaluated on import, so `DEFAULT_LOCAL_PORT` must be declared above this line.
 */
export const LOCAL_PORT = readLocalPort(config.localPort);

function readLocalPort(value: string | undefined): number {
  if (value === undefined) return DEFAULT_LOCAL_PORT;
  // Text that is not all digits, such as "80a" or "-1", becomes 0 and fails the range check; "
  // 8090 " gives 8090.
  const port = /^\d+$/.test(value.trim()) ? Number(value) : 0;
  if (port >= 1 && port <= 65_535) return port;
  console.warn(`[config] TREVIK_LOCAL_PORT is not a port number — using ${DEFAULT_LOCAL_PORT}`);
  return DEFAULT_LOCAL_PORT;
}
