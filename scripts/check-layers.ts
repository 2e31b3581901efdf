/** Fails on an import against the layer order, and on a package used outside the layer that is meant to hide it. */
import { readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';

const SHOP_AREAS = `events.ts settings diagnostics identity tax stock customers catalog orders scheduling floor
  drawer billing selling kitchen expenses payroll purchasing reports closing setup`.split(/\s+/);

/** Lowest first. A file imports only from its own layer and those before it. */
const LAYERS = [
  ...['rules', 'print', 'platform', 'db'],
  ...SHOP_AREAS.map((area) => `shop/${area}`),
  ...['printers', 'backup', 'reads', 'links', 'api', 'app', 'desktop', 'server.ts'],
];

/**
 * `name` is tested against the import as written, `allowed` against the importing file's path
 * below `src/`.
 */
const PACKAGE_RULES = [
  { name: /^electron(-updater)?$/, allowed: /^desktop\//, why: 'only desktop/ knows Electron' },
  { name: /^express/, allowed: /^(api|app)\//, why: 'only api/ knows Express' },
  {
    name: /^(better-sqlite3|node:(fs|net|http|child_process|os).*)$/,
    allowed: /^(?!rules\/|print\/)|\.test\.ts$/,
    why: 'rules/ and print/ are pure',
  },
];

function layerOf(path: string): number {
  // The position is the rank: `rules/` is 0 and `db/` is 3. The added slash keeps `db` from
  // matching a folder such as `dbx/`, and the equality admits layers that are single files. -1
  // means no layer.
  return LAYERS.findIndex((layer) => path === layer || path.startsWith(`${layer}/`));
}

function importsOf(file: string): string[] {
  const source = readFileSync(`src/${file}`, 'utf8');
  // Searches the text instead of parsing it, so it relies on single quotes and on a literal path,
  // also in `import()`.
  return [...source.matchAll(/(?:\bfrom |\bimport\(|^import )'([^']+)'/gm)].map((match) => match[1] ?? '');
}

function faultsOf(file: string): string[] {
  // Stops here, because a rank of -1 would make every import look like one from above.
  if (layerOf(file) < 0) return ['belongs to no layer'];
  return importsOf(file).flatMap((name) => {
    if (!name.startsWith('.')) {
      const broken = PACKAGE_RULES.filter((rule) => rule.name.test(name) && !rule.allowed.test(file));
      return broken.map((rule) => `imports ${name}, but ${rule.why}`);
    }
    const target = posix.join(posix.dirname(file), name);
    // Equal ranks pass, so files of one layer may import each other. `db/a.ts` importing
    // `../api/b.ts` is a fault.
    return layerOf(target) > layerOf(file) ? [`imports ${target}, which lies above it`] : [];
  });
}

const faults = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => /\.c?ts$/.test(file))
  .flatMap((file) => faultsOf(file).map((fault) => `src/${file} ${fault}`));

for (const fault of faults) console.error(fault);
// Set instead of calling `process.exit`, so that pending error output can still be written.
process.exitCode = faults.length > 0 ? 1 : 0;
