/** Small helpers for the modules of this page. */
export const byId = (id) => document.getElementById(id);

/** Adds a list with a title on the left side, and returns its element. It shows `whenEmpty` while it is empty. */
export function addList(title, whenEmpty = '') {
  const heading = document.createElement('h2');
  heading.textContent = title;
  const list = document.createElement('div');
  list.dataset.empty = whenEmpty;
  byId('lists').append(heading, list);
  return list;
}

/** Returns a button. If `onclick` fails, the page shows why. */
export function button(label, onclick) {
  const element = document.createElement('button');
  element.type = 'button';
  element.textContent = label;
  element.onclick = async (event) => {
    try {
      await onclick(event);
    } catch (error) {
      tell(error.message);
    }
  };
  return element;
}

/** Adds a button under the video, and returns it. */
export function addAction(label, onclick) {
  const element = button(label, onclick);
  byId('actions').append(element);
  return element;
}

/** Shows a message under the video. */
export function tell(sentence) {
  byId('message').textContent = sentence;
}

/** Returns the JSON response of the simulated home or of the agent. Rejects with the reason that a refusal gives. */
export async function ask(url, options) {
  const answer = await fetch(url, options);
  if (answer.ok) return answer.json();
  throw new Error(reasonIn(await answer.text()) ?? `${url} answered ${answer.status}`);
}

/** Asks the agent to stop something that is no longer watched. The request is sent even while the page is being closed. */
export function stop(url) {
  return fetch(url, { keepalive: true });
}

/** Returns the sentence with which the agent explains a refusal, or null. */
export function reasonIn(body) {
  try {
    const { error, reason } = JSON.parse(body);
    return reason ?? error ?? null;
  } catch {
    return null;
  }
}
