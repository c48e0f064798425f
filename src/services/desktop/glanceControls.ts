/**
 * Arranges the actions of the tray menu in sections for the glance, and checks the actions that its page sends back.
 */
import type { DirectMode } from '../core/userConfig.js';
import { SURROUND_LABEL, SURROUND_OFF_DETAIL, SURROUND_ON_DETAIL } from '../live/streamer.js';
import type { SafetyGroup } from '../viewers/remoteSafety.js';
import { RELAY_LINE, RUNG_ORDER_LINE, SAFETY_GROUPS, SAFETY_TITLE } from '../viewers/remoteSafety.js';
import { shortPath } from './shortPath.js';

/**
 * A new section needs its id in this closed set, a builder of its own and a place in the list of
 * `buildGlanceControls`, which fixes the order.
 */
export interface ControlSection {
  id: 'update' | 'direct' | 'recordings' | 'tuners' | 'tve' | 'library' | 'account';
  title: string;
  /** A short state beside the title. */
  summary: string | null;
  rows: ControlRow[];
}

/**
 * `kind` tells the variants apart. Rows that carry an action take it as a `GlanceAction`, so the
 * compiler rejects a row whose action `parseGlanceAction` would not know.
 */
export type ControlRow =
  | { kind: 'text'; text: string; tone?: 'warn' | 'muted' }
  /** With `confirm`, the page asks before it sends the action. */
  | {
      kind: 'action';
      action: GlanceAction;
      label: string;
      tone?: 'primary' | 'danger';
      confirm?: ControlConfirm;
    }
  | { kind: 'toggle'; action: GlanceAction; label: string; checked: boolean; detail?: string }
  | {
      kind: 'choice';
      action: GlanceAction;
      label: string;
      options: { value: string; label: string; checked: boolean }[];
    }
  | { kind: 'safety'; title: string; groups: SafetyGroup[] }
  /** A library folder. The page sends its id with "library-toggle-folder" and "library-delete-folder". */
  | ({ kind: 'folder' } & LibraryFolderRow);

export interface ControlConfirm {
  message: string;
  detail: string;
  confirmLabel: string;
}

/**
 * In the input `path` is the full path; `librarySection` shortens it for the row. The page can
 * therefore only refer to a folder by `id`, which has to fit `FOLDER_ID` for its actions to pass.
 */
export interface LibraryFolderRow {
  id: string;
  path: string;
  enabled: boolean;
  problem: string | null;
}

/** The state that the controls show. */
export interface GlanceControlsInput {
  /**
   * `available` alone does not show the section: without a `headline` there is none. `busyReason`
   * adds a warning but leaves the button in place.
   */
  update: {
    available: boolean;
    headline: string | null;
    busyReason: string | null;
    safeNow: boolean;
    security: boolean;
  };
  /** `choice` is false where the setting changes nothing. `noneFound`: no hardware encoder passed its test. */
  hardware: { choice: boolean; enabled: boolean; noneFound: boolean; label: string | null };
  surround: { enabled: boolean };
  direct: { mode: DirectMode; port: number; words: string; notes: readonly string[] };
  /** The status line of peer-to-peer. */
  p2p: string;
  /**
   * `available` decides whether the switch is listed at all, `on` whether it is ticked. The status
   * line `p2p` is shown in both cases.
   */
  p2pSwitch: { on: boolean; available: boolean };
  recordingsDir: string;
  /** Null while the backend has no networks for the account. */
  tve: { signInOpen: boolean; checking: boolean; working: number; total: number } | null;
  /** Null while the library is switched off for the account, or not known yet. */
  library: {
    folders: LibraryFolderRow[];
    scan: { busy: boolean; line: string | null; ignored: number };
  } | null;
}

/** The actions that the page may ask for. */
export const GLANCE_ACTIONS = [
  'sign-out',
  'quit',
  'download-update',
  'rescan-tuners',
  'confirm-device',
  'set-hardware-encoding',
  'set-surround-sound',
  'set-direct-mode',
  'set-p2p',
  'change-direct-port',
  'open-recordings-folder',
  'change-recordings-folder',
  'library-toggle-folder',
  'library-delete-folder',
  'library-add-folder',
  'library-refresh',
  'library-scan',
  'library-cancel-scan',
  'library-show-ignored',
  'tve-sign-in',
  'tve-check',
  'tve-sign-out',
] as const;

/**
 * Derived from the list, so a name added there is at once valid for rows and for the argument-free
 * variant of `GlanceActionRequest`. An action that carries an argument must also be excluded from
 * that variant.
 */
