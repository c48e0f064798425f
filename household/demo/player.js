/** Watches a channel, records a minute of it and plays the recording, through the agent's local server. */
const byId = (id) => document.getElementById(id);
const video = byId('video');
let agent = '';
/**
 * The live channel that was clicked last. Playing a recording does not clear it, so `record` still
 * records this channel, and a click on another one still stops its stream.
 */
let channel = null;
let player = null;

/**
 * The agent's address must be known first, because the channel list and the playlists are fetched
 * from it.
 */
async function start() {
  const { agentPort } = await ask('/demo/state');
  agent = `http://${location.hostname}:${agentPort}`;
  const lineup = await ask(`${agent}/channels`);
  byId('channels').replaceChildren(
    ...lineup.map(({ GuideNumber, GuideName, DRM }) =>
      button(`${GuideNumber} ${GuideName}${DRM ? ' (encrypted)' : ''}`, () => watch(GuideNumber, GuideName)),
    ),
  );
  byId('record').onclick = record;
  await showRecordings();
  setInterval(showRecordings, 2000);
}

/**
 * Clicking the channel that is already set stops nothing and just loads its playlist again.
 */
function watch(number, name) {
  // Whoever comes next may take the tuner.
  if (channel !== null && channel !== number)
    void fetch(`${agent}/stream/${encodeURIComponent(channel)}/stop`);
  channel = number;
  // There is a channel to record from now on.
  byId('record').disabled = false;
  play(`${number} ${name}`, `${agent}/stream/${encodeURIComponent(number)}/playlist.m3u8?quality=720p`);
}

async function record() {
  // Disabled while the request is under way, so that a double click does not ask for two
  // recordings.
  byId('record').disabled = true;
  await fetch(`/demo/record/${encodeURIComponent(channel)}`, { method: 'POST' });
  byId('message').textContent = 'Recording. It appears on the left and can be played when it is done.';
  byId('record').disabled = false;
}

/**
 * Runs at the start and then every two seconds. It replaces the buttons, so a changed status shows
 * without a reload.
 */
async function showRecordings() {
  const { recordings } = await ask('/demo/state');
  byId('recordings').replaceChildren(
    ...recordings.map(({ id, title, status }) => {
      const row = button(`${title} — ${status}`, () => play(title, `${agent}/recording/${id}/stream.m3u8`));
      row.disabled = status === 'recording' || status === 'failed';
      return row;
    }),
  );
}

function play(title, playlist) {
  byId('title').textContent = title;
  byId('message').textContent = 'Tuning…';
  // The old player must let go of the video element before the new one is attached to it.
  player?.destroy();
  player = new Hls({ manifestLoadPolicy: patient(), fragLoadPolicy: patient() });
  // The first data in the buffer means that the tuning is over, so its message goes.
  player.on(Hls.Events.BUFFER_APPENDED, () => {
    byId('message').textContent = '';
  });
  player.on(Hls.Events.ERROR, (_event, { fatal, details, response }) => {
    // `response` is missing when the error did not come from a request. The text then has just the
    // details.
    if (fatal) byId('message').textContent = `It does not play: ${response?.code ?? ''} ${details}`;
    else if (details === Hls.ErrorDetails.FRAG_PARSING_ERROR)
      byId('message').textContent =
        'This was recorded as it was broadcast, in MPEG-2, which browsers cannot show. A recording of 5.1 plays here.';
  });
  player.loadSource(playlist);
  player.attachMedia(video);
  // The browser rejects this when it forbids playing without a click or when another load
  // interrupts it. Uncaught, that would be reported as an unhandled rejection.
  video.play().catch(() => {});
}

/** A cold channel answers only when it can be played, which takes some seconds. */
function patient() {
  // Two retries after the first attempt make at most three attempts per request.
  const retry = { maxNumRetry: 2, retryDelayMs: 1000, maxRetryDelayMs: 4000 };
  return {
    default: { maxTimeToFirstByteMs: 40_000, maxLoadTimeMs: 60_000, timeoutRetry: retry, errorRetry: retry },
  };
}

function button(label, onclick) {
  return Object.assign(document.createElement('button'), { textContent: label, onclick });
}

async function ask(url) {
  const answer = await fetch(url);
  // `fetch` resolves for answers such as 404 and 500 too, so the status must be checked here.
  if (!answer.ok) throw new Error(`${url} answered ${answer.status}`);
  return answer.json();
}

start().catch((error) => {
  byId('message').textContent = String(error);
});
