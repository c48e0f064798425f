/** Lets launchd on macOS start the agent at login, and again after a crash or an update. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { appHome } from '../../config.js';
import { writeFileAtomic } from '../../util/atomicFile.js';
import { orNull } from '../../util/orNull.js';
import { runTool } from './runTool.js';

export const LABEL = 'com.trevik.agent';
/** Tells the agent that launchd has started it. All other variables in the file belong to the user. */
export const OWNED_ENV_KEY = 'TREVIK_LAUNCHD';

const LAUNCHCTL_LIMIT_MS = 10_000;
const ENTITIES = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" };

/** Writes the job's file, and loads the job unless launchd already has it. Never rejects. */
export async function ensureLaunchdSupervision(execPath: string): Promise<void> {
  try {
    const file = join(appHome(), 'Library', 'LaunchAgents', `${LABEL}.plist`);
    if (refreshPlistFile(file, execPath)) console.log(`[launchd] wrote ${file}`);
    const uid = process.getuid?.();
    if (uid === undefined) return;
    const domain = `gui/${uid}`;
    const job = await runTool('launchctl', ['print', `${domain}/${LABEL}`], LAUNCHCTL_LIMIT_MS);
    if (job.status === 0) return; // launchd reads the file again at the next login; loading it now would end this process
    const { status } = await runTool('launchctl', ['bootstrap', domain, file], LAUNCHCTL_LIMIT_MS);
    console.log(`[launchd] bootstrap ${domain} → ${status === 0 ? 'ok' : `exit ${status}`}`);
  } catch (error) {
    console.warn('[launchd] supervision install failed', error);
  }
}

/** Returns true when the file had to be written. */
export function refreshPlistFile(plistPath: string, execPath: string): boolean {
  const current = orNull(() => readFileSync(plistPath, 'utf8'));
  const wanted = plistContent(execPath, preservedEnvEntries(current));
  if (current === wanted) return false;
  writeFileAtomic(plistPath, wanted, { durable: true });
  return true;
}

/** Returns the names and values of the user's variables in the file, sorted by name. */
export function preservedEnvEntries(current: string | null): [string, string][] {
  const block = /<key>EnvironmentVariables<\/key>\s*<dict>(.*?)<\/dict>/s.exec(current ?? '')?.[1] ?? '';
  const entries = new Map<string, string>();
  for (const [, name = '', value = ''] of block.matchAll(/<key>([^<]*)<\/key>\s*<string>([^<]*)<\/string>/g))
    entries.set(xmlUnescape(name).trim(), xmlUnescape(value));
  entries.delete('');
  entries.delete(OWNED_ENV_KEY);
  return [...entries].sort(([a], [b]) => (a < b ? -1 : 1));
}

export function plistContent(execPath: string, preserved: [string, string][] = []): string {
  const environment = [[OWNED_ENV_KEY, '1'], ...preserved].map(
    ([name = '', value = '']) => `<key>${xmlEscape(name)}</key><string>${xmlEscape(value)}</string>`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key><string>${LABEL}</string>
  <key>ProgramArguments</key>
  <array><string>${xmlEscape(execPath)}</string></array>
  <key>RunAtLoad</key><true/>
  <key>KeepAlive</key><dict><key>SuccessfulExit</key><false/></dict>
  <key>ProcessType</key><string>Interactive</string>
  <key>EnvironmentVariables</key>
  <dict>${environment.join('')}</dict>
</dict>
</plist>
`;
}

function xmlEscape(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

function xmlUnescape(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot|apos);/g, (entity) => ENTITIES[entity as keyof typeof ENTITIES]);
}