export type GlanceAction = (typeof GLANCE_ACTIONS)[number];

/**
 * These actions carry the wanted state as a boolean, not a request to flip it, so sending one
 * twice asks for the same state.
 */
type SwitchAction = 'set-hardware-encoding' | 'set-surround-sound' | 'set-p2p';
type FolderAction = 'library-toggle-folder' | 'library-delete-folder';

/** A checked action of the page. */
export type GlanceActionRequest =
  | { action: 'set-direct-mode'; mode: DirectMode }
  | { action: SwitchAction; enabled: boolean }
  | { action: FolderAction; folderId: string }
  | { action: 'confirm-device'; deviceId: string }
  | { action: Exclude<GlanceAction, 'set-direct-mode' | SwitchAction | FolderAction | 'confirm-device'> };

export const SIGN_OUT_CONFIRM: ControlConfirm = {
  message: 'Sign out of KORVA on this computer?',
  detail: 'Nothing will record until you sign back in.',
  confirmLabel: 'Sign Out',
};
export const QUIT_CONFIRM: ControlConfirm = {
  message: 'Quit KORVA Agent?',
  detail: 'Nothing records and nothing can be watched while it is closed.',
  confirmLabel: 'Quit',
};
export const TVE_SIGN_OUT_CONFIRM: ControlConfirm = {
  message: 'Sign out of your TV provider on this computer?',
  detail: 'Your TV provider channels stop playing and recording until you sign in again.',
  confirmLabel: 'Sign Out',
};

/**
 * Serves three uses: the options of the choice row, the short name in the section's summary, and
 * the list of modes that `parseGlanceAction` accepts. For 'auto' the summary reads "Direct:
 * Automatic".
 */
export const DIRECT_MODE_OPTIONS: readonly { value: DirectMode; label: string; short: string }[] = [
  { value: 'auto', label: 'Open the port automatically (only while you watch)', short: 'Automatic' },
  { value: 'manual', label: 'I forwarded the port myself', short: 'Forwarded myself' },
  { value: 'off', label: 'Off', short: 'Off' },
];

/**
 * Letters, digits, underscores and hyphens, 1 to 64 of them. Both anchors are needed: without them
 * an id with a slash or a dot would pass as soon as one part of it matched.
 */
const FOLDER_ID = /^[\w-]{1,64}$/;
/**
 * Stricter than `FOLDER_ID`: no underscore, and at most 32 characters.
 */
const DEVICE_ID = /^[A-Za-z0-9-]{1,32}$/;

/** Returns the request, or null when the page may not ask for this. Superfluous arguments are ignored. */
export function parseGlanceAction(action: unknown, arg: unknown): GlanceActionRequest | null {
  // `find` returns the list's own literal instead of the page's value, which turns `unknown` into
  // a `GlanceAction` that the switch can narrow. Anything that is not exactly one of the names,
  // including a non-string, gives undefined.
  const known = GLANCE_ACTIONS.find((allowed) => allowed === action);
  switch (known) {
    case undefined:
      return null;
    case 'set-direct-mode': {
      // The mode comes from the option, not from `arg`, so it has the type `DirectMode` without a
      // cast. 'manual' passes, while 'Manual' or a missing argument gives null.
      const option = DIRECT_MODE_OPTIONS.find(({ value }) => value === arg);
      return option ? { action: known, mode: option.value } : null;
    }
    case 'set-hardware-encoding':
    case 'set-surround-sound':
    case 'set-p2p':
      // Only real booleans pass. The string 'false' is truthy, so converting the argument instead
      // would switch the setting on.
      return typeof arg === 'boolean' ? { action: known, enabled: arg } : null;
    case 'library-toggle-folder':
    case 'library-delete-folder':
      // This checks the form of the id, not whether such a folder exists.
      return isMatch(FOLDER_ID, arg) ? { action: known, folderId: arg } : null;
    case 'confirm-device':
      return isMatch(DEVICE_ID, arg) ? { action: known, deviceId: arg } : null;
    // Left for the actions without an argument; whatever came in `arg` is dropped. A new action
    // that needs its argument must get a case above, or it would end up here and lose it.
    default:
      return { action: known };
  }
}

/**
 * The array order is the order of the sections. An update comes first and the account last; the
 * update, provider and library sections can be absent, the other four are built for any input.
 */
