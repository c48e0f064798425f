/** The device's web page about one of its tuners. */
import type { BoxChannel } from './channels.js';

export function tunerPage(channel: BoxChannel | undefined): string {
  const rows = {
    'Virtual Channel': channel && `${channel.number} ${channel.name}`,
    Frequency: channel && `${(channel.frequencyHz / 1e6).toFixed(3)} MHz`,
    'Program Number': channel && '1',
    'Modulation Lock': channel && (channel.programme === 'hevc' ? 'atsc3' : '8vsb'),
    'Signal Strength': channel && '92%',
  };
  const cells = Object.entries(rows).map(
    ([label, value]) => `<tr><td>${label.replace(' ', '&nbsp;')}</td><td>${value ?? 'none'}</td></tr>`,
  );
  return `<!DOCTYPE html><html><body><table>\n${cells.join('\n')}\n</table></body></html>\n`;
}
