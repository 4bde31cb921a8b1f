/** Puts an installer and its signed release record into a web root. An operator then publishes the record. */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  type AppRelease,
  type AppUpdateDelta,
  compareVersions,
  installerName,
  isVersion,
  MAX_DELTAS,
  packagePath,
  type UpdateMode,
  UPDATE_PATHS,
} from '../../app/rules/releases.ts';
import { type InstallerRelease, packageUrl, signingBytes, verifyAppSignature } from '../../app/updates/installer/app-release.ts';
import { verifyDelta } from '../../app/updates/installer/delta-plan.ts';
import { hash } from '../../app/updates/pages/ui-update-core.ts';
import { makeDelta } from './delta.ts';
import type { Signer } from './keys.ts';

interface PublishOptions {
  webRoot: string;
  installer: Buffer;
  version: string;
  notes: string;
  updateMode: UpdateMode;
  cloudOrigin: string;
  /** The cloud, or one of the hosts that serve installers for it. */
  downloadOrigin: string;
  key: Signer;
}

/** The newest installers in the web root that are older than `version`: most users have one of them. */
async function earlierInstallers(webRoot: string, version: string) {
  const releases = join(webRoot, 'releases');
  const versions = (await readdir(releases).catch(() => [])).filter(
    name => isVersion(name) && compareVersions(name, version) < 0,
  );
  const newest = versions.sort(compareVersions).reverse().slice(0, MAX_DELTAS);
  const found: { version: string; file: string }[] = [];
  for (const earlier of newest) {
    // The record says which of several attempts at a version was published.
    const { sha256 } = JSON.parse(await readFile(join(releases, earlier, 'release.json'), 'utf8')) as InstallerRelease;
    found.push({ version: earlier, file: join(releases, earlier, sha256, installerName(earlier)) });
  }
  return found;
}

async function write(webRoot: string, path: string, bytes: Buffer): Promise<void> {
  const file = join(webRoot, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, bytes);
}

export async function publishInstaller(options: PublishOptions): Promise<AppRelease & InstallerRelease> {
  const { webRoot, installer, version, key } = options;
  const facts = { version, sha256: hash(installer), bytes: installer.length };
  const unsigned: InstallerRelease = {
    ...facts,
    notes: options.notes,
    downloadUrl: options.downloadOrigin + packagePath(facts),
    size: `${Math.ceil(installer.length / 1e6)} MB`,
    updateMode: options.updateMode,
    required: options.updateMode !== 'optional',
  };
  packageUrl(unsigned, options.cloudOrigin);
  const signed = { ...unsigned, signature: key.sign(issuedAt => signingBytes(unsigned, issuedAt)) };
  const deltas: AppUpdateDelta[] = [];
  for (const base of await earlierInstallers(webRoot, version)) {
    const made = makeDelta({ version: base.version, installer: await readFile(base.file) }, unsigned, installer, key);
    try {
      verifyDelta(unsigned, made.delta, key.publicKey);
    } catch {
      continue; // the delta saves too little
    }
    await write(webRoot, UPDATE_PATHS.deltaPlan(made.delta.sha256), made.file);
    deltas.push(made.delta);
  }
  const release = { ...signed, deltas };
  verifyAppSignature(release, key.publicKey);
  await write(webRoot, packagePath(facts), installer);
  await write(webRoot, `releases/${version}/release.json`, Buffer.from(`${JSON.stringify(release, null, 2)}\n`));
  return release;
}