export function buildGlanceControls(input: GlanceControlsInput): ControlSection[] {
  const sections = [
    updateSection(input.update),
    awaySection(input),
    recordingsSection(input.recordingsDir),
    tunersSection(input),
    input.tve && providerSection(input.tve),
    input.library && librarySection(input.library),
    accountSection(),
  ];
  // The compiler infers from this direct comparison that no null is left, which the return type
  // needs. `filter(Boolean)` would drop the same entries but not narrow the type.
  return sections.filter((section) => section !== null);
}

/** Returns the label of the button that leads to an update. */
export function updateActionLabel({ safeNow, security }: { safeNow: boolean; security: boolean }): string {
  // Checked before `security`, so a security update at a bad moment still reads "Download Update
  // Anyway…". "Install Now…" needs both flags to be true.
  if (!safeNow) return 'Download Update Anyway…';
  return security ? 'Install Now…' : 'Download Update…';
}

function updateSection(update: GlanceControlsInput['update']): ControlSection | null {
  const { available, headline, busyReason, security } = update;
  if (!available || !headline) return null;
  return {
    id: 'update',
    title: 'Update',
    summary: security ? 'Security' : 'Available',
    rows: [
      { kind: 'text', text: headline },
      ...(busyReason ? [{ kind: 'text', text: busyReason, tone: 'warn' } as const] : []),
      { kind: 'action', action: 'download-update', label: updateActionLabel(update), tone: 'primary' },
    ],
  };
}

/** The rows follow the order in which the household's players try the ways in. */
function awaySection({ direct, p2p, p2pSwitch }: GlanceControlsInput): ControlSection {
  const { mode, port, words, notes } = direct;
  // Undefined if the mode is not among the options; the summary is then null and no option is
  // ticked.
  const current = DIRECT_MODE_OPTIONS.find(({ value }) => value === mode);
  // The annotation keeps `kind` and `action` as literal types. Without it they would widen to
  // string and the object would not fit into `rows`.
  const p2pToggle: ControlRow = {
    kind: 'toggle',
    action: 'set-p2p',
    label: 'Allow peer-to-peer connections',
    checked: p2pSwitch.on,
    detail: 'Used when Direct cannot connect. No router port is opened.',
  };
  return {
    id: 'direct',
    title: 'Away From Home',
    summary: current ? `Direct: ${current.short}` : null,
    rows: [
      { kind: 'text', text: words },
      ...notes.map(muted),
      {
        kind: 'choice',
        action: 'set-direct-mode',
        label: 'Direct Access',
        options: DIRECT_MODE_OPTIONS.map(({ value, label }) => ({ value, label, checked: value === mode })),
      },
      muted(`Port: ${port}`),
      { kind: 'action', action: 'change-direct-port', label: 'Change Port…' },
      muted(p2p),
      ...(p2pSwitch.available ? [p2pToggle] : []),
      muted(RELAY_LINE),
      muted(RUNG_ORDER_LINE),
      { kind: 'safety', title: SAFETY_TITLE, groups: [...SAFETY_GROUPS] },
    ],
  };
}

/**
 * The path is shortened twice: to a limit of 28 for the summary, and with the default limit of
 * `shortPath` for the row.
 */
function recordingsSection(dir: string): ControlSection {
  return {
    id: 'recordings',
    title: 'Recordings',
    summary: shortPath(dir, 28),
    rows: [
      muted(shortPath(dir)),
      { kind: 'action', action: 'open-recordings-folder', label: 'Open Recording Folder' },
      { kind: 'action', action: 'change-recordings-folder', label: 'Change Recording Folder…' },
    ],
  };
}

function tunersSection({ hardware, surround }: GlanceControlsInput): ControlSection {
  const rows: ControlRow[] = [{ kind: 'action', action: 'rescan-tuners', label: 'Rescan for Tuners' }];
  // There are three outcomes. With `choice` false, nothing about encoding is listed, even if
  // `noneFound` is true. With both true, a plain line replaces the switch; with `choice` alone,
  // the switch appears.
  if (hardware.choice && hardware.noneFound) {
    rows.push(muted('Hardware encoding: none found on this computer'));
  } else if (hardware.choice) {
    // `label` takes the place of the general wording when it is known; only null falls back.
    const label = hardware.label ?? 'Use hardware encoding (Quick Sync / NVENC)';
    rows.push({ kind: 'toggle', action: 'set-hardware-encoding', label, checked: hardware.enabled });
  }
  rows.push({
    kind: 'toggle',
    action: 'set-surround-sound',
    label: SURROUND_LABEL,
    checked: surround.enabled,
    detail: surround.enabled ? SURROUND_ON_DETAIL : SURROUND_OFF_DETAIL,
  });
  return { id: 'tuners', title: 'Tuners', summary: null, rows };
}

