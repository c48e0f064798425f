/**
 * Checks the imports in `src/`. A module may import only from its own folder and from those above it in the list of
 * CONTRIBUTING.md. The parts of a module `x.ts` in the folder `x/` may be imported only by `x.ts` and by each other.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const IMPORT = /\b(?:from|import) '(\.[^']+)'|\bimport\('(\.[^']+)'\)/g;

/** The folders and files of `src/` in the order of the list. */
const places = [...readFileSync('CONTRIBUTING.md', 'utf8').matchAll(/^(?:- `(src\/[^`]+)`| {2}- `(\w+)`):/gm)]
  .map(([, path, room]) => path ?? `src/services/${room}/`)
  .filter((path) => path !== 'src/services/');

const placeOf = (file) => places.findIndex((place) => file.startsWith(place));

/** Returns the module whose folder contains the file, if other modules must import that module instead. */
function ownerOf(file, importer) {
  for (let folder = dirname(file); folder.startsWith('src/'); folder = dirname(folder)) {
    const owner = `${folder}.ts`;
    if (existsSync(owner) && importer !== owner && !importer.startsWith(`${folder}/`)) return owner;
  }
  return null;
}

function faultOf(importer, imported) {
  if (placeOf(imported) > placeOf(importer))
    return `${places[placeOf(imported)]} comes after ${places[placeOf(importer)]} in the list of CONTRIBUTING.md`;
  const owner = ownerOf(imported, importer);
  return owner && `import ${owner} instead, or move the file out of the folder`;
}

const files = readdirSync('src', { recursive: true })
  .map((name) => `src/${name}`)
  .filter((name) => name.endsWith('.ts'));

const faults = files.flatMap((file) => {
  if (placeOf(file) === -1) return [`${file}: its folder is missing in the list of CONTRIBUTING.md`];
  return [...readFileSync(file, 'utf8').matchAll(IMPORT)].flatMap(([, named, loaded]) => {
    const imported = join(dirname(file), named ?? loaded).replace(/\.js$/, '.ts');
    const fault = faultOf(file, imported);
    return fault ? [`${file} imports ${imported}: ${fault}`] : [];
  });
});
if (faults.length > 0) {
  console.error(faults.join('\n'));
  process.exitCode = 1;
}
