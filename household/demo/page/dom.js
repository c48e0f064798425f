/** Small helpers for the modules of this page. */
export const byId = (id) => document.getElementById(id);

/** Adds a list with a title on the left side, and returns its element. */
export function addList(title) {
  const heading = document.createElement('h2');
  heading.textContent = title;
  const list = document.createElement('div');
  byId('lists').append(heading, list);
  return list;
}

export function button(label, onclick) {
  const element = document.createElement('button');
  element.type = 'button';
  element.textContent = label;
  element.onclick = onclick;
  return element;
}

/** Shows a message under the video. */
export function tell(sentence) {
  byId('message').textContent = sentence;
}

/** Returns the JSON response of the simulated home or of the agent. */
export async function ask(url, options) {
  const answer = await fetch(url, options);
  if (!answer.ok) throw new Error(`${url} answered ${answer.status}`);
  return answer.json();
}
