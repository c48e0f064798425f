/** The texts about the safety of watching away from home. Every sentence must be true of the other modules. */

export interface SafetyGroup {
  /**
   * The three ids used below are also values of `AwayPath`, but the type is a plain string, so the
   * compiler does not notice when one differs.
   */
  id: string;
  title: string;
  /**
   * Read-only because all importers share the same array.
   */
  points: readonly string[];
}

export const SAFETY_TITLE = 'How we keep this safe';

/**
 * Keep Direct before peer-to-peer: "The same per-stream tickets and network check" refers back to
 * the points of the Direct group.
 */
export const SAFETY_GROUPS: readonly SafetyGroup[] = [
  {
    id: 'direct',
    title: 'Direct (port forwarding)',
    points: [
      'In Automatic, the router port opens only while someone is watching away from home, and closes 5 minutes after the last request.',
      'Every stream needs a ticket that expires within 4 hours and is checked against the network it was issued to.',
      'Video is encrypted on the way (TLS).',
      'Only video can be reached on that port: live TV, recordings and your library. Settings and controls cannot.',
      'An address that sends 10 bad tickets in 10 minutes is blocked for an hour.',
      'Unless you choose one, the port number is picked at random.',
    ],
  },
  {
    id: 'p2p',
    title: 'Peer-to-peer (hole punching)',
    points: [
      'No port is left open on your router.',
      'A connection is set up only through your signed-in KORVA account, and only to your own recorder.',
      'Video is encrypted end to end between your device and your recorder (DTLS).',
      'The same per-stream tickets and network check apply.',
      'Only video is served.',
      "If it can't connect, your device uses the relay instead.",
    ],
  },
  {
    id: 'relay',
    title: 'Relay',
    points: [
      'Always on as the last resort.',
      'Video is encrypted in transit and every stream needs a ticket.',
      'The relay carries video only.',
    ],
  },
];

/**
 * Written out by hand, not built from `SAFETY_GROUPS`, so a new order must be entered in both. The
 * home network and the tunnel have no group there.
 */
export const RUNG_ORDER_LINE =
  'Your devices try these in a fixed order: your home network first, then Direct, then peer-to-peer, then the relay, then the KORVA tunnel.';

/**
 * Says in one line what the relay's first point and the last peer-to-peer point say, so change
 * them together.
 */
export const RELAY_LINE = 'Relay: always on. Used when Direct and peer-to-peer cannot connect.';