function providerSection(tve: NonNullable<GlanceControlsInput['tve']>): ControlSection {
  // An open sign-in window replaces all buttons with one line, so no second sign-in, check or
  // sign-out can be started from here meanwhile. During a check only "Check Networks Again" is
  // left out. Otherwise 12 working of 40 gives the summary "12 of 40 channels".
  const { signInOpen, checking, working, total } = tve;
  return {
    id: 'tve',
    title: 'TV Provider (Beta)',
    summary: checking ? 'Checking…' : `${working} of ${total} channels`,
    rows: signInOpen
      ? [muted('The sign-in window is open on this screen.')]
      : [
          muted('Sign in with your cable or satellite login to add the networks it includes as channels.'),
          ...(checking ? [muted('Checking networks…')] : []),
          { kind: 'action', action: 'tve-sign-in', label: 'Sign In to TV Provider…', tone: 'primary' },
          ...(checking
            ? []
            : [{ kind: 'action', action: 'tve-check', label: 'Check Networks Again' } as const]),
          {
            kind: 'action',
            action: 'tve-sign-out',
            label: 'Sign Out of TV Provider…',
            tone: 'danger',
            confirm: TVE_SIGN_OUT_CONFIRM,
          },
        ],
  };
}

function librarySection({ folders, scan }: NonNullable<GlanceControlsInput['library']>): ControlSection {
  const count = folders.length;
  // 0 folders give null, 1 gives "1 folder", 3 give "3 folders". A running scan takes precedence
  // over this text in the summary. With no folders the scan rows are left out too, as there is
  // nothing to scan.
  const countText = count === 0 ? null : `${count} folder${count === 1 ? '' : 's'}`;
  return {
    id: 'library',
    title: 'Library Folders',
    summary: scan.busy ? 'Scanning…' : countText,
    rows: [
      ...(count === 0 ? [muted('No library folders yet')] : []),
      ...folders.map((folder): ControlRow => ({ kind: 'folder', ...folder, path: shortPath(folder.path) })),
      { kind: 'action', action: 'library-add-folder', label: 'Add Folder…' },
      { kind: 'action', action: 'library-refresh', label: 'Refresh' },
      ...(count === 0 ? [] : scanRows(scan)),
    ],
  };
}

function scanRows({
  busy,
  line,
  ignored,
}: {
  busy: boolean;
  line: string | null;
  ignored: number;
}): ControlRow[] {
  // Null means that there is no status to show, so no empty row is added.
  const rows: ControlRow[] = line === null ? [] : [muted(line)];
  // A running scan can only be cancelled: returning here leaves out both "Scan Now" and the
  // ignored files.
  if (busy) return [...rows, { kind: 'action', action: 'library-cancel-scan', label: 'Cancel Scan' }];
  rows.push({ kind: 'action', action: 'library-scan', label: 'Scan Now' });
  if (ignored > 0)
    rows.push({ kind: 'action', action: 'library-show-ignored', label: ignoredFilesLabel(ignored) });
  return rows;
}

/** There is no way to sign in here: while signed out, the glance begins with a button for it. */
function accountSection(): ControlSection {
  // `confirm` is a required parameter, so an action cannot be added to this section without a
  // question to the user.
  const row = (action: GlanceAction, label: string, confirm: ControlConfirm): ControlRow => ({
    kind: 'action',
    action,
    label,
    confirm,
    tone: 'danger',
  });
  return {
    id: 'account',
    title: 'Account',
    summary: null,
    rows: [row('sign-out', 'Sign Out…', SIGN_OUT_CONFIRM), row('quit', 'Quit KORVA Agent…', QUIT_CONFIRM)],
  };
}

/**
 * Also used by the tray's submenu in libraryMenu.ts, which keeps the wording the same in both
 * places. 1 gives "Show 1 ignored file…", 2 gives "Show 2 ignored files…".
 */
export function ignoredFilesLabel(count: number): string {
  return `Show ${count} ignored file${count === 1 ? '' : 's'}…`;
}

/**
 * Passed directly to `notes.map`, which also hands over the index and the array. An optional
 * second parameter added here would silently receive the index.
 */
function muted(text: string): ControlRow {
  return { kind: 'text', text, tone: 'muted' };
}

/**
 * The type test has to come first, because `test` converts its argument to a string: undefined
 * would become "undefined" and match both patterns. As a type guard it also lets the callers use
 * `arg` as a string without a cast.
 */
function isMatch(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}
