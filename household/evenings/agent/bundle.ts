/**
 * Bundles the agent's code into one function, which `program.ts` calls for each run of the agent.
 *
 * Only the modules that take part in an evening are real. A module with a counterpart in `standIns/` is replaced by that.
 * In all others, every function does nothing.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Script } from 'node:vm';
import type { Plugin } from 'esbuild';
import { build } from 'esbuild';

const SOURCE = fileURLToPath(new URL('../../../src', import.meta.url));
const STAND_INS = fileURLToPath(new URL('standIns', import.meta.url));
const ENTRY = fileURLToPath(new URL('entry.ts', import.meta.url));

/** The beginnings of the paths of the real modules. */
const REAL = [
  'agent.ts',
  'config.ts',
  'quit.ts',
  'session/',
  'shell/fake.ts',
  'shell/index.ts',
  'shell/cookies.ts',
  'util/',
  'services/core/',
  'services/media/',
  'services/tuners/',
  'services/viewers/',
  'services/live/',
  'services/multiview/',
  'services/guide/signalScan',
  'services/guide/tunerStream.ts',
  'services/guide/psip',
  'services/notifications/',
  'services/recording/',
  'services/link/backoff.ts',
  'services/link/heartbeat',
  'services/link/tunnel/dispatch.ts',
  'services/link/tunnel/helloAck.ts',
  'services/link/tunnel/links.ts',
  'services/link/tunnel/recordingCommands.ts',
  'services/link/tunnelV2.ts',
  'services/server/localServer/',
];

/** The names that the agent's code finds in place of those of Node.js. */
export const PARAMETERS = [
  ...['module', 'exports', 'require', 'givenOutside', 'process', 'console', 'Date', 'performance'],
  ...['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'setImmediate'],
] as const;

export async function bundleAgent(): Promise<(...parameters: unknown[]) => void> {
  const [exports, standIns] = await Promise.all([readExports(SOURCE), readExports(STAND_INS)]);
  const { outputFiles } = await build({
    entryPoints: [ENTRY],
    bundle: true,
    write: false,
    platform: 'node',
    format: 'cjs',
    packages: 'external',
    logLevel: 'error',
    define: {
      'import.meta.url': '"file:///agent/src/a.js"',
      'import.meta.dirname': '"/agent/src/a/b"',
      'import.meta.filename': '"/agent/src/a.js"',
    },
    plugins: [replaceModules(exports, standIns)],
  });
  const code = `(function (${PARAMETERS.join()}) {${outputFiles[0]?.text}\n})`;
  return new Script(code, { filename: 'agent.js' }).runInThisContext();
}

/** Returns the exported names of every module in a folder, by its path there. */
async function readExports(folder: string): Promise<Map<string, string[]>> {
  const { metafile } = await build({
    entryPoints: [join(folder, '**/*.ts')],
    outdir: folder,
    absWorkingDir: folder,
    write: false,
    format: 'esm',
    metafile: true,
    logLevel: 'error',
  });
  return new Map(
    Object.values(metafile.outputs).map(({ entryPoint = '', exports }) => [entryPoint, exports]),
  );
}

function replaceModules(
  modules: ReadonlyMap<string, string[]>,
  standIns: ReadonlyMap<string, string[]>,
): Plugin {
  for (const name of standIns.keys())
    if (!modules.has(name)) throw new Error(`${name} stands in for a module that does not exist`);
  return {
    name: 'replace modules',
    setup({ onLoad }) {
      onLoad({ filter: /\.ts$/ }, ({ path }) => {
        const name = relative(SOURCE, path);
        const standIn = standIns.get(name);
        if (!modules.has(name) || (standIn === undefined && REAL.some((start) => name.startsWith(start))))
          return;
        const source = readFileSync(path, 'utf8');
        // What a module only passes on comes from another one, which is replaced as well.
        const passedOn = source.match(/^export (type )?\{[^}]*\} from '[^']+';/gm)?.join('\n') ?? '';
        const own = modules.get(name)?.filter((one) => !new RegExp(`\\b${one}\\b`).test(passedOn)) ?? [];
        const lines = own
          .filter((one) => !standIn?.includes(one))
          .map((one) => `export const ${one} = () => ${emptyResult(source, one)};`);
        if (standIn !== undefined) lines.push(`export * from ${JSON.stringify(join(STAND_INS, name))};`);
        return { contents: `${passedOn}\n${lines.join('\n')}`, loader: 'ts', resolveDir: dirname(path) };
      });
    },
  };
}

/** Returns the code of an empty value that has the result type of a function, so that its callers can go on. */
function emptyResult(source: string, name: string): string {
  const [, type = 'void'] = new RegExp(`function ${name}\\b[^]*?\\): ([^]*?) \\{\\n`).exec(source) ?? [];
  if (type.startsWith('Promise<')) return 'Promise.resolve()';
  if (type.endsWith('[]')) return '[]';
  if (type === 'string') return "''";
  return /^[A-Z]\w*$/.test(type) ? '({})' : 'undefined';
}
