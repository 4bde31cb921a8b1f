// The file of a project package: a magic word, the length of a JSON header, the header, then all media back to back. Every chunk
// of every file has its hash in the header.
// No screen uses this module. Only tests and other unused modules import it.
import { sha256 } from '../../../../rules/bytes.ts';
import { parseJson, objectOf, own, stringOf } from '../../../../rules/records.ts';
import type { PackageMetadata } from '../package-cache.ts';
import { demand, itemsOf, type ProjectBackup, validateBackup } from './backup.ts';
import { MAX_ENTRIES, type ProjectPackage, validatePackageMedia } from './package-media.ts';

const MAGIC = 'DAVEDU03';
const FORMAT = 'davedu-project-package';
const PREFIX_SIZE = 12;
const LARGEST_HEADER = 32 * 1024 * 1024;
const CHUNK_SIZE = 8 * 1024 * 1024;
const ENTRY_NAME = /^[a-z]+\/[\w.-]{1,160}$/;

export type Progress = (text: string) => void;

async function* chunksOf(file: Blob): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  for (let at = 0; at < file.size; at += CHUNK_SIZE) yield new Uint8Array(await file.slice(at, at + CHUNK_SIZE).arrayBuffer());
}

export async function encodeProjectPackage(
  backup: ProjectBackup,
  files: readonly { name: string; blob: Blob }[],
  metadata: PackageMetadata,
  progress: Progress = () => {},
): Promise<Blob> {
  // Check this now: otherwise the package would be written, but refused when the user needs it.
  demand(files.length <= MAX_ENTRIES, '媒体目录无效');
  const entries = [];
  let offset = 0;
  for (const { name, blob } of files) {
    demand(blob.size, `项目包含空媒体：${name}`);
    const hashes: string[] = [];
    for await (const chunk of chunksOf(blob)) hashes.push(await sha256(chunk));
    entries.push({ name, type: blob.type, size: blob.size, offset, hashes });
    offset += blob.size;
    progress(`校验媒体 ${entries.length} / ${files.length}`);
  }
  const header = new TextEncoder().encode(JSON.stringify({ format: FORMAT, version: 3, backup, metadata, entries }));
  demand(header.length <= LARGEST_HEADER, '项目资料超过 32 MB，请按项目拆分');
  const length = new DataView(new ArrayBuffer(4));
  length.setUint32(0, header.length, true);
  return new Blob([MAGIC, length, header, ...files.map(({ blob }) => blob)], { type: 'application/x-davedu-project' });
}

/** Checks the hashes and returns a copy, which stays readable when the package file is moved. */
async function verifiedCopy(bytes: Blob, name: string, type: string, hashes: readonly unknown[]): Promise<Blob> {
  const chunks: Blob[] = [];
  for await (const chunk of chunksOf(bytes)) {
    demand((await sha256(chunk)) === hashes[chunks.length], `媒体校验失败：${name}`);
    chunks.push(new Blob([chunk]));
  }
  return new Blob(chunks, { type });
}

export async function decodeProjectPackage(
  file: Blob,
  owner: string,
  project: string,
  progress: Progress = () => {},
): Promise<ProjectPackage> {
  demand(file.size >= PREFIX_SIZE, '项目包不完整');
  demand((await file.slice(0, MAGIC.length).text()) === MAGIC, '不是有效的Davedu项目包');
  const length = new DataView(await file.slice(MAGIC.length, PREFIX_SIZE).arrayBuffer()).getUint32(0, true);
  const start = PREFIX_SIZE + length;
  const damagedHeader = '项目包目录损坏';
  demand(length >= 2 && length <= LARGEST_HEADER && start <= file.size, damagedHeader);
  const header = objectOf(parseJson(await file.slice(PREFIX_SIZE, start).text(), damagedHeader));
  demand(header.version === 3 && header.format === FORMAT, '项目包版本不受支持');
  const backup = validateBackup(header.backup, owner, project);
  const entries = itemsOf(header.entries, '媒体目录无效', MAX_ENTRIES);
  const damaged = '项目包媒体目录损坏或重复';
  const files: Record<string, Blob> = {};
  let at = start;
  for (const [index, { name, type, size, offset, hashes }] of entries.entries()) {
    demand(typeof name === 'string' && ENTRY_NAME.test(name) && !own(files, name) && offset === at - start, damaged);
    demand(typeof size === 'number' && Number.isInteger(size) && size > 0 && at + size <= file.size, damaged);
    demand(Array.isArray(hashes) && hashes.length === Math.ceil(size / CHUNK_SIZE), damaged);
    files[name] = await verifiedCopy(file.slice(at, at + size), name, stringOf(type), hashes);
    at += size;
    progress(`验证媒体 ${index + 1} / ${entries.length}`);
  }
  demand(at === file.size, '项目包长度不一致');
  return validatePackageMedia({ backup, metadata: header.metadata ?? {}, files }, owner, project);
}
