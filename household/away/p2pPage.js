/** Connects a player's page to the recorder with WebRTC. `signal` sends the page's offer and returns the answer. */
window.connectRecorder = async (signal, ticket) => {
  const connection = new RTCPeerConnection();
  const channel = connection.createDataChannel('korva', { protocol: 'p2p/1' });
  channel.binaryType = 'arraybuffer';
  const opened = new Promise((resolve) => channel.addEventListener('open', resolve));
  const gathered = new Promise((resolve) => {
    connection.onicegatheringstatechange = () => connection.iceGatheringState === 'complete' && resolve();
  });
  // The data channel must exist before this call, because an offer without it has nothing to
  // gather candidates for and `gathered` would never resolve.
  await connection.setLocalDescription();
  // The offer is signalled only once, so it has to wait until its SDP holds all candidates.
  await gathered;

  await connection.setRemoteDescription({
    type: 'answer',
    sdp: await signal(connection.localDescription.sdp),
  });
  await opened;

  const waiting = new Map();
  let nextId = 1;
  channel.onmessage = ({ data }) => {
    if (typeof data !== 'string') {
      // A binary message starts with the request's id as four big-endian bytes: 0, 0, 1, 2 means
      // request 258, and the rest is body. Pieces for an id that is not waiting are dropped.
      waiting.get(new DataView(data).getUint32(0))?.pieces.push(data.slice(4));
      return;
    }
    const { t, id, s, e } = JSON.parse(data);
    const entry = waiting.get(id);
    if (!entry) return;
    // An `end` frame leaves the status from `head` in place.
    if (t !== 'end') entry.status = s;
    if (t === 'head') return;
    // Both `end` and `err` finish the request, so later frames with its id find no entry.
    waiting.delete(id);
    if (t === 'err') entry.reject(new Error(`${s} ${e}`));
    else
      new Response(new Blob(entry.pieces))
        .arrayBuffer()
        .then((body) => entry.resolve({ status: entry.status, body }));
  };

  /** Sends a request, and resolves with the status and the whole body. */
  function ask(path, range) {
    return new Promise((resolve, reject) => {
      const id = nextId++;
      waiting.set(id, { pieces: [], resolve, reject });
      // Without a range, `h` is undefined and JSON.stringify omits it.
      channel.send(JSON.stringify({ t: 'req', id, p: path, tk: ticket, h: range && { range } }));
    });
  }

  /** Loads playlists and segments over the data channel, for hls.js. */
  class Loader {
    constructor() {
      const times = () => ({ start: 0, first: 0, end: 0 });
      this.stats = { aborted: false, loaded: 0, total: 0, retry: 0, chunkCount: 0, bwEstimate: 0 };
      Object.assign(this.stats, { loading: times(), parsing: times(), buffering: times() });
    }
    load(context, _config, callbacks) {
      const { stats } = this;
      // The host is discarded, since the channel already leads to the recorder.
      const { pathname, search } = new URL(context.url);
      stats.loading.start = performance.now();
      ask(pathname + search).then(
        ({ status, body }) => {
          // Aborting sends nothing to the recorder, so the answer can still arrive and is dropped
          // here.
          if (stats.aborted) return;
          // `ask` delivers the whole body at once, so both times coincide.
          stats.loading.first = stats.loading.end = performance.now();
          stats.loaded = stats.total = body.byteLength;
          const data = context.responseType === 'arraybuffer' ? body : new TextDecoder().decode(body);
          if (status === 200)
            callbacks.onSuccess({ url: context.url, data, code: status }, stats, context, null);
          else
            callbacks.onError({ code: status, text: new TextDecoder().decode(body) }, context, null, stats);
        },
        (error) => callbacks.onError({ code: 0, text: error.message }, context, null, stats),
      );
    }
    abort() {
      this.stats.aborted = true;
    }
    destroy() {
      this.abort();
    }
  }
  return { ask, Loader, close: () => connection.close() };
};
