// Turns a file that the user chose into plain text: a script, a novel or a prompt document. A file that can't be read is refused,
// with advice on what to do.
import { decodeText, readBounded } from '../../rules/bytes.ts';
import { Failure } from '../../rules/failure.ts';
import { MAX_SCRIPT } from '../../rules/script/script-chunks.ts';
import { findEnd, SIGNATURES } from '../../rules/zip.ts';

const MIB = 1024 * 1024;
const MAX_ENTRIES = 5000;
const MAX_BODY = 8 * MIB;
const BODY_NAME = 'word/document.xml';
const WORD_NAMESPACE = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const COMPATIBILITY_NAMESPACE = 'http://schemas.openxmlformats.org/markup-compatibility/2006';
const UNREADABLE = '文件包含无法识别的字符，请另存为 UTF-8 TXT';

/** Tells the user that a file's text is probably not in the encoding that it was read in. */
export const GARBLED = '文字可能是乱码，请核对原文；如有误，请另存为 UTF-8 TXT 后重新导入。';

interface ScriptFileOptions {
  /** `Infinity` means no limit. */
  maxCharacters?: number;
  maxBytes?: number;
  /** Called when the text is probably not in the encoding that it was read in. */
  onDoubt?: () => void;
}

/** The file's text with "\n" as its only line break. */
export async function readScriptFile(
  file: Pick<File, 'name' | 'size' | 'arrayBuffer'>,
  { maxCharacters = MAX_SCRIPT, maxBytes = 5 * MIB, onDoubt }: ScriptFileOptions = {},
): Promise<string> {
  if (!file.size) throw new Failure('请选择非空文件');
  if (file.size > maxBytes) throw new Failure(`请选择不超过 ${Math.round(maxBytes / MIB)} MB 的文件`);
  if (!/\.(?:docx|txt|md|markdown)$/i.test(file.name))
    throw new Failure('支持 TXT、Markdown 和 DOCX；其他格式请导出为 TXT 后上传');
  const bytes = new Uint8Array(await file.arrayBuffer());
  const decoded = /\.docx$/i.test(file.name) ? await docxText(bytes) : decodeText(bytes, { message: UNREADABLE, onDoubt });
  const text = decoded.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
  if (/[\x00-\x08\x0b\x0c\x0e-\x1f\uFFFD]/.test(text)) throw new Failure(UNREADABLE);
  if (!text.trim()) throw new Failure('文件没有可提取的文字，扫描件请先转换为文本');
  if (text.length > maxCharacters) throw new Failure(`单份剧本最多 ${maxCharacters} 字符，请按集数拆分后上传`);
  return text;
}

export const limitedBytes = (stream: ReadableStream<Uint8Array>, max: number): Promise<Uint8Array> =>
  readBounded(stream, max, () => new Failure('DOCX 解压后内容过大'));

/** The body text of a Word document, one line a paragraph. */
export async function docxText(file: Uint8Array | ArrayBuffer): Promise<string> {
  const body = await readBody(file instanceof Uint8Array ? file : new Uint8Array(file));
  let xml: string;
  try {
    xml = new TextDecoder('utf-8', { fatal: true }).decode(body);
  } catch {
    throw new Failure('DOCX 正文无法解析');
  }
  // Entities could expand to a text of unlimited size.
  if (/<!(?:DOCTYPE|ENTITY)/i.test(xml)) throw new Failure('DOCX 正文包含不支持的结构');
  const parsed = new DOMParser().parseFromString(xml, 'application/xml');
  if (parsed.querySelector('parsererror')) throw new Failure('DOCX 正文无法解析');
  keepOneAlternative(parsed);
  return Array.from(parsed.getElementsByTagNameNS(WORD_NAMESPACE, 'p'), paragraphText).join('\n');
}

/** Word stores a text box or an emoji in two forms. Keeps only the first form with text: an emoji has text only in the second. */
function keepOneAlternative(document: XMLDocument): void {
  for (const alternatives of Array.from(document.getElementsByTagNameNS(COMPATIBILITY_NAMESPACE, 'AlternateContent'))) {
    const withText = Array.from(alternatives.children).filter(each => each.getElementsByTagNameNS(WORD_NAMESPACE, 't').length);
    for (const repeated of withText.slice(1)) repeated.remove();
  }
}

function paragraphText(paragraph: Element): string {
  let text = '';
  for (const element of paragraph.getElementsByTagNameNS(WORD_NAMESPACE, '*')) {
    // The paragraphs of a text box are inside the paragraph that the box belongs to. Each is read as a line of its own.
    if (element.closest('p') !== paragraph) continue;
    // Tracked changes: moved text is also in its new place, and deleted text still has its tabs and line breaks.
    if (element.closest('moveFrom, del')) continue;
    if (element.localName === 't') text += element.textContent;
    else if (element.localName === 'tab') text += '\t';
    else if (element.localName === 'br' || element.localName === 'cr') text += '\n';
  }
  return text;
}

/** Unpacks the one entry that holds the text; a document's pictures may be far larger and are never touched. */
async function readBody(data: Uint8Array): Promise<Uint8Array> {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);
  const end = findEnd(view);
  if (end < 0 || u16(end + 4) || u16(end + 6)) throw new Failure('DOCX 文件无效或不支持分卷压缩');
  const count = u16(end + 10);
  let at = u32(end + 16);
  if (count > MAX_ENTRIES || at >= end) throw new Failure('DOCX 文件结构无效');

  for (let entry = 0; entry < count; entry++) {
    if (at + 46 > end || u32(at) !== SIGNATURES.central) throw new Failure('DOCX 文件目录损坏');
    const nameEnd = at + 46 + u16(at + 28);
    const next = nameEnd + u16(at + 30) + u16(at + 32);
    if (next > end) throw new Failure('DOCX 文件目录损坏');
    if (new TextDecoder().decode(data.subarray(at + 46, nameEnd)) !== BODY_NAME) {
      at = next;
      continue;
    }
    if (u16(at + 8) & 1) throw new Failure('请先移除 DOCX 文件密码');
    const [method, packed, size, local] = [u16(at + 10), u32(at + 20), u32(at + 24), u32(at + 42)];
    const readable = (method === 0 || method === 8) && size <= MAX_BODY && packed <= data.length;
    if (!readable || local + 30 > data.length || u32(local) !== SIGNATURES.local)
      throw new Failure('DOCX 文件格式不支持或正文过大');
    const begin = local + 30 + u16(local + 26) + u16(local + 28);
    if (begin + packed > data.length) throw new Failure('DOCX 正文损坏');
    const raw = data.slice(begin, begin + packed);
    const body = method === 8 ? await inflate(raw) : raw;
    if (body.length !== size) throw new Failure('DOCX 正文不完整');
    return body;
  }
  throw new Failure('DOCX 中未找到可读取的正文');
}

async function inflate(raw: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  try {
    return await limitedBytes(new Response(raw).body!.pipeThrough(new DecompressionStream('deflate-raw')), MAX_BODY);
  } catch (error) {
    throw error instanceof Failure ? error : new Failure('DOCX 正文损坏', { cause: error });
  }
}
