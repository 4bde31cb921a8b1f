/*
 * Feeds small made-up files to the import functions and checks the kind, name and package paths
 * that come out. The cases follow the order of the checks in `readSkillFile`: document names and
 * media types, then ZIP signatures, then readable text, with an attachment as the last resort. The
 * final test passes an imported package on to the functions that the editor uses when saving.
 */
import { expect, test } from 'vitest';
import { packageEditorContent, updatePackageContent } from '../../../rules/skill-package.ts';
import { writeZip } from '../../../rules/zip.ts';
import { describeImport, readSkillFile, readSkillFolder } from './file-import.ts';

/**
 * 0xfeff is the byte order mark by which the decoder recognises UTF-16.
 */
const utf16 = (text: string) => new Uint8Array(new Uint16Array([0xfeff, ...[...text].map(one => one.charCodeAt(0))]).buffer);

// The long text takes 90,000 bytes, so the 65,536 bytes read first end inside a three-byte
// character and must still count as text. `.env` would lose its whole name as an extension, so it
// keeps the full name. Without `files`, no package is expected.
test.each<[file: string, content: BlobPart, type: string, name: string, files?: string]>([
  ['guide.md', '---\nname: "网文助手"\n---\n正文', 'skill', '网文助手'],
  ['notes.txt', utf16('模板'), 'template', 'notes'],
  ['SKILL.md', '正文', 'skill', 'SKILL'],
  ['novel.txt', '长'.repeat(30_000), 'template', 'novel'],
  ['notes.txt', '%PDF-1.7', 'skill', 'notes', 'SKILL.md,assets/notes.txt'],
  ['table.xlsx', 'PK\x03\x04', 'skill', 'table', 'SKILL.md,assets/table.xlsx'],
  ['data.bin', `PK\x05\x06${'\0'.repeat(18)}`, 'skill', 'data', 'SKILL.md,assets/data.bin'],
  ['.env', 'a\0b', 'skill', '.env', 'SKILL.md,assets/.env'],
])('%s is imported', async (file, content, type, name, files) => {
  const imported = await readSkillFile(new File([content], file));
  expect(describeImport(file, imported)).toEqual({ type, name });
  expect(imported.skillPackage?.files.map(({ path }) => path).join()).toBe(files);
});

test('a Skill in a ZIP file made by macOS is imported without the files that macOS adds', async () => {
  const files = ['写作/SKILL.md', '__MACOSX/写作/._SKILL.md'].map(name => ({ name, data: new Blob(['正文']) }));
  const zip = new File([await writeZip(files, { tooLarge: '' })], '写作.zip');
  expect((await readSkillFile(zip)).skillPackage?.files.map(({ path }) => path)).toEqual(['SKILL.md']);
});

test.each([
  ['film.mp4', 'x', 'video/mp4'],
  ['film', '\0\0\0 ftypisom', ''],
  ['text.txt', 'x\x80', ''],
  ['x.pdf', 'x', ''],
])('a file of many gigabytes, such as %s, is refused without reading all of it', async (name, beginning, type) => {
  const file = new File([new Uint8Array(Buffer.from(beginning, 'latin1'))], name, { type });
  // Only the reported size is huge. `slice` still returns the real beginning, while reading the
  // whole file would fail with a different error than the expected one.
  Object.defineProperty(file, 'size', { value: 5e9 });
  file.arrayBuffer = () => Promise.reject(new Error('The file could not be read'));
  await expect(readSkillFile(file)).rejects.toThrow('附件单文件不能超过 16 MiB');
});

test('a Skill that is saved unchanged keeps its bytes', async () => {
  const { skillPackage } = await readSkillFolder([new File([utf16('一\r\n二')], 'SKILL.md')]);
  const saved = (text: string) => updatePackageContent(skillPackage, packageEditorContent(skillPackage, text));
  // The editor's text has `\n` where the file has `\r\n`, yet the UTF-16 bytes must survive.
  expect(saved('一\n二')).toEqual(skillPackage);
  expect(saved('one')?.files).toEqual([{ path: 'SKILL.md', data: btoa('one') }]);
});
