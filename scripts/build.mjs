// Builds the program into build/: main.js with its configuration, and the page root build/ui.
//
// Pages are found by the names of their files below app/ui:
//   NAME.html        a page, served as /NAME.html
//   NAME.entry.ts    a module a page or another script loads by address, served as /NAME.js (its styles as /NAME.css)
//   NAME.classic.ts  a script that must run before any module, or in a worker, served as /NAME.js in one piece
//   static/          files served as they are
// Addresses are flat and never carry a hash; code that several modules share lies in /chunks.
import { cp, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');
const out = process.env.DAVEDU_BUILD_DIR || join(root, 'build');
const ui = join(root, 'app/ui');

const find = async ending =>
  (await readdir(ui, { recursive: true }))
    .filter(file => ending.test(file))
    .sort()
    .map(file => join(ui, file));

/** Maps the entries to flat names and refuses two of the same name: the later would silently replace the first. */
const flat = (files, ending) => {
  const entries = {};
  for (const file of files) {
    const name = basename(file).replace(ending, '');
    if (entries[name]) throw new Error(`Two pages' files would be served as ${name}: ${entries[name]} and ${file}`);
    entries[name] = file;
  }
  return entries;
};

const common = {
  bundle: true,
  minify: true,
  charset: 'utf8',
  legalComments: 'none',
  logLevel: 'warning',
  jsx: 'automatic',
  jsxImportSource: 'preact',
  loader: { '.svg': 'text' },
  define: { 'process.env.NODE_ENV': '"production"' },
};

async function buildMain() {
  await build({
    ...common,
    minify: false,
    sourcemap: 'linked',
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    entryPoints: { main: join(root, 'app/main.ts') },
    outdir: out,
  });
  await cp(join(root, 'app/config.json'), join(out, 'config.json'));
}

async function buildPages() {
  const target = join(out, 'ui');
  const browser = { ...common, platform: 'browser', target: 'chrome120', outdir: target };
  const entry = /\.entry\.tsx?$/;
  const classic = /\.classic\.tsx?$/;
  const modules = flat(await find(entry), entry);
  const classics = flat(await find(classic), classic);
  for (const name of Object.keys(classics)) if (modules[name]) throw new Error(`${name} is both a module and a classic script`);
  await Promise.all([
    build({ ...browser, entryPoints: modules, format: 'esm', splitting: true, chunkNames: 'chunks/[name]-[hash]' }),
    build({ ...browser, entryPoints: classics, format: 'iife' }),
    ...(await find(/\.html$/)).map(file => cp(file, join(target, basename(file)))),
    cp(join(ui, 'static'), target, { recursive: true }),
    cutMediaEngine(join(target, 'media-runtime')),
  ]);
}

/** No page file may be larger than 24 MiB, so the media engine's program is served in four pieces. */
async function cutMediaEngine(target) {
  const source = join(root, 'node_modules/@ffmpeg/core/dist/esm');
  await mkdir(target, { recursive: true });
  const program = await readFile(join(source, 'ffmpeg-core.wasm'));
  const size = Math.ceil(program.length / 4);
  await Promise.all([
    cp(join(source, 'ffmpeg-core.js'), join(target, 'ffmpeg-core.js')),
    ...[0, 1, 2, 3].map(n => writeFile(join(target, `ffmpeg-core.${n}.bin`), program.subarray(n * size, (n + 1) * size))),
  ]);
}

export async function buildAll() {
  await rm(out, { recursive: true, force: true });
  await mkdir(join(out, 'ui'), { recursive: true });
  await Promise.all([buildMain(), buildPages()]);
}

if (import.meta.filename === process.argv[1]) await buildAll();
