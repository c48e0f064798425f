/**
 * Checks the reports of the macOS signing tools about an app. Whatever could not be checked counts as failed. The
 * reports also contain names that the app's maker chose, so a check never relies on their text alone.
 */
import { open } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { config } from '../../config.js';
import { asRecord, numberOrNull } from '../../util/records.js';
import type { ToolAnswer } from '../uptime/runTool.js';

export interface Finding {
  name: string;
  ok: boolean;
  /** What was found, or why the check failed. */
  detail: string;
}

const TEAM_ID = config.appleTeamId;
/** What `codesign --verify` must confirm: Apple has issued the certificate, and to our team. */
export const OWN_REQUIREMENT = `anchor apple generic and certificate leaf[subject.OU] = "${TEAM_ID}"`;

const NOTARIZED = 'source=Notarized Developer ID';

/** `report` is what `codesign -dvvv --requirements -` prints, `seal` the answer of `codesign --verify`. */
export function checkCodesign(report: string, seal: ToolAnswer): Finding[] {
  return [developerId(report, seal), hardenedRuntime(report), identityRequirement(report)];
}

export function checkSeal({ status, text }: ToolAnswer): Finding {
  if (status === 0) return passed('copy-intact', 'codesign --verify --deep --strict passed');
  return failed('copy-intact', text.trim() || 'codesign --verify failed');
}

/** Checks an answer of `spctl`. */
export function checkGatekeeper(name: string, { status, text }: ToolAnswer): Finding {
  const sources = text.match(/^source=.*$/gm) ?? [];
  const other = sources.find((source) => source !== NOTARIZED);
  if (status === 0 && sources.length > 0 && other === undefined) return passed(name, NOTARIZED);
  return failed(name, `${other?.trim() ?? 'source=<none>'} (wanted ${NOTARIZED})`);
}

/** One commit may be a shortened form of the other. */
export function checkCommit(stamped: string | null, expected: string | null): Finding {
  if (!expected) return failed('commit', 'nothing advertised a commit to compare against');
  if (!stamped) return failed('commit', 'the bundle carries no build-info commit');
  const [a, b] = [stamped.toLowerCase(), expected.toLowerCase()];
  if (a.startsWith(b) || b.startsWith(a)) return passed('commit', stamped);
  return failed('commit', `bundle says ${stamped}, expected ${expected}`);
}

export function checkVersion(bundleVersion: string | null, expected: string | null): Finding {
  if (!expected) return failed('version', 'nothing advertised a version to compare against');
  if (!bundleVersion) return failed('version', 'the bundle declares no version');
  const plain = (version: string) => version.trim().replace(/^v/i, '');
  if (plain(bundleVersion) === plain(expected)) return passed('version', bundleVersion);
  return failed('version', `bundle is ${bundleVersion}, expected ${expected}`);
}

/** Returns the commit that the release notes name, or null. */
export function parseAdvertisedCommit(notes: unknown): string | null {
  if (typeof notes !== 'string') return null;
  const explicit = /^[ \t>*-]*commit:[ \t]*`?([0-9a-f]{7,40})/im.exec(notes);
  const inProse = /trevik-agent@`?([0-9a-f]{7,40})/i.exec(notes);
  return (explicit ?? inProse)?.[1] ?? null;
}

export function allPassed(findings: Finding[]): boolean {
  return findings.length > 0 && findings.every(({ ok }) => ok);
}

export function describeFailures(findings: Finding[]): string {
  return findings.flatMap(({ name, ok, detail }) => (ok ? [] : [`${name}: ${detail}`])).join('; ');
}

/**
 * Returns a file of the app's archive. The archive begins with the header's size at byte 4 and the length of its index at
 * byte 12. The index is JSON from byte 16 on, and the files follow the header.
 */
export async function readFromAppArchive(archivePath: string, relPath: string): Promise<string> {
  const archive = await open(archivePath);
  const read = (start: number, length: number) =>
    buffer(archive.createReadStream({ start, end: start + length - 1, autoClose: false }));
  try {
    const head = await read(0, 16);
    const index = await read(16, head.readUInt32LE(12));
    let entry = asRecord(JSON.parse(index.toString('utf8').replace(/\0+$/, '')));
    for (const part of relPath.split('/')) entry = asRecord(asRecord(entry.files)[part]);
    const [size, offset] = [numberOrNull(entry.size), numberOrNull(entry.offset)];
    if (size === null || offset === null) throw new Error(`${relPath} is not in the archive`);
    return (await read(8 + head.readUInt32LE(4) + offset, size)).toString('utf8');
  } finally {
    await archive.close();
  }
}

export function passed(name: string, detail: string): Finding {
  return { name, ok: true, detail };
}

export function failed(name: string, detail: string): Finding {
  return { name, ok: false, detail };
}

function developerId(report: string, seal: ToolAnswer): Finding {
  const name = 'developer-id';
  if (report.includes('Signature=adhoc')) return failed(name, 'Signature=adhoc');
  const authority = /Authority=(Developer ID Application: .*)/.exec(report)?.[1];
  if (authority === undefined) return failed(name, 'no Developer ID Application authority');
  if (!authority.includes(TEAM_ID)) return failed(name, `authority is not team ${TEAM_ID}: ${authority}`);
  return seal.status === 0 ? passed(name, authority) : failed(name, checkSeal(seal).detail);
}

function hardenedRuntime(report: string): Finding {
  const flags = /flags=(?=.*runtime)(\S*)/.exec(report)?.[1];
  return flags === undefined
    ? failed('hardened-runtime', 'runtime flag not set')
    : passed('hardened-runtime', flags);
}

/** The keychain recognises the next version by this requirement. */
function identityRequirement(report: string): Finding {
  const name = 'identity-requirement';
  if (report.includes('cdhash H"')) return failed(name, 'designated requirement is pinned to a cdhash');
  // A team id that begins with a digit is quoted.
  if (!new RegExp(`leaf\\[subject\\.OU\\]\\s*=\\s*"?${TEAM_ID}\\b`).test(report))
    return failed(name, 'designated requirement does not name the team OU');
  return passed(name, `anchor apple generic + leaf[subject.OU]=${TEAM_ID}`);
}
