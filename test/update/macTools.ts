/**
 * Answers like the tools of macOS when they are asked about a sound disk image of our team. Tests change single answers,
 * and what the image contains. Mounting and copying happen for real.
 */
import { cpSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ToolAnswer } from '../../src/services/uptime/runTool.js';

export const TEAM = 'A1B2C3D4E5';
export const COMMIT = '0123456789abcdef0123456789abcdef01234567';

/**
 * The helpers and constants below build complete answers, so a test can swap one whole answer
 * without touching the others.
 */
const said = (text = '', status = 0): ToolAnswer => ({ status, text });
/**
 * The first line follows the status: 0 gives "accepted", and 3, for example, gives "rejected". The
 * source line is passed in separately, so text and status can also be made to disagree.
 */
const assessed = (source: string, status = 0) =>
  said(
    `KORVA.app: ${status === 0 ? 'accepted' : 'rejected'}\n${source}\norigin=Developer ID Application: Trevik (${TEAM})\n`,
    status,
  );

export const ACCEPTED = assessed('source=Notarized Developer ID');
export const NOT_NOTARIZED = assessed('source=Unnotarized Developer ID', 3);

/**
 * The team goes into the authority and the team identifier, and the OU in the requirement follows
 * it unless given. `signatureReport('Z9')` thus changes all three places, while a second argument
 * changes only how the requirement spells the team.
 */
export function signatureReport(team = TEAM, ou = team): ToolAnswer {
  return said(`designated => anchor apple generic and identifier "com.trevik.agent" and (certificate leaf[field.1.2.840.113635.100.6.1.9] /* exists */ or certificate leaf[field.1.2.840.113635.100.6.1.13] /* exists */ and certificate leaf[subject.OU] = ${ou})
Executable=/private/tmp/KORVA.app/Contents/MacOS/KORVA
Identifier=com.trevik.agent
CodeDirectory v=20500 size=510 flags=0x10000(runtime) hashes=5+7 location=embedded
CDHash=0123456789abcdef0123456789abcdef01234567
Authority=Developer ID Application: Trevik (${team})
Authority=Developer ID Certification Authority
TeamIdentifier=${team}
`);
}

export const AD_HOC = said(`# designated => cdhash H"240c" or cdhash H"458a"
CodeDirectory v=20400 size=510 flags=0x2(adhoc) hashes=5+7 location=embedded
Signature=adhoc
TeamIdentifier=not set
`);

/**
 * The keys must equal those that `runTool` builds from the program and its verb, because an answer
 * under any other key is never found.
 */
const SOUND = {
  'spctl open': ACCEPTED,
  'spctl install': ACCEPTED,
  'spctl exec': ACCEPTED,
  'codesign --verify': said(),
  'codesign -dvvv': signatureReport(),
  'xcode-select -p': said('/Applications/Xcode.app/Contents/Developer\n'),
  'xcrun --find': said('/usr/bin/stapler\n'),
  'xcrun stapler': said('The validate action worked!\n'),
  PlistBuddy: said('2.0.1\n'),
};

/**
 * This one object is shared by the tests and the fake tools, so a change here takes effect at the
 * next call of `runTool`.
 */
export const mac = {
  answers: { ...SOUND } as Record<keyof typeof SOUND, ToolAnswer | undefined>,
  canMount: true,
  /** The folder at which the user has mounted the image already, if any. */
  openVolume: null as string | null,
  /** The names at the top of the image. */
  contents: ['KORVA.app', 'Applications'],
  /** True if the image contains a link to the app, which is beside the image. */
  isLink: false,
  commit: COMMIT as string | null,
  hasTicket: true,
  mounted: new Set<string>(),
  // Run this before each test. `contents` and `answers` are built anew because tests change them
  // in place, and `SOUND` must stay as it is. `mounted` is not emptied, so a volume that was not
  // detached still counts in the next test.
  reset() {
    Object.assign(mac, {
      canMount: true,
      openVolume: null,
      contents: ['KORVA.app', 'Applications'],
      isLink: false,
      commit: COMMIT,
      hasTicket: true,
    });
    mac.answers = { ...SOUND };
  },
};

