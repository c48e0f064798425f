/** The routes of the local server. The first one that matches handles the request. */
import type { Route } from './route.js';
import { breakWatch } from './routesBreakWatch.js';
import {
  compositeAssign,
  compositeLayout,
  compositeMaster,
  compositePlaylist,
  compositeSegment,
  compositeStart,
  compositeStatus,
  compositeStop,
} from './routesComposite.js';
import {
  directPlay,
  libraryDownload,
  libraryFile,
  libraryPlaylist,
  librarySegment,
  librarySubtitle,
  thumbnail,
} from './routesLibrary.js';
import {
  breakState,
  livePlaylist,
  progress,
  segment,
  startupStatus,
  stop,
  variantPlaylist,
} from './routesLive.js';
import { rawStream } from './routesRaw.js';
import { cachedSegment, recordingFile, recordingPlaylist } from './routesRecording.js';
import { signalScan } from './routesSignalScan.js';
import {
  channels,
  deviceStatus,
  exitJournal,
  health,
  recordingFolders,
  storageSummary,
  tuners,
} from './routesStatus.js';

export const ROUTES: readonly Route[] = [
  { pattern: /^\/health\/?$/, handler: health },
  { pattern: /^\/channels\/?$/, handler: channels },
  { pattern: /^\/tuners\/?$/, handler: tuners },
  { pattern: /^\/hdhomerun\/status\/?$/, readOnly: true, notOverRelay: true, handler: deviceStatus },
  { pattern: /^\/signal\/scan\/?$/, notOverRelay: true, handler: signalScan },
  { pattern: /^\/storage\/summary\/?$/, readOnly: true, notOverRelay: true, handler: storageSummary },
  { pattern: /^\/recording-folders\/?$/, readOnly: true, notOverRelay: true, handler: recordingFolders },
  { pattern: /^\/exit-journal$/, query: true, readOnly: true, notOverRelay: true, handler: exitJournal },

  { pattern: /^\/composite\/status$/, handler: compositeStatus },
  { pattern: /^\/composite\/start$/, query: true, handler: compositeStart },
  { pattern: /^\/composite\/layout$/, query: true, handler: compositeLayout },
  { pattern: /^\/composite\/assign$/, query: true, handler: compositeAssign },
  { pattern: /^\/composite\/stop$/, handler: compositeStop },
  { pattern: /^\/composite\/master\.m3u8$/, multiview: true, handler: compositeMaster },
  { pattern: /^\/composite\/(stream_[a-z\d]+\.m3u8)$/i, multiview: true, handler: compositePlaylist },
  { pattern: /^\/composite\/(seg_[a-z\d]+_\d+\.ts)$/i, multiview: true, handler: compositeSegment },

  // These must come before the media routes: `raw.ts`, for example, is not a segment.
  { pattern: /^\/stream\/([^/]+)\/stop$/, query: true, stream: 'live', handler: stop },
  { pattern: /^\/stream\/([^/]+)\/progress$/, query: true, stream: 'live', handler: progress },
  { pattern: /^\/stream\/([^/]+)\/status$/, query: true, stream: 'live', handler: startupStatus },
  { pattern: /^\/stream\/([^/]+)\/breaks$/, query: true, readOnly: true, handler: breakState },
  { pattern: /^\/stream\/([^/]+)\/breaks\/(watch|unwatch)$/, query: true, handler: breakWatch },
  { pattern: /^\/stream\/([^/]+)\/raw\.ts$/, query: true, stream: 'live', media: true, handler: rawStream },
  {
    pattern: /^\/stream\/([^/]+)\/playlist\.m3u8$/,
    query: true,
    stream: 'live',
    media: true,
    handler: livePlaylist,
  },
  {
    pattern: /^\/stream\/([^/]+)\/(stream(?:_\d+)?\.m3u8)$/,
    query: true,
    stream: 'live',
    media: true,
    handler: variantPlaylist,
  },
  { pattern: /^\/stream\/([^/]+)\/(.+\.ts)$/, query: true, stream: 'live', media: true, handler: segment },

  {
    pattern: /^\/recording\/([^/]+)\/stream\.m3u8$/,
    stream: 'recording',
    media: true,
    checksId: true,
    handler: recordingPlaylist,
  },
  {
    pattern: /^\/recording\/([^/]+)\/(seg_\d+\.ts)$/,
    stream: 'recording',
    media: true,
    checksId: true,
    handler: cachedSegment,
  },
  {
    pattern: /^\/recording\/([^/]+)\/(.+\.ts)$/,
    query: true,
    stream: 'recording',
    media: true,
    handler: recordingFile,
  },

  {
    pattern: /^\/library\/([^/]+)\/thumb\.jpg$/,
    query: true,
    stream: 'recording',
    media: true,
    checksId: true,
    handler: thumbnail,
  },
  { pattern: /^\/library\/([^/]+)\/subtitles\/([^/]+)$/, handler: librarySubtitle },
  {
    pattern: /^\/library\/([^/]+)\/download-(source|720|480)\.(json|mp4)$/,
    query: true,
    stream: 'recording',
    media: true,
    handler: libraryDownload,
  },
  {
    pattern: /^\/library\/([^/]+)\/direct-([a-z]{1,4})(\.m3u8|\.json|_seg_\d+\.ts)$/,
    query: true,
    stream: 'recording',
    media: true,
    handler: directPlay,
  },
  {
    pattern: /^\/library\/([^/]+)\/(?:t(\d+)_)?(seg_\d+\.ts)$/,
    stream: 'recording',
    media: true,
    handler: librarySegment,
  },
  {
    pattern: /^\/library\/([^/]+)\/stream(?:-t(\d+))?\.m3u8$/,
    stream: 'recording',
    media: true,
    handler: libraryPlaylist,
  },
  { pattern: /^\/library\/([^/]+)$/, stream: 'recording', media: true, handler: libraryFile },
];
