/** Creates the certificates of the simulated provider's sites, and their certificate authority. */
import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const FOLDER = fileURLToPath(new URL('../../node_modules/.cache/provider-2', import.meta.url));
const HOSTS = fileURLToPath(new URL('./hosts', import.meta.url));

/** The certificate of the authority. Set `NODE_EXTRA_CA_CERTS` of a Node.js program to it. */
export const AUTHORITY_FILE = join(FOLDER, 'ca.pem');

/**
 * Throws when the files do not exist, so `prepareAuthority` has to run first.
 */
export function siteCertificate(): { key: Buffer; cert: Buffer } {
  return { key: readFileSync(join(FOLDER, 'site.key')), cert: readFileSync(join(FOLDER, 'site.pem')) };
}

/** Makes browsers with this HOME trust the authority. */
export function trustAuthority(home: string): void {
  // Chromium on Linux reads its additional authorities from this database below HOME.
  cpSync(join(FOLDER, 'nssdb'), join(home, '.pki', 'nssdb'), { recursive: true });
}

export function prepareAuthority(): void {
  // The folder gets its final name only when it is complete, so its existence means that all files
  // are there. A later change to the hosts file has no effect until the folder is deleted.
  if (existsSync(FOLDER)) return;
  // The process id keeps parallel runs apart, and the place beside the target keeps the rename on
  // one file system.
  const folder = `${FOLDER}.${process.pid}.tmp`;
  mkdirSync(join(folder, 'nssdb'), { recursive: true });
  // Relative file names below refer to the temporary folder. A command that fails throws, with its
  // error output in the message.
  const run = (command: string, ...args: string[]) =>
    execFileSync(command, args, { cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] });
  // Drops the first word of each line and keeps the names after it: "x a b" gives a and b, and an
  // empty line gives nothing.
  const names = readFileSync(HOSTS, 'utf8')
    .split('\n')
    .flatMap((line) => line.split(' ').slice(1));
  writeFileSync(join(folder, 'names'), `subjectAltName=${names.map((name) => `DNS:${name}`).join(',')}\n`);
  // `-nodes` leaves the keys unencrypted, so no command asks for a passphrase.
  const newKey = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
  run(
    'openssl',
    'req',
    '-x509',
    ...newKey,
    '-keyout',
    'ca.key',
    '-out',
    'ca.pem',
    '-days',
    '3650',
    '-subj',
    '/CN=Household authority',
    '-addext',
    'basicConstraints=critical,CA:TRUE',
  );
  run('openssl', 'req', ...newKey, '-keyout', 'site.key', '-out', 'site.csr', '-subj', '/CN=provider');
  // The names come from the extension file, because browsers check the alternative names and not
  // the subject. The authority's key and certificate must exist by now.
  run(
    'openssl',
    'x509',
    '-req',
    '-in',
    'site.csr',
    '-CA',
    'ca.pem',
    '-CAkey',
    'ca.key',
    '-CAcreateserial',
    '-days',
    '390',
    '-extfile',
    'names',
    '-out',
    'site.pem',
  );
  run('certutil', '-d', 'sql:nssdb', '-N', '--empty-password');
  // The `C` in the first field trusts the authority for TLS servers only, and the empty fields
  // give no trust for mail or code signing.
  run('certutil', '-d', 'sql:nssdb', '-A', '-t', 'C,,', '-n', 'household', '-i', 'ca.pem');
  try {
    // Renaming onto a folder that has files fails, so the first process to finish wins and the
    // others discard their own set.
    renameSync(folder, FOLDER);
  } catch {
    rmSync(folder, { recursive: true, force: true }); // another process has created it in the meantime
  }
}
