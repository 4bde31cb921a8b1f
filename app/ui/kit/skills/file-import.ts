// Turns a chosen file or folder into a Skill's text or a package. A file that is neither, such as a PDF or a picture, is kept
// unchanged, with a note that the user completes.
import { Failure, messageOf } from '../../../rules/failure.ts';
import {
  decodeMarkedText,
  encodeBytes,
  hasControlCharacters,
  NO_SKILL_TEXTS,
  PACKAGE_LIMITS,
  packageFromFiles,
  readSkillZip,
  type SkillPackage,
} from '../../../rules/skill-package.ts';
import { assertArchiveSize } from '../../../rules/zip.ts';
import { base64Of } from '../data-url.ts';

export interface ImportedSkill {
  content: string;
  name: string;
  skillPackage?: SkillPackage;
  attachmentOnly?: true;
}

/** Files of every type. */
export const SKILL_FILE_ACCEPT = '';
export const SKILL_FILE_HELP =
  '可选择任意格式文件。.skill / ZIP 技能包自动识别；UTF-8 / 带 BOM 的 UTF-16 文本读取正文。PDF、Word、图片等其他文件原样保存为附件，请补充使用说明；附件不会自动解析或执行。文件夹须包含 SKILL.md。文件包最多 512 个文件、合计 32 MiB、单文件 16 MiB；单份文本正文不设字数限制。';

/** Documents, which are kept as attachments. They are checked before ZIP files, because many of them are ZIP files inside. */
const DOCUMENT = /\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|pages|numbers|key|epub)$/i;

const HEAD_BYTES = 65_536;

const bytesOf = async (file: Blob) => new Uint8Array(await file.arrayBuffer());

async function asAttachment(file: File, name: string): Promise<ImportedSkill> {
  if (file.size > PACKAGE_LIMITS.file) throw new Failure('附件单文件不能超过 16 MiB');
  const path = `assets/${file.name}`;
  const note = `# ${name}\n\n配套附件：${path}\n\n使用说明：请补充此文件的用途和使用方式。\n`;
  const files = [
    { path: 'SKILL.md', data: encodeBytes(new TextEncoder().encode(note)) },
    { path, data: await base64Of(file) },
  ];
  return { ...packageFromFiles(files), name, attachmentOnly: true };
}

export async function readSkillFile(file: File): Promise<ImportedSkill> {
  const name = file.name.replace(/\.[^.]+$/, '') || file.name;
  const isNamedZip = /\.zip$/i.test(file.name);
  if (isNamedZip) assertArchiveSize(file.size);
  // The beginning is enough to recognise most files, without reading gigabytes.
  const head = await bytesOf(file.slice(0, HEAD_BYTES));
  const beginning = String.fromCharCode(...head.subarray(0, 5));
  if (DOCUMENT.test(file.name) || /^(?:image|audio|video)\//.test(file.type) || beginning === '%PDF-')
    return asAttachment(file, name);
  if (isNamedZip || /^PK[\x03\x05\x07]/.test(beginning)) {
    try {
      return { ...(await readSkillZip(file)), name };
    } catch (error) {
      if (Object.values<string>(NO_SKILL_TEXTS).includes(messageOf(error))) return asAttachment(file, name);
      throw error;
    }
  }
  const isText = (text: string | null): text is string => text !== null && !hasControlCharacters(text);
  const content = isText(decodeMarkedText(head, { stream: true })) ? decodeMarkedText(await bytesOf(file)) : null;
  if (content !== null && !content.trim()) throw new Failure('文件正文为空，请选择包含文字的文件。');
  return isText(content) ? { content, name } : asAttachment(file, name);
}

export async function readSkillFolder(chosen: readonly File[]): Promise<ImportedSkill> {
  if (!chosen.length || chosen.length > PACKAGE_LIMITS.files) throw new Failure('请选择包含 SKILL.md 的文件夹，最多 512 个文件');
  const total = chosen.reduce((sum, { size }) => sum + size, 0);
  if (total > PACKAGE_LIMITS.total || chosen.some(({ size }) => size > PACKAGE_LIMITS.file))
    throw new Failure('文件包总大小不能超过 32 MiB，单文件不能超过 16 MiB');
  const files = [];
  for (const file of chosen) files.push({ path: file.webkitRelativePath || file.name, data: await base64Of(file) });
  return { ...packageFromFiles(files), name: files[0]?.path.split('/')[0] ?? '' };
}

/** Tells whether a file is a Skill or a template, and gives its name. A name in the text replaces the file's name. */
export function describeImport(fileName: string, imported: ImportedSkill): { type: 'skill' | 'template'; name: string } {
  const lines = imported.content.split(/\r\n?|\n/);
  const opening = lines.findIndex(line => line.trimEnd() === '---');
  const below = opening < 0 ? [] : lines.slice(opening + 1);
  const namesItself = opening === 0 && below.some(line => /^name *:/i.test(line));
  const isSkill = imported.skillPackage || /\.skill$|^skill\.(?:md|markdown)$/i.test(fileName) || namesItself;
  const declared = /^name:\s*["']?([^"']*)/.exec(below.find(line => line.startsWith('name:')) ?? '')?.[1]?.trim();
  return { type: isSkill ? 'skill' : 'template', name: declared || imported.name };
}
