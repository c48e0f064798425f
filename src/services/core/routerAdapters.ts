/** Knows which network adapters lead to a router, from this computer's routing table. */
import { readFileSync } from 'node:fs';
import { orNull } from '../../util/orNull.js';
import { programOutput } from '../../util/programOutput.js';

const NO_GATEWAY = '00000000';
/** How often the programs of macOS and Windows are run. */
const READ_EVERY_MS = 600_000;
/** Without the first command, letters such as "é" in the names would be lost. */
const WINDOWS_COMMAND =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; ' +
  'Get-NetRoute -DestinationPrefix \'0.0.0.0/0\' | ForEach-Object { "$($_.NextHop) $($_.InterfaceAlias)" }';

let lastRead: readonly string[] = [];
let readAt = Number.NEGATIVE_INFINITY;

/**
 * Returns the names of the adapters with an IPv4 default gateway. Never waits: on macOS and Windows, where a program has to be
 * run, it returns the last result, and none at first.
 */
export function getRouterAdapters(): readonly string[] {
  if (process.platform === 'linux')
    return parseLinuxAdapters(orNull(() => readFileSync('/proc/net/route', 'utf8')) ?? '');
  if (Date.now() - readAt >= READ_EVERY_MS) {
    readAt = Date.now();
    void readAdapters();
  }
  return lastRead;
}

async function readAdapters(): Promise<void> {
  lastRead =
    process.platform === 'win32'
      ? parseWindowsAdapters(
          await programOutput('powershell.exe', ['-NoProfile', '-Command', WINDOWS_COMMAND]),
        )
      : parseDarwinAdapters(await programOutput('/usr/sbin/netstat', ['-rn', '-f', 'inet']));
}

export function parseLinuxAdapters(routes: string): string[] {
  return routes.split('\n').flatMap((line) => {
    const [adapter, destination, gateway = NO_GATEWAY] = line.split(/\s+/);
    return adapter && destination === NO_GATEWAY && gateway !== NO_GATEWAY ? [adapter] : [];
  });
}

/** Older versions of macOS have two more columns with numbers. */
export function parseDarwinAdapters(routes: string): string[] {
  return [...routes.matchAll(/^default\s+[\d.]+\s+\w+\s+(?:\d+\s+\d+\s+)?(\w+)/gm)].flatMap(
    ([, adapter]) => adapter ?? [],
  );
}

/** A route without a gateway has the address 0.0.0.0. */
export function parseWindowsAdapters(routes: string): string[] {
  return [...routes.matchAll(/^(?!0\.0\.0\.0 )[\d.]+ (.+?)\r?$/gm)].flatMap(([, adapter]) => adapter ?? []);
}
