// A small publisher of pages, a cloud that serves them, and an installed program, for tests.
import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { REQUIRED_PAGE_FILES } from '../../rules/page-files.ts';
import { UPDATE_PATHS } from '../../rules/releases.ts';
import { BUNDLED_MANIFEST, contentId, hash } from './ui-update-core.ts';
import { type SignedManifest, signingBytes } from './ui-update-signature.ts';

export const ORIGIN = 'https://cloud.test';

/**
 * `files` maps each name to its text, and the manifest holds the hash and size of the same texts.
 */
export interface Bundle {
  manifest: SignedManifest;
  files: Record<string, string>;
}

/**
 * Each call has its own key and its own temporary folder, so a bundle of one publisher fails with
 * the `verificationKey` of another. The caller removes `folder`.
 */
export function publishing(runtime: string) {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  // Each text contains its file's name, so different files get different hashes and thus different
  // contents in the cloud.
  const installed = Object.fromEntries(REQUIRED_PAGE_FILES.map(name => [name, `installed ${name}`]));

  /** The installed pages with some changes. */
  const bundle = (changes: Record<string, string>, issuedAt: number, madeFor = runtime): Bundle => {
    const files = { ...installed, ...changes };
    // The spread puts added names last. Sorting makes the order independent of how the changes
    // were passed.
    const names = Object.keys(files).sort() as (keyof typeof files)[];
    // The size counts UTF-8 bytes, not characters: a text of one Chinese character has length 1
    // but size 3.
    const entries = names.map(name => [name, { sha256: hash(files[name]!), size: Buffer.byteLength(files[name]!) }]);
    const content = { schema: 1 as const, runtime: madeFor, files: Object.fromEntries(entries) };
    // The id is computed from the content alone and has to be in place before `signingBytes` gets
    // the manifest.
    const manifest = { ...content, id: contentId(content) };
    const value = sign(null, signingBytes(manifest, issuedAt), privateKey).toString('base64');
    return { manifest: { ...manifest, signature: { algorithm: 'Ed25519', issuedAt, value } }, files };
  };

  const folder = mkdtempSync(join(tmpdir(), 'pages-'));
  const bundledRoot = join(folder, 'ui');
  // Installing again overwrites files of the same name and leaves the others. Only `bundledRoot`
  // itself is created, so a name with a subfolder needs that folder to exist.
  const install = ({ manifest, files }: Bundle) => {
    mkdirSync(bundledRoot, { recursive: true });
    for (const [name, text] of Object.entries(files)) writeFileSync(join(bundledRoot, name), text);
    writeFileSync(join(bundledRoot, BUNDLED_MANIFEST), JSON.stringify(manifest));
  };
  install(bundle({}, 10));

  const asked: string[] = [];
  const cloud = {
    asked,
    published: null as Bundle | null,
    /** Replaces the cloud's answer if it returns one. */
    instead: (_path: string): Response | undefined => undefined,
    async fetch({ url }: Request): Promise<Response> {
      const path = new URL(url).pathname;
      asked.push(path);
      // While nothing is published, `manifest` is undefined and `files` is empty, so both kinds of
      // path end as 404.
      const { manifest, files = {} } = cloud.published ?? {};
      // Objects are found by the hash of their text, so files with equal texts share one path, and
      // only the texts of the current bundle are served.
      const found = Object.values(files).find(text => path === UPDATE_PATHS.object(hash(text)));
      const body = path === UPDATE_PATHS.manifest ? JSON.stringify(manifest) : found;
      // The request is already in `asked` when `instead` replaces the answer. The comparison with
      // undefined lets an empty file be served with 200.
      return cloud.instead(path) ?? new Response(body, { status: body === undefined ? 404 : 200 });
    },
  };
  const verificationKey = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  return { folder, bundledRoot, bundle, install, cloud, verificationKey };
}
