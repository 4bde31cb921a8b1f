/*
 * Builds a small executable with resedit, writes it to a temporary folder and checks what
 * `readProductVersion` finds in the real bytes.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NtExecutable, NtExecutableResource, Resource } from 'resedit';
import { expect, it } from 'vitest';
import { readProductVersion } from './product-version.ts';

it('reads the version that Windows would show', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'version-'));
  const file = join(folder, 'program.exe');
  const program = NtExecutable.createEmpty(false, false);
  // Each call changes the same `program` and overwrites the same file, so the calls must be
  // awaited one after the other.
  const versionOf = async (versions: Record<string, string>) => {
    const resources = NtExecutableResource.from(program);
    const info = Resource.VersionInfo.createEmpty();
    info.setStringValues({ lang: 2052, codepage: 1200 }, { CompanyName: '公司', ...versions });
    info.outputToResourceEntries(resources.entries);
    resources.outputResource(program);
    await writeFile(file, Buffer.from(program.generate()));
    return readProductVersion(file);
  };
  // `FileVersion` must not serve as a fallback: without `ProductVersion` the result is empty.
  expect(await versionOf({ FileVersion: '9.9.9' })).toBe('');
  expect(await versionOf({ FileVersion: '9.9.9', ProductVersion: '2.13.0.0' })).toBe('2.13.0.0');
  await rm(folder, { recursive: true });
});
