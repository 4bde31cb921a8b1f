// @vitest-environment node
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { crc32 } from '../../../rules/bytes.ts';
import { writeZip } from '../../../rules/zip.ts';
import { promptsInFile, unpackFailureText } from './unpack.ts';

/**
 * The copy has a buffer of its own, so `.buffer` in `decoder` holds exactly the bytes of the file.
 */
const bytesOf = async (path: string) => new Uint8Array(await readFile(path));
const decoder = async () => (await bytesOf('node_modules/node-unrar-js/esm/js/unrar.wasm')).buffer;
/**
 * With `cut`, only that many bytes from the start are kept, which makes an archive that breaks
 * off.
 */
const sample = async (name: string, cut?: number) => new File([(await bytesOf(`tests/files/${name}`)).slice(0, cut)], name);

/** The sample RAR, with its second file changed into a Unix symbolic link. */
async function rarWithLink(): Promise<File> {
  const data = await bytesOf('tests/files/prompts.rar');
  // These offsets fit only this sample: the header of its second file starts at 0x52 and is 0x35
  // bytes long.
  const header = new DataView(data.buffer, data.byteOffset + 0x52, 0x35);
  header.setUint8(15, 3);
  header.setUint32(28, 0o120777, true);
  // The header begins with its own checksum, the low 16 bits of a CRC-32 over the bytes after it.
  // It must be written last, since it covers the two changes above.
  header.setUint16(0, crc32(data.subarray(0x54, 0x52 + 0x35)) & 0xffff, true);
  return new File([data], 'link.rar');
}

/** Like the file that macOS adds to an archive for each packed file. */
const companion = (name: string) => new File([Uint8Array.of(0, 5, 22, 7)], name);
const json = (value: unknown) => new File([JSON.stringify(value)], 'a.json');

async function zip(name: string, ...files: File[]): Promise<File> {
  const entries = files.map(file => ({ name: file.name, data: file }));
  return new File([await writeZip(entries, { tooLarge: '' })], name);
}

/**
 * Each round wraps the previous file, so `nested(3)` is 3.zip with 2.zip with 1.zip with a.txt.
 * Found paths leave out the outermost name. In `nested(4)`, 1.zip is reached at depth 3, where
 * `unpack` refuses it.
 */
async function nested(levels: number): Promise<File> {
  let file = new File(['正文'], 'a.txt');
  for (let level = 1; level <= levels; level++) file = await zip(`${level}.zip`, file);
  return file;
}

const LONG = '规'.repeat(80);
/**
 * Nodes 3 and 4 hold the same long text, but only one result is expected, under the title of node
 * 4. Its value 'short' must not appear either.
 */
const WORKFLOW = {
  nodes: [
    { id: 1, type: 'TextBox', widgets_values: ['# 第一章\n正文'] },
    { id: 2, type: 'RH_LLMAPI_Pro_Node', inputs: [{ name: 'prompt' }], widgets_values: ['model', '你是编剧'] },
    { id: 3, type: 'Note', widgets_values: [LONG] },
    { id: 4, type: 'Other', title: '规则', widgets_values: ['short', LONG] },
  ],
  links: [[1, 1, 0, 2, 0]],
};

// Each row has a title, a function that builds the file, and the expected prompts as
// "name=content", in order.
test.each<[string, () => File | Promise<File>, string[]]>([
  [
    'a ZIP in a ZIP',
    () => sample('nested.zip'),
    ['list.json · 1=先写远景。', 'list.json · 2=再写特写。', 'inner.zip / 分镜.txt=分镜规则：一镜一个动作。\n'],
  ],
  ['a RAR', () => sample('prompts.rar'), ['example/foo/bar.txt=foobar', 'example/hoge.txt=hogehoge']],
  ['three nested ZIP files', () => nested(3), ['2.zip / 1.zip / a.txt=正文']],
  ['a text that begins like a ZIP file', () => new File(['PK赛开始'], 'a.txt'), ['a.txt=PK赛开始']],
  ['a Skill package', () => zip('a.skill', new File(['主'], 'x/skill.md'), new File(['次'], 'b.txt')), ['x/skill.md=主']],
  [
    'a ZIP packed by macOS',
    async () => {
      // The companions lie inside the inner archive, beside it and in a subfolder. One has a name
      // ending in .zip, so it would be opened as an archive if it weren't filtered out first.
      const inner = await zip('内.zip', new File(['甲'], 'a.txt'), companion('._a.txt'));
      return zip('mac.zip', inner, companion('__MACOSX/._内.zip'), companion('__MACOSX/规则/._b.txt'));
    },
    ['内.zip / a.txt=甲'],
  ],
  ['a GB18030 text with any name', () => new File([Uint8Array.of(0xbe, 0xe7, 0xb1, 0xbe, 13, 10)], 'a.xyz'), ['a.xyz=剧本\r\n']],
  ['a JSON list of texts and numbers', () => json(['甲', 1]), ['a.json=["甲",1]']],
  [
    'an editor workflow',
    () => json(WORKFLOW),
    ['输入正文 · 第一章 · 8 字=# 第一章\n正文', '主提示词（角色与规则） · 4 字=你是编剧', `文本内容 · 规则 · 80 字=${LONG}`],
  ],
  [
    'a workflow to be run',
    () => json({ 7: { class_type: 'Ask', inputs: { prompt: '问', seed: 'x' } } }),
    ['Ask · 7 · prompt=问'],
  ],
])('finds the prompts in %s', async (_, file, expected) => {
  const found = await promptsInFile(await file(), decoder);
  expect(found.map(({ name, content }) => `${name}=${content}`)).toEqual(expected);
});

// The last column needs to be only a part of the message that the user sees.
test.each<[string, () => File | Promise<File>, string]>([
  ['four nested ZIP files', () => nested(4), '压缩包嵌套过深'],
  ['an encrypted RAR', () => sample('locked.rar'), 'RAR 已加密'],
  ['a RAR that breaks off', () => sample('prompts.rar', 78), 'RAR 读取失败'],
  ['a RAR with a link', rarWithLink, 'RAR 读取失败，文件可能损坏或压缩方式不兼容'],
  ['an encrypted ZIP', () => sample('locked.zip'), '加密'],
  ['a ZIP that breaks off', () => sample('nested.zip', 300), 'ZIP 目录损坏'],
  ['an archive without text', () => zip('a.zip', new File(['字'], 'a.xyz')), '压缩包中没有可读取的文字提示词'],
  ['a binary file', () => new File([Uint8Array.of(1, 2, 3)], 'a.txt'), '文件没有有效文本'],
  ['broken JSON', () => new File(['{'], 'a.json'), 'JSON 格式不完整'],
  ['a file of more than 33 MiB', () => new File([new Uint8Array(33 * 1024 * 1024 + 1)], 'a.txt'), '提示词文件最多 33 MiB'],
  [
    'archives that contain too many files together',
    async () => {
      // Neither inner archive exceeds the limit alone. The running total counts the two archives
      // as files too: 2 + 300 = 302 still passes, 302 + 300 = 602 doesn't.
      const many = Array.from({ length: 300 }, (_, index) => new File(['字'], `${index}.txt`));
      return zip('all.zip', await zip('a.zip', ...many), await zip('b.zip', ...many));
    },
    '压缩包累计文件数或解压大小超过限制',
  ],
])('refuses %s', async (_, file, message) => {
  // If a file is wrongly accepted, the result is a list of prompts instead of a message, and the
  // expectation fails.
  expect(await promptsInFile(await file(), decoder).catch(unpackFailureText)).toContain(message);
});
