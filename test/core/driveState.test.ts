import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import type { VolumeFs } from '../../src/services/core/driveState.js';
import { checkVolumePresence, readVolumeSpace } from '../../src/services/core/driveState.js';

/** A simulated file system: the device of each folder, and the target of each link. */
function disk(devices: Record<string, number>, links: Record<string, string> = {}): Partial<VolumeFs> {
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

test('reports unreadable free space differently from an absent drive', async () => {
  expect(await readVolumeSpace('/home/u/new', disk({ '/': 1 }))).toMatchObject({
    volumePresent: true,
    unverified: true,
  });
  const space = await readVolumeSpace('/tmp');
  expect(space).toMatchObject({ unverified: false, availGb: Math.round(space.availBytes / 1e7) / 100 });
  expect(space.totalBytes).toBeGreaterThan(space.availBytes);
});
