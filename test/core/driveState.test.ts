import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { VolumeFs } from '../../src/services/core/driveState.js';
import { checkVolumePresence, readVolumeSpace } from '../../src/services/core/driveState.js';
import { readPlannedMountPoints } from '../../src/services/core/mounts.js';

/** A simulated file system: the device of each folder, the target of each link, and the mount points in /etc/fstab. */
function disk(
  devices: Record<string, number>,
  links: Record<string, string> = {},
  planned: string[] = [],
): Partial<VolumeFs> {
  const follow = (path: string): string => {
    const link = Object.keys(links).find((at) => path === at || path.startsWith(`${at}/`));
    return link === undefined ? path : follow(`${links[link]}${path.slice(link.length)}`);
  };
  return {
    exists: (path) => follow(path) in devices,
    device: (path) => devices[follow(path)] ?? null,
    realPath: (path) => (follow(path) in devices ? follow(path) : null),
    isLink: (path) => path in links,
    linkTarget: (path) => links[path] ?? null,
    mountPoints: () =>
      Object.keys(devices).filter((path) => devices[path] !== devices[dirname(path)] || path === '/'),
    plannedMountPoints: () => planned,
    hasContent: (path) => Object.keys(devices).some((other) => other.startsWith(`${follow(path)}/`)),
    space: async () => null,
  };
}

const folders = [
  {
    case: "a folder in place of the drive's mount point",
    platform: 'darwin',
    folder: '/Volumes/Media/TV',
    fs: disk({ '/': 1, '/Volumes': 1, '/Volumes/Media': 1, '/Volumes/Media/TV': 1 }),
    volume: '/Volumes/Media',
    reason: '/Volumes/Media is a folder on the startup disk, not a mounted drive',
  },
  {
    case: 'a missing drive',
    platform: 'darwin',
    folder: '/Volumes/Media/TV',
    fs: disk({ '/': 1, '/Volumes': 1 }),
    volume: '/Volumes/Media',
    reason: '/Volumes/Media is not mounted',
  },
  {
    case: 'a link to an unplugged drive',
    platform: 'linux',
    folder: '/home/u/Recordings/TV',
    fs: disk({ '/': 1, '/home': 1, '/home/u': 1, '/media': 1 }, { '/home/u/Recordings': '/media/u/usb/Rec' }),
    volume: '/media/u/usb',
    reason: '/media/u/usb is not mounted (/home/u/Recordings points at it)',
  },
  {
    case: 'a dangling link',
    platform: 'linux',
    folder: '/home/u/Recordings',
    fs: disk({ '/': 1, '/home': 1, '/home/u': 1 }, { '/home/u/Recordings': '/gone' }),
    volume: null,
    reason: '/home/u/Recordings points at a location that does not exist',
  },
  {
    case: 'a mounted drive',
    platform: 'linux',
    folder: '/media/u/usb/tv',
    fs: disk({ '/': 1, '/media': 1, '/media/u': 1, '/media/u/usb': 2, '/media/u/usb/tv': 2 }),
    volume: '/media/u/usb',
    reason: null,
  },
  {
    case: 'a drive on /mnt itself',
    platform: 'linux',
    folder: '/mnt/tv',
    fs: disk({ '/': 1, '/mnt': 2, '/mnt/tv': 2 }),
    volume: '/mnt',
    reason: null,
  },
  {
    case: 'a folder of a drive mounted at /media/hdd',
    platform: 'linux',
    folder: '/media/hdd/tv/new',
    fs: disk({ '/': 1, '/media': 1, '/media/hdd': 2, '/media/hdd/tv': 2 }),
    volume: '/media/hdd',
    reason: null,
  },
  {
    case: 'an unplugged drive whose mount point at /media/hdd still exists',
    platform: 'linux',
    folder: '/media/hdd',
    fs: disk({ '/': 1, '/media': 1, '/media/hdd': 1 }),
    volume: '/media/hdd',
    reason: '/media/hdd is a folder on the startup disk, not a mounted drive',
  },
  {
    case: 'a drive on /mnt where that is a link to /var/mnt',
    platform: 'linux',
    folder: '/mnt/nas/tv',
    fs: disk(
      { '/': 1, '/var': 1, '/var/mnt': 1, '/var/mnt/nas': 2, '/var/mnt/nas/tv': 2 },
      { '/mnt': '/var/mnt' },
    ),
    volume: '/var/mnt/nas',
    reason: null,
  },
  {
    case: 'a network drive in /etc/fstab that was switched off when the computer started',
    platform: 'linux',
    folder: '/srv/nas/tv',
    fs: disk({ '/': 1, '/srv': 1, '/srv/nas': 1, '/srv/nas/films': 1 }, {}, ['/srv', '/srv/nas']),
    volume: '/srv/nas',
    reason: '/srv/nas is not mounted',
  },
  {
    case: 'a mounted drive in /etc/fstab below a link',
    platform: 'linux',
    folder: '/srv/nas',
    fs: disk({ '/': 1, '/var': 1, '/var/srv': 1, '/var/srv/nas': 2 }, { '/srv': '/var/srv' }, ['/srv/nas']),
    volume: null,
    reason: null,
  },
  {
    case: 'a folder on the startup disk that still has a row in /etc/fstab',
    platform: 'linux',
    folder: '/data',
    fs: disk({ '/': 1, '/data': 1, '/data/News': 1 }, {}, ['/data']),
    volume: null,
    reason: null,
  },
  {
    case: 'a missing folder on the startup disk',
    platform: 'linux',
    folder: '/home/u/new',
    fs: disk({ '/': 1, '/home': 1, '/home/u': 1 }),
    volume: null,
    reason: null,
  },
  {
    case: 'a missing drive letter',
    platform: 'win32',
    folder: 'E:\\Recordings',
    fs: disk({}),
    volume: 'E:\\',
    reason: 'drive E:\\ is not present',
  },
] as const;
test.each(folders.map((folder) => [folder.case, folder] as const))(
  'checkVolumePresence recognises %s',
  async (_, { platform, folder, fs, volume, reason }) => {
    expect(await checkVolumePresence(folder, { platform, fs })).toMatchObject({
      present: reason === null,
      volume,
      reason,
    });
  },
);

test('finds the mount points in /etc/fstab, except those of the disks that the agent itself needs', () => {
  const table = join(homedir(), 'fstab');
  const rows = [
    'UUID=3e6b / ext4 defaults 0 1',
    `UUID=77ab ${dirname(homedir())} ext4 defaults 0 2`,
    'UUID=a01f none swap sw 0 0',
    '#nas:/old /srv/old nfs defaults 0 0',
    '//nas/tv\t/srv/TV\\040films/\tcifs\tnofail,credentials=/etc/nas 0 0',
  ];
  writeFileSync(table, rows.join('\n'));
  expect(readPlannedMountPoints(table)).toEqual(['/srv/TV films']);
  expect(readPlannedMountPoints('/missing')).toEqual([]);
});

test('reports unreadable free space differently from an absent drive', async () => {
  expect(await readVolumeSpace('/home/u/new', disk({ '/': 1 }))).toMatchObject({
    volumePresent: true,
    unverified: true,
  });
  const space = await readVolumeSpace('/tmp');
  expect(space).toMatchObject({ unverified: false, availGb: Math.round(space.availBytes / 1e7) / 100 });
  expect(space.totalBytes).toBeGreaterThan(space.availBytes);
});
