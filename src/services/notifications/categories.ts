/** The categories of notifications. The user can switch each one on or off. */

export interface Category {
  /**
   * The label and the detail reach the windows through `getNotifierState`. Banners and inbox
   * entries take their text from the payload instead.
   */
  label: string;
  detail: string;
  /** Alerts also go to the inbox. An info is only shown, without sound. */
  kind: 'alert' | 'info';
  /**
   * `enabled` passes this as the fallback when it reads the user's setting, and also returns it
   * when that read throws.
   */
  defaultEnabled: boolean;
}

/**
 * A new id must get an entry in `CATEGORIES`, or the code does not compile. The compiler does not
 * notice if it is missing from `CATEGORY_ORDER`, and then the state for the windows has no switch
 * for it.
 */
export type CategoryId =
  | 'missed'
  | 'recordingProblem'
  | 'offline'
  | 'signInRequired'
  | 'diskCritical'
  | 'tunerConflict'
  | 'deviceProblem'
  | 'seriesProblem'
  | 'securityUpdate'
  | 'recordingCompleted';

/**
 * The order of the keys here has no effect on the settings. An info that meets the hourly limit is
 * lost, because `toInbox` returns null for it.
 */
export const CATEGORIES: Readonly<Record<CategoryId, Category>> = {
  missed: {
    label: 'Missed recordings',
    detail: 'A scheduled recording never happened',
    kind: 'alert',
    defaultEnabled: true,
  },
  recordingProblem: {
    label: 'Recording problems',
    detail: 'A recording failed or was cut short',
    kind: 'alert',
    defaultEnabled: true,
  },
  offline: {
    label: 'Connection lost',
    detail: 'KORVA can’t reach the internet, so schedules stop updating',
    kind: 'alert',
    defaultEnabled: true,
  },
  signInRequired: {
    label: 'Sign-in needed',
    detail: 'KORVA is signed out and can’t record anything',
    kind: 'alert',
    defaultEnabled: true,
  },
  diskCritical: {
    label: 'Low disk space',
    detail: 'Less free space than the next recording needs',
    kind: 'alert',
    defaultEnabled: true,
  },
  tunerConflict: {
    label: 'Tuner conflicts',
    detail: 'A recording didn’t start because every tuner was busy',
    kind: 'alert',
    defaultEnabled: true,
  },
  deviceProblem: {
    label: 'HDHomeRun problems',
    detail: 'Your tuner box is unreachable or missing a channel',
    kind: 'alert',
    defaultEnabled: true,
  },
  seriesProblem: {
    label: 'Series that stopped recording',
    detail: 'A series you follow has no upcoming episodes scheduled',
    kind: 'alert',
    defaultEnabled: true,
  },
  securityUpdate: {
    label: 'Security updates',
    detail: 'This version has a security fix waiting — said once, not on every check',
    kind: 'alert',
    defaultEnabled: true,
  },
  recordingCompleted: {
    label: 'Finished recordings',
    detail: 'A recording completed successfully — off by default',
    kind: 'info',
    defaultEnabled: false,
  },
};

/** The order of the switches in the settings. */
export const CATEGORY_ORDER: readonly CategoryId[] = [
  'missed',
  'seriesProblem',
  'recordingProblem',
  'tunerConflict',
  'deviceProblem',
  'diskCritical',
  'offline',
  'signInRequired',
  'securityUpdate',
  'recordingCompleted',
];

export function isCategoryId(value: unknown): value is CategoryId {
  // With `in`, inherited names such as "toString" would pass. Without the type check, the array
  // ['missed'] would pass too, because `Object.hasOwn` turns its key into a string.
  return typeof value === 'string' && Object.hasOwn(CATEGORIES, value);
}
