// Builds the program into build/: main.cjs with its configuration, the scripts that the program puts into pages, and the page
// root build/ui.
//
// Pages are found by the names of their files below app/ui:
//   NAME.html        a page, served as /NAME.html
//   NAME.entry.ts    a module that a page or another script loads by address, served as /NAME.js (its styles as /NAME.css)
//   NAME.classic.ts  a script that must run before any module, or in a worker, served as /NAME.js in one piece
//   static/          files served as they are
// These addresses are flat and have no hash. Code that several modules share is in /chunks.
import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join, relative, resolve } from 'node:path';
import { build } from 'esbuild';
import sharp from 'sharp';
import { withInstaller } from '../app/ui/home/shipped-installer.mjs';
import { movedPages } from '../app/ui/plain/pages.mjs';
import { buildEyeMask } from './build-eye-mask.mjs';
import { buildFolder } from './build-folder.mjs';
import { pageMedia } from './page-media.mjs';

const root = join(import.meta.dirname, '..');
/** Must be the same as `OLDEST_BROWSER` in app/shell/browser.ts, which refuses older browsers. */
const BROWSER = 'chrome126';
/** A build is made beside the last one and replaces it only when it is complete. So a build that fails changes nothing. */
const out = `${buildFolder}.${process.pid}`;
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
  define: {
    'process.env.NODE_ENV': '"production"',
    'process.env.DAVEDU_PACKAGED': JSON.stringify(process.env.DAVEDU_PACKAGED ?? ''),
    'process.env.DAVEDU_UPDATE_KEY': JSON.stringify(process.env.DAVEDU_UPDATE_KEY ?? ''),
  },
};

async function buildMain() {
  const node = { ...common, minify: false, platform: 'node', target: 'node20', outdir: out, outExtension: { '.js': '.cjs' } };
  const { metafile } = await build({
    ...node,
    sourcemap: 'inline',
    format: 'esm',
    packages: 'external',
    entryPoints: { main: join(root, 'app/main.ts') },
    // Code behind a dynamic import() is loaded only when it is needed, so it doesn't delay the browser's start.
    splitting: true,
    metafile: true,
  });
  // Only ES modules can be split, but Node's loader for them would delay the browser's start. So the pieces become plain scripts.
  await build({
    ...node,
    bundle: false,
    sourcemap: 'linked',
    format: 'cjs',
    define: { 'import.meta.dirname': '__dirname' },
    entryPoints: Object.keys(metafile.outputs).map(file => resolve(file)),
    allowOverwrite: true,
  });
  // An update copies this script beside the installer. It must not need any file of the program that is being replaced.
  await build({
    ...node,
    format: 'cjs',
    define: { ...node.define, 'import.meta.filename': '__filename' },
    entryPoints: { 'install-update': join(root, 'app/updates/restart/install-update.ts') },
  });
  await cp(join(root, 'app/config.json'), join(out, 'config.json'));
  await cp(join(root, 'app/speech/speech.ps1'), join(out, 'speech.ps1'));
  // A packaged program gets only the FFmpeg for its own system (scripts/release/program.ts).
  const videoRuntime = join(root, 'app/video-runtime');
  if (!process.env.DAVEDU_PACKAGED && existsSync(videoRuntime))
    await cp(videoRuntime, join(out, 'video-runtime'), { recursive: true, dereference: true });
  const { name, productName, version, type } = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'));
  await writeFile(join(out, 'package.json'), JSON.stringify({ name, productName, version, type }));
  const icon = await sharp(join(ui, 'static/playful-davedu.svg'), { density: 300 })
    .resize(400, 400, { fit: 'contain', background: '#0000' })
    .extend({ top: 56, bottom: 56, left: 56, right: 56, background: '#0000' })
    .png()
    .toBuffer();
  await writeFile(join(out, 'icon.png'), icon);
}

/** The program puts `isolated` and `page` into every page of its window, and `cashier` into the payment page. */
async function buildStartScripts() {
  await build({
    ...common,
    platform: 'browser',
    target: BROWSER,
    format: 'iife',
    entryPoints: {
      isolated: join(root, 'app/bridges/in-page/isolated.ts'),
      page: join(root, 'app/bridges/in-page/bridges.ts'),
      cashier: join(root, 'app/payments/in-page/cashier.ts'),
    },
    outdir: join(out, 'in-page'),
  });
}