export async function runTool(program: string, args: string[]): Promise<ToolAnswer> {
  const [verb = '', first = ''] = args;
  // The mount folder is read as the second last argument of `attach`, so the order of the caller's
  // arguments matters here.
  if (program === 'hdiutil') return verb === 'attach' ? attach(args.at(-2) ?? '') : detach(first);
  if (program === 'ditto') {
    // The copy command has no verb, so the first two arguments are source and destination.
    cpSync(verb, first, { recursive: true });
    return said();
  }
  // `spctl` is asked with the same program for different purposes, and the word after `-t` tells
  // them apart: `-t open` leads to the key `spctl open`.
  const kind = program === 'spctl' ? (args[args.indexOf('-t') + 1] ?? '') : verb;
  const key = program.endsWith('PlistBuddy') ? 'PlistBuddy' : `${program} ${kind}`;
  return mac.answers[key as keyof typeof SOUND] ?? { status: null, text: '' }; // the tool is not there
}

function attach(folder: string): ToolAnswer {
  if (!mac.canMount) return said('hdiutil: attach failed - no mountable file systems\n', 1);
  const volume = mac.openVolume ?? join(folder, 'dmg.Xy12Zz');
  // Each name gets the content of an app, even `Applications`, so only the name tells them apart.
  for (const name of mac.contents) writeApp(join(volume, name));
  if (mac.isLink) {
    // The app has to move away first, because the link takes its name. The link then leads to a
    // real, complete app outside the volume.
    renameSync(join(volume, 'KORVA.app'), join(folder, 'KORVA.app'));
    symlinkSync(join(folder, 'KORVA.app'), join(volume, 'KORVA.app'));
  }
  mac.mounted.add(volume);
  // Only one row names the mount point, and it is not the last one. The caller therefore has to
  // search the rows for it.
  return said(
    `/dev/disk1\n/dev/disk4          \tGUID_partition_scheme          \t\n/dev/disk5s1        \t41504653-0000-11AA-AA11-0030654\t${volume}\n/dev/disk5          \tEF57347C-0000-11AA-AA11-0030654\t\n`,
  );
}

function detach(volume: string): ToolAnswer {
  mac.mounted.delete(volume);
  // Without `force`, this throws if the folder does not exist, so a second detach of the same
  // volume fails.
  rmSync(volume, { recursive: true });
  return said();
}

function writeApp(app: string): void {
  mkdirSync(join(app, 'Contents/Resources'), { recursive: true });
  if (mac.hasTicket) writeFileSync(join(app, 'Contents/CodeResources'), 'ticket');
  const stamp = Buffer.from(JSON.stringify({ commit: mac.commit, builtAt: 'today' }));
  // Offsets count from the end of the head. `main.js` is the 4 bytes of `code`, so the stamp
  // begins at 4.
  const files = {
    'main.js': { size: 4, offset: '0' },
    'build-info.json': { size: stamp.length, offset: '4' },
  };
  const index = Buffer.from(JSON.stringify({ files: { dist: { files } } }));
  // An index of 101 bytes gives 104 + 4 = 108, and one of 100 bytes gives 104, so 4 to 7 zero
  // bytes lie between index and files. A reader that adds only the index length to 16 would land
  // in this gap.
  const paddedBytes = Math.ceil(index.length / 4) * 4 + 4; // the files do not follow the index immediately
  const head = Buffer.alloc(16 + paddedBytes);
  // The files start at 8 plus this number: with 108 padded bytes it is 116, and 8 + 116 = 124 = 16
  // + 108. The number at 12 is the exact index length, without padding.
  head.writeUInt32LE(8 + paddedBytes, 4);
  head.writeUInt32LE(index.length, 12);
  index.copy(head, 16);
  writeFileSync(
    join(app, 'Contents/Resources/app.archive'),
    Buffer.concat([head, Buffer.from('code'), stamp]),
  );
}
