/** Finds the shortest evening that still shows a fault, and writes it down. */
import type { Evening } from './evening.js';
import { play } from './play.js';

const LINE_WIDTH = 110;

/** Leaves out every event that the fault does not need, and then rounds the times. */
export async function shorten(evening: Evening, what: string): Promise<Evening> {
  let shortest = evening;
  /** Keeps a simpler evening if it shows the same fault. */
  const keep = async (events: object[]) => {
    const simpler = { ...shortest, events } as Evening;
    const isSame = (await play(simpler)).some((fault) => fault.what === what);
    if (isSame) shortest = simpler;
    return isSame;
  };
  for (let count = 0; count !== shortest.events.length; ) {
    count = shortest.events.length;
    for (let index = count - 1; index >= 0; index -= 1) await keep(shortest.events.toSpliced(index, 1));
  }
  for (const index of shortest.events.keys())
    for (const digits of [0, 1, 2, 3]) {
      const event = shortest.events[index] ?? {};
      if (await keep(shortest.events.with(index, rounded(event, digits) as never))) break;
    }
  return shortest;
}

function rounded(event: object, digits: number): object {
  return Object.fromEntries(
    Object.entries(event).map(([name, value]) => [
      name,
      typeof value === 'number' ? Number(value.toFixed(digits)) : value,
    ]),
  );
}

/** Returns the evening as JSON, in the form that this project's formatter would give it. */
export function writeEvening({ kind, tuners, dice, events }: Evening): string {
  const lines = events.map((event) => {
    const members = Object.entries(event).map(([name, value]) => `"${name}": ${JSON.stringify(value)}`);
    const line = `    { ${members.join(', ')} }`;
    return line.length < LINE_WIDTH ? line : `    {\n      ${members.join(',\n      ')}\n    }`;
  });
  const head = `  "kind": "${kind}",\n  "tuners": ${tuners},\n  "dice": ${dice},\n`;
  return `{\n${head}  "events": [\n${lines.join(',\n')}\n  ]\n}\n`;
}
