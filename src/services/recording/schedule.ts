/** Parses entries of the household's recording schedule and calculates the time that they cover. */
import { config } from '../../config.js';
import { asRecord, textOrNull } from '../../util/records.js';
import { OTA_SOURCE_TYPE } from '../tuners/channelSourceMap.js';

export interface Schedule {
  id: string;
  title: string;
  /** The channel number from the tuner's lineup, such as "5.1". */
  channelNumber: string;
  /** The programme's start according to the guide, without padding. */
  startTime: string;
  endTime: string;
  startPaddingSec: number;
  endPaddingSec: number;
  type: string;
  status?: string;
  userId?: string;
  episodeTitle?: string;
  seasonNumber?: number;
  episodeNumber?: number;
  /** "ota" for the antenna; other kinds of source need no tuner. */
  sourceType: string;
  /** A playlist address or the id of a TV-provider network; null for the antenna. */
  streamUrl: string | null;
  drm: boolean;
}

/** All times are epoch milliseconds, or NaN when the schedule has no valid time. */
export interface ScheduleWindow {
  startMs: number;
  endMs: number;
  /** The start including padding. The time from `effStartMs` to `effEndMs` is recorded. */
  effStartMs: number;
  effEndMs: number;
}

/** Converts a row from the backend, whose field names come in two styles. A `Schedule` is returned as it is. */
export function normalizeSchedule(raw: unknown): Schedule {
  const row = asRecord(raw);
  const text = (...names: string[]) => {
    const value = names.map((name) => row[name]).find(Boolean);
    return typeof value === 'number' ? String(value) : (textOrNull(value) ?? undefined);
  };
  const number = (...names: string[]) => {
    const value = names.map((name) => row[name] ?? null).find((one) => one !== null);
    return value !== undefined && Number.isFinite(Number(value)) ? Number(value) : undefined;
  };
  const minutes = (name: string) => {
    const value = number(name);
    return value === undefined ? undefined : value * 60;
  };
  return {
    id: text('id') ?? '',
    title: text('title', 'program_title') ?? 'Untitled',
    channelNumber: text('channel_number', 'channelNumber') ?? '',
    startTime: text('start_time', 'startTime') ?? '',
    endTime: text('end_time', 'endTime') ?? '',
    startPaddingSec: minutes('start_padding_min') ?? number('startPaddingSec') ?? 0,
    endPaddingSec:
      minutes('end_padding_min') ?? number('endPaddingSec', 'paddingSeconds') ?? config.defaultPaddingSeconds,
    type: text('type') ?? 'once',
    status: text('status'),
    userId: text('user_id', 'userId'),
    episodeTitle: text('episode_title', 'episodeTitle', 'subtitle'),
    seasonNumber: number('season_number', 'seasonNumber', 'season'),
    episodeNumber: number('episode_number', 'episodeNumber', 'episode'),
    sourceType: text('source_type', 'sourceType') ?? OTA_SOURCE_TYPE,
    streamUrl: text('stream_url', 'streamUrl') ?? null,
    drm: row.drm === true,
  };
}

export function effectiveWindow(schedule: Schedule): ScheduleWindow {
  const startMs = Date.parse(schedule.startTime);
  const endMs = Date.parse(schedule.endTime);
  return {
    startMs,
    endMs,
    effStartMs: startMs - schedule.startPaddingSec * 1000,
    effEndMs: endMs + schedule.endPaddingSec * 1000,
  };
}
