/** Signed page bundles: the one that a program brings along, and the one that the cloud publishes. */
import { access, copyFile, mkdir, readdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  BUNDLED_MANIFEST,
  contentId,
  hash,
  runtimeFingerprint,
  validateManifest,
} from '../../app/updates/pages/ui-update-core.ts';
import { signingBytes } from '../../app/updates/pages/ui-update-signature.ts';
import { DEMO_MEDIA_FOLDER } from '../../app/rules/page-files.ts';
import { type PageBundleManifest, UPDATE_PATHS } from '../../app/rules/releases.ts';
import type { Signer } from './keys.ts';

/** Signs the page folder `ui` of a built program for exactly that program, and writes the manifest into the folder. */
export async function signPages(program: string, key: Signer): Promise<PageBundleManifest> {
  const folder = join(program, 'ui');
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const names = entries
    .filter(entry => entry.isFile())
    .map(entry =>
      join(entry.parentPath, entry.name)
        .slice(folder.length + 1)
        .replaceAll('\\', '/'),
    )
    .filter(name => name !== BUNDLED_MANIFEST && !name.startsWith(DEMO_MEDIA_FOLDER))
    .sort();
  const files: PageBundleManifest['files'] = {};
  for (const name of names) {
    const bytes = await readFile(join(folder, name));
    files[name] = { sha256: hash(bytes), size: bytes.length };
  }
  const content = { schema: 1 as const, runtime: await runtimeFingerprint(program, process.version), files };
  const manifest = validateManifest({ ...content, id: contentId(content) });
  const signed = { ...manifest, signature: key.sign(issuedAt => signingBytes(manifest, issuedAt)) };
  await writeFile(join(folder, BUNDLED_MANIFEST), JSON.stringify(signed));
  return signed;
}

/** Publishes signed pages in a web root. Files of earlier bundles stay, because some programs may still be downloading them. */
export async function publishPages(program: string, manifest: PageBundleManifest, webRoot: string): Promise<void> {
  for (const [name, { sha256 }] of Object.entries(manifest.files)) {
    const target = join(webRoot, UPDATE_PATHS.object(sha256));
    const there = await access(target).then(
      () => true,
      () => false,
    );
    if (there) continue;
    await mkdir(join(target, '..'), { recursive: true });
    await copyFile(join(program, 'ui', name), `${target}.part`);
    await rename(`${target}.part`, target);
  }
  const target = join(webRoot, UPDATE_PATHS.manifest);
  await writeFile(`${target}.part`, JSON.stringify(manifest));
  await rename(`${target}.part`, target);
}
