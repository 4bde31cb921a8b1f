// Finds the prompts in a text file, or in a ZIP or RAR archive. Nothing in an archive is run or written to disk. The number and
// size of its files and the depth of nested archives are limited.
import { createExtractorFromData } from 'node-unrar-js';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { decodeImportText, type PromptCandidate, promptTextCandidates } from '../../../rules/prompt-files.ts';
import { PACKAGE_LIMITS } from '../../../rules/skill-package.ts';
import { addedByMacOs, foldPath, packagePath, readZip } from '../../../rules/zip.ts';

interface Entry {
  path: string;
  data: Uint8Array;
}

/** Loads the WebAssembly program of the RAR reader. */
type RarDecoder = () => Promise<ArrayBuffer>;

const FILE_LIMIT = 33 * 1024 * 1024;
const MAX_DEPTH = 3;
const MAX_RAR_HEADERS = 1024;
const TEXT_NAME =
  /\.(?:md|markdown|txt|text|jsonc?|jsonl|ndjson|ya?ml|toml|xml|[ct]sv|prompt|skill|html?|ini|log|srt|vtt|js|ts|py|css|sql)$/i;
const ARCHIVE_NAME = /\.(?:zip|rar)$/i;
const SKILL_ENTRY = /(?:^|\/ ?)SKILL\.md$/i;

const RAR_UNREADABLE = 'RAR 读取失败，文件可能损坏或压缩方式不兼容';

const startsWith = (data: Uint8Array, mark: number[]) => mark.every((byte, at) => data[at] === byte);
const rarPath = (name: string) => packagePath(name.replaceAll('\\', '/').replace(/\/$/, ''));

async function readRar(data: Uint8Array, decoder: RarDecoder): Promise<Entry[]> {
  const archive = await createExtractorFromData({ wasmBinary: await decoder(), data: data.slice().buffer });
  const { arcHeader, fileHeaders } = archive.getFileList();
  if (arcHeader.flags.volume || arcHeader.flags.headerEncrypted) throw new Failure('暂不支持分卷或加密 RAR，请解压后选择提示词');
  const headers = [];
  for (const header of fileHeaders) if (headers.push(header) > MAX_RAR_HEADERS) throw new Failure('压缩包文件过多');

  const seen = new Set<string>();
  let total = 0;
  for (const { name, flags, unpSize } of headers) {
    const folded = foldPath(rarPath(name));
    if (seen.has(folded)) throw new Failure('压缩包存在重复路径');
    seen.add(folded);
    if (flags.encrypted) throw new Failure('暂不支持加密 RAR，请解压后选择提示词');
    total += unpSize;
    if (unpSize > PACKAGE_LIMITS.file || total > PACKAGE_LIMITS.total) throw new Failure('压缩包解压大小超过限制');
  }

  const { files } = archive.extract({
    files: ({ name, flags }) => !flags.directory && (TEXT_NAME.test(name) || ARCHIVE_NAME.test(name)),
  });
  try {
    return Array.from(files, ({ fileHeader, extraction }) => {
      if (extraction?.length !== fileHeader.unpSize) throw new Failure('RAR 内容长度校验失败');
      return { path: rarPath(fileHeader.name), data: extraction };
    });
  } catch (error) {
    // The reader throws a TypeError for a link, because a link has no data.
    throw error instanceof TypeError ? new Failure(RAR_UNREADABLE, { cause: error }) : error;
  }
}

/** `spent` is one running total for the whole file: nested archives can't multiply the limits. */
async function unpack(file: Entry, decoder: RarDecoder, depth = 0, spent = { files: 0, bytes: 0 }): Promise<Entry[]> {
  const isRar = startsWith(file.data, [0x52, 0x61, 0x72, 0x21]) || /\.rar$/i.test(file.path);
  // A text can begin with the letters "PK", too. In a ZIP file, one of these bytes follows them.
  const isZip = startsWith(file.data, [0x50, 0x4b]) && [3, 5, 7].includes(file.data[2] ?? 0);
  if (!isRar && !isZip && !/\.zip$/i.test(file.path)) return [file];
  if (depth >= MAX_DEPTH) throw new Failure('压缩包嵌套过深，请先解压后选择提示词');
  const packed = isRar ? await readRar(file.data, decoder) : await readZip(file.data);
  const entries = packed.filter(entry => !addedByMacOs(entry.path));
  spent.files += entries.length;
  for (const entry of packed) spent.bytes += entry.data.length;
  if (spent.files > PACKAGE_LIMITS.files || spent.bytes > PACKAGE_LIMITS.total)
    throw new Failure('压缩包累计文件数或解压大小超过限制');

  const found: Entry[] = [];
  for (const entry of entries) {
    if (!ARCHIVE_NAME.test(entry.path)) found.push(entry);
    else
      for (const { path, data } of await unpack(entry, decoder, depth + 1, spent))
        found.push({ path: `${entry.path} / ${path}`, data });
  }
  return found;
}

export async function promptsInFile(file: File, decoder: RarDecoder): Promise<PromptCandidate[]> {
  if (file.size > FILE_LIMIT) throw new Failure('提示词文件最多 33 MiB');
  const entries = await unpack({ path: file.name, data: new Uint8Array(await file.arrayBuffer()) }, decoder);
  if (entries.length > PACKAGE_LIMITS.files) throw new Failure('压缩包文件超过 512 个');
  const wasArchive = entries.length !== 1 || entries[0]?.path !== file.name || ARCHIVE_NAME.test(file.name);
  const skills = entries.filter(entry => SKILL_ENTRY.test(entry.path));
  const chosen = skills.length ? skills : entries.filter(entry => !wasArchive || TEXT_NAME.test(entry.path));
  if (!chosen.length) throw new Failure('压缩包中没有可读取的文字提示词');
  return chosen.flatMap(({ path, data }) => promptTextCandidates(decodeImportText(data), path));
}

/** The RAR reader's own errors have a `reason`, and a message that isn't meant for users. */
export function unpackFailureText(error: unknown): string {
  const reason = error instanceof Error && 'reason' in error ? String(error.reason) : '';
  if (!reason) return messageOf(error, '提示词文件读取失败');
  return /password/i.test(reason) ? 'RAR 已加密，请解压后选择提示词' : RAR_UNREADABLE;
}
