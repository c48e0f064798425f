/** The pages of the simulated provider's sites. */
/** How a network behaves. */
export interface NetworkSwitches {
  /** Where the user has to sign in. */
  asks: 'on a page of the provider' | 'in a frame';
  offers: 'hls' | 'drm' | 'dash' | 'advert first' | 'nothing' | 'only one stream at a time';
  /** If set, the network's page is replaced by a bot check or the status 429, or does not answer. */
  wall: null | 'bot check' | 'slow down' | 'down';
  /** Whether the user's contract with the provider includes the network. */
  inContract: boolean;
  /** If true, the network's page shows a message, opens windows and asks for notifications before it plays. */
  isIntrusive: boolean;
  /** If true, the network's page installs a service worker, through which all pages of the site load everything. */
  hasServiceWorker: boolean;
  /** How long the tokens of a stream are valid. Its playlists and segments cannot be loaded afterwards. */
  tokenLifeMs: number;
}

const STYLE = `<style>
  body { margin: 0; padding: 2rem; font: 1.1rem/1.5 system-ui, sans-serif; background: #123; color: #eef; }
  video { width: 100%; max-width: 60rem; background: #000; }
  iframe { width: 24rem; height: 16rem; border: 0; background: #fff; }
  a, button { display: inline-block; padding: .6rem 1.2rem; font: inherit; color: #123; background: #9cf; border: 0; }
</style>`;

export const SERVICE_WORKER = `
addEventListener('install', () => skipWaiting());
addEventListener('activate', (event) => event.waitUntil(clients.claim()));
addEventListener('fetch', (event) => event.respondWith(fetch(event.request)));`;

/** Returns a network's live page. It plays as soon as the viewer has signed in at the TV provider. */
export function livePage(
  id: string,
  { asks, offers, isIntrusive, hasServiceWorker }: NetworkSwitches,
  { login, edge }: { login: string; edge: string },
): string {
  return page(
    `${id} live`,
    `<h1>${id}</h1><div id="stage">Loading…</div><script src="/hls.js"></script><script>
const stage = document.getElementById('stage');
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
if (${isIntrusive}) {
  alert('Subscribe now!');
  open('/window', 'account', 'width=500,height=400');
  open('/window', '_blank', 'noopener');
  Notification.requestPermission().then((answer) => fetch('/notifications-' + answer));
}
async function start() {
  if (${hasServiceWorker}) {
    navigator.serviceWorker.register('/worker.js');
    await navigator.serviceWorker.ready;
  }
  const answer = await fetch('${login}/authorize?network=${id}', { credentials: 'include' });
  if (answer.status === 401) return choose();
  if (!answer.ok) return void (stage.textContent = 'Your package does not include this channel.');
  const { token } = await answer.json();
  if ('${offers}' === 'only one stream at a time') return void (stage.textContent = 'You are already watching elsewhere.');
  const stream = (name) => '${edge}/${id}/' + name + '?token=' + token;
  if ('${offers}' === 'dash') return void fetch(stream('manifest.mpd'));
  if ('${offers}' === 'advert first') {
    await fetch(stream('advert.m3u8'), { credentials: 'include' });
    await wait(4000);
  }
  stage.innerHTML = '<video muted controls></video>';
  const player = new Hls({ xhrSetup: (xhr) => void (xhr.withCredentials = true) });
  player.loadSource(stream('master.m3u8'));
  player.attachMedia(stage.firstChild);
  await stage.firstChild.play();
}
function choose() {
  if ('${asks}' === 'in a frame') stage.innerHTML = '<iframe src="${login}/frame"></iframe>';
  else stage.innerHTML = '<p>Choose your TV provider</p><a href="${login}/signin?back=' + encodeURIComponent(location) + '">Sample Provider</a>';
}
addEventListener('message', ({ origin }) => void (origin === '${login}' && start()));
if ('${asks}' === 'in a frame') choose();
else start();
</script>`,
  );
}

export function signInPage(back: string): string {
  const attribute = back.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`);
  return page(
    'Sample Provider',
    `<h1>Sample Provider</h1><form method="post" action="/signin">
<input type="hidden" name="back" value="${attribute}"><p><input name="user" autofocus placeholder="User name"></p>
<p><input name="password" type="password" placeholder="Password"></p><button>Sign in</button></form>`,
  );
}

/** Returns the sign-in frame of a network's page for a viewer who is already signed in. */
export function signedInFrame(): string {
  return page('Signed in', `Signed in.<script>parent.postMessage('signed in', '*')</script>`);
}

export function botCheckPage(): string {
  return page('One moment', 'Checking that you are human.');
}

function page(title: string, body: string): string {
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${title}</title><link rel="icon" href="data:,">${STYLE}${body}`;
}
