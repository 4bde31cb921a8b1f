/*
 * Feeds `readScriptFile` small files built in memory and checks the text or the refusal that comes
 * back. Plain texts are given as raw bytes. For Word documents, `body` wraps paragraphs in XML and
 * `docx` packs that into a ZIP file with a single entry. `deflated` does the same with compressed
 * content. Damaged documents start as valid ones, and a `patch` then overwrites single fields of
 * the directory record.
 */
import { expect, it, vi } from 'vitest';
import { writeZip } from '../../rules/zip.ts';
import { readScriptFile } from './script-file.ts';

const encoded = (text: string) => new TextEncoder().encode(text);
const read = (name: string, bytes: ArrayLike<number>, limits = {}) =>
  readScriptFile(new File([Uint8Array.from(bytes)], name), limits);
const body = (paragraphs: string) =>
  `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${paragraphs}</w:body></w:document>`;

/** `patch` changes the entry's record in the directory at the end of the ZIP file. */
async function docx(content: string | Uint8Array<ArrayBuffer>, patch = (_entry: DataView) => {}, name = 'word/document.xml') {
  // The ZIP file ends with a 22-byte record that holds the directory's offset at byte 16, hence 6
  // bytes before the end. The view passed to `patch` starts at the entry's record, so its offsets
  // match those that `readBody` adds to `at`.
  const zip = await (await writeZip([{ name, data: new Blob([content]) }], { tooLarge: '' })).arrayBuffer();
  patch(new DataView(zip, new DataView(zip).getUint32(zip.byteLength - 6, true)));
  return new Uint8Array(zip);
}

/**
 * The entry is written with bytes that are already compressed, so its packed size is right. Only
 * the method (8, deflate) and the unpacked size must be corrected. A false `declaredSize` imitates
 * a damaged or oversized document.
 */
async function deflated(xml: string, declaredSize = encoded(xml).length) {
  const packed = await new Response(new Response(xml).body!.pipeThrough(new CompressionStream('deflate-raw'))).arrayBuffer();
  return docx(Uint8Array.from(new Uint8Array(packed)), entry => {
    entry.setUint16(10, 8, true);
    entry.setUint32(24, declaredSize, true);
  });
}

it.each([
  ['a.TXT', encoded('\uFEFF甲\r\n乙\r丙\t'), '甲\n乙\n丙\t'],
  ['a.md', [0xff, 0xfe, 0x32, 0x75], '甲'],
  ['a.txt', [0xbc, 0xd7, 0xd2, 0xd2], '甲乙'],
])('reads %s in its encoding', async (name, bytes, text) => expect(await read(name, bytes)).toBe(text));

it.each([
  ['Big5', [0xa4, 0xd1, 0xa6, 0xe2, 0xb1, 0x4e, 0xb1, 0xdf], 1],
  ['GB18030', [0xcc, 0xec, 0xc9, 0xab, 0xbd, 0xab, 0xcd, 0xed, 0x95, 0x32, 0x82, 0x36], 0],
])('reports whether the encoding of a text in %s is doubtful', async (_, bytes, doubts) => {
  // Doubt is no refusal: `read` still resolves, and only the callback tells the caller.
  const onDoubt = vi.fn();
  await read('a.txt', bytes, { onDoubt });
  expect(onDoubt).toHaveBeenCalledTimes(doubts);
});

it('reads the paragraphs of a Word document', async () => {
  const xml = body(
    '<w:p><w:r><w:t>甲</w:t><w:tab/><w:t>乙</w:t><w:br/><w:t>丙</w:t></w:r></w:p><w:p><w:r><w:t>丁</w:t></w:r></w:p>',
  );
  expect(await read('a.docx', await deflated(xml))).toBe('甲\t乙\n丙\n丁');
});

it('leaves out what tracked changes have moved away or deleted', async () => {
  // Each run ends with a line break, so a run that is wrongly kept or dropped also shows up in the
  // breaks. The blank line in the result is the first paragraph's last break plus the one that
  // joins the paragraphs.
  const run = (text: string) => `<w:r><w:t>${text}</w:t><w:br/></w:r>`;
  const xml = body(
    `<w:p><w:moveFrom>${run('她回头。')}</w:moveFrom>${run('灯灭了。')}<w:moveTo>${run('她回头。')}</w:moveTo></w:p>` +
      `<w:p><w:del><w:r><w:delText>雨停了。</w:delText><w:tab/></w:r></w:del><w:ins>${run('雪停了。')}</w:ins></w:p>`,
  );
  expect(await read('a.docx', await docx(xml))).toBe('灯灭了。\n她回头。\n\n雪停了。\n');
});

it('reads a text box once, after the paragraph that it belongs to, and an emoji from its fallback', async () => {
  const box = '<w:txbxContent><w:p><w:r><w:t>旁白</w:t></w:r></w:p><w:p><w:r><w:t>夜</w:t></w:r></w:p></w:txbxContent>';
  const either = (choice: string, fallback: string) =>
    `<w:r><mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice Requires="wps">${choice}</mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent></w:r>`;
  // The box has text in both forms, so the second is removed. The emoji's first form is empty, so
  // its fallback stays. The empty last paragraph gives the final line break.
  const xml = body(`<w:p><w:r><w:t>甲</w:t></w:r>${either(box, box)}${either('', '<w:t>😊</w:t>')}</w:p><w:p/>`);
  expect(await read('a.docx', await docx(xml))).toBe('甲😊\n旁白\n夜\n');
});

// The limit of 3 characters applies to every row, but only the text with four gets as far as that
// check. Among the patches, offset 8 sets the encryption flag, offset 0 wipes the signature, and
// offset 10 declares stored XML as deflated. The last two rows both declare 5 bytes: the short
// body unpacks to another length, while 9 MiB of spaces is stopped at `MAX_BODY` during unpacking,
// before the sizes are compared.
it.each([
  ['a.txt', [], '请选择非空文件'],
  ['a.rtf', [65], '支持 TXT、Markdown 和 DOCX'],
  ['a.txt', [65, 7], '文件包含无法识别的字符'],
  ['a.txt', [32, 10], '文件没有可提取的文字'],
  ['a.txt', encoded('四个字了'), '单份剧本最多 3 字符'],
  ['a.docx', [65], 'DOCX 文件无效或不支持分卷压缩'],
  ['a.docx', docx(body(''), entry => entry.setUint16(8, 1, true)), '请先移除 DOCX 文件密码'],
  ['a.docx', docx(body(''), entry => entry.setUint32(0, 0)), 'DOCX 文件目录损坏'],
  ['a.docx', docx(body(''), entry => entry.setUint16(10, 8, true)), 'DOCX 正文损坏'],
  ['a.docx', docx(`<!doctype x [<!ENTITY a "b">]>${body('')}`), 'DOCX 正文包含不支持的结构'],
  ['a.docx', docx(body('<w:p>')), 'DOCX 正文无法解析'],
  ['a.docx', docx(body(''), undefined, 'word/other.xml'), 'DOCX 中未找到可读取的正文'],
  ['a.docx', deflated(body(''), 5), 'DOCX 正文不完整'],
  ['a.docx', deflated(' '.repeat(9 * 1024 * 1024), 5), 'DOCX 解压后内容过大'],
])('refuses %s (%#)', async (name, bytes, message) =>
  expect(read(name, await bytes, { maxCharacters: 3 })).rejects.toThrow(message),
);