async function buildPages() {
  const target = join(out, 'ui');
  const browser = { ...common, platform: 'browser', target: BROWSER, outdir: target };
  const entry = /\.entry\.tsx?$/;
  const classic = /\.classic\.tsx?$/;
  const modules = flat(await find(entry), entry);
  const classics = flat(await find(classic), classic);
  const pages = await find(/\.html$/);
  for (const name of Object.keys(classics)) if (modules[name]) throw new Error(`${name} is both a module and a classic script`);
  await Promise.all([
    build({
      ...browser,
      entryPoints: modules,
      format: 'esm',
      splitting: true,
      chunkNames: 'chunks/[name]-[hash]',
      metafile: true,
    }).then(({ metafile }) => Promise.all(pages.map(file => writePage(file, target, metafile.outputs)))),
    build({ ...browser, entryPoints: classics, format: 'iife' }),
    ...movedPages.map(([name, html]) => writeFile(join(target, name), html)),
    // One after the other: both write into the same folders, and a copy fails if a folder that it wants to make appears first.
    cp(join(ui, 'static'), target, { recursive: true }).then(() => pageMedia(target)),
    cutMediaEngine(join(target, 'media-runtime')),
    copyFileReaders(target),
    writeApiDescription(target),
  ]);
}

/** Lists in a page all modules that its scripts import, so that the browser fetches them together instead of level by level. */
async function writePage(file, target, outputs) {
  const source = await readFile(file, 'utf8');
  const html = basename(file) === 'home.html' ? withInstaller(source, await siteInstaller()) : source;
  const addressOf = output => `/${relative(target, resolve(output)).replaceAll('\\', '/')}`;
  const byAddress = new Map(Object.entries(outputs).map(([output, { imports }]) => [addressOf(output), imports]));
  const scripts = [...html.matchAll(/<script type="module" src="([^"]+)"/g)].map(([, address]) => address);
  const needed = new Set(scripts);
  for (const address of needed) {
    for (const { path, kind } of byAddress.get(address) ?? []) if (kind === 'import-statement') needed.add(addressOf(path));
  }
  const links = [...needed].slice(new Set(scripts).size).map(address => `<link rel="modulepreload" href="${address}">`);
  await writeFile(
    join(target, basename(file)),
    html.replace('</head>', () => `${links.join('')}</head>`),
  );
}

/** Returns the release record of the installer that the download site offers, or null if DAVEDU_SITE_RELEASE names no file. */
async function siteInstaller() {
  const record = process.env.DAVEDU_SITE_RELEASE;
  return record ? JSON.parse(await readFile(record, 'utf8')) : null;
}

/** The description of the public API comes from the same source as its documentation. */
async function writeApiDescription(target) {
  const entryPoints = [join(ui, 'api-docs/contract/openapi.ts')];
  const { outputFiles } = await build({ ...common, entryPoints, format: 'esm', write: false });
  const { OPENAPI } = await import(`data:text/javascript;base64,${Buffer.from(outputFiles[0].contents).toString('base64')}`);
  await writeFile(join(target, 'openapi.json'), JSON.stringify(OPENAPI, null, 2));
}

/** No page file may be larger than 24 MiB, so the media engine's program is served in four pieces. */
async function cutMediaEngine(target) {
  const source = join(root, 'node_modules/@ffmpeg/core/dist/umd');
  await mkdir(target, { recursive: true });
  const program = await readFile(join(source, 'ffmpeg-core.wasm'));
  const size = Math.ceil(program.length / 4);
  await Promise.all([
    cp(join(source, 'ffmpeg-core.js'), join(target, 'ffmpeg-core.js')),
    ...[0, 1, 2, 3].map(n => writeFile(join(target, `ffmpeg-core.${n}.bin`), program.subarray(n * size, (n + 1) * size))),
  ]);
}

/** The readers of PDF and RAR files. A page fetches them when it first needs them. */
async function copyFileReaders(target) {
  const pdf = join(root, 'node_modules/pdfjs-dist');
  const vendor = join(target, 'chat-vendor');
  await mkdir(vendor, { recursive: true });
  await Promise.all([
    ...['pdf', 'pdf.worker'].map(name => cp(join(pdf, `legacy/build/${name}.min.mjs`), join(vendor, `${name}.js`))),
    ...['cmaps', 'standard_fonts', 'wasm', 'LICENSE'].map(name => cp(join(pdf, name), join(vendor, name), { recursive: true })),
    cp(join(root, 'node_modules/node-unrar-js/esm/js/unrar.wasm'), join(target, 'prompt-import-rar.wasm')),
  ]);
}

export async function buildAll() {
  try {
    await mkdir(join(out, 'ui'), { recursive: true });
    await Promise.all([buildMain(), buildEyeMask(join(out, 'eye-mask-runtime')), buildStartScripts(), buildPages()]);
    await rm(buildFolder, { recursive: true, force: true });
    await rename(out, buildFolder);
  } finally {
    await rm(out, { recursive: true, force: true, maxRetries: 9 });
  }
}

if (import.meta.filename === process.argv[1]) await buildAll();
