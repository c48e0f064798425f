/** Starts, shows and ends the scan that measures how every channel comes in. */
import { cancelSignalScan, getSignalScanStatus, startSignalScan } from '../../guide/signalScan.js';
import { answerFailure, json, methodNotAllowed } from './answers.js';
import type { RouteRequest } from './route.js';

export async function signalScan({ req, res }: RouteRequest): Promise<void> {
  if (req.method === 'POST') return start(res);
  if (req.method === 'DELETE') cancelSignalScan('cancelled by request');
  else if (req.method !== 'GET' && req.method !== 'HEAD')
    return methodNotAllowed(res, 'GET, HEAD, POST, DELETE, OPTIONS');
  json(res, 200, getSignalScanStatus());
}

async function start(res: RouteRequest['res']): Promise<void> {
  try {
    const answer = await startSignalScan();
    if (answer.ok) return json(res, 202, answer.status);
    const { error, reason } = answer;
    json(res, 409, { error, reason, status: getSignalScanStatus() });
  } catch (error) {
    answerFailure(res, '/signal/scan start failed', error, 'scan_failed');
  }
}
