// Turns an attached file into text and JPEG pictures, because a chat can't send the file itself. A video or a scanned PDF becomes
// a few pictures. `reading` tells the user and the model what was read and what wasn't.
import type { PDFDocumentProxy } from 'pdfjs-dist';
import type { Frame } from '../../../rules/chat-conversation.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import { waitForEvent, release } from '../../kit/media/media.ts';
import { isPdfPasswordFailure, pdfPageText, withPdf } from '../../kit/media/pdf-text.ts';
import { shrinkToFit } from '../../kit/media/picture.ts';
import { docxText, readScriptFile } from '../../kit/script-file.ts';

type ChatFileKind = 'document' | 'image' | 'video' | 'audio';

export interface ChatFileRecord {
  id: string;
  name: string;
  kind: ChatFileKind;
  size: number;
  mime: string;
  blob: Blob;
  createdAt: number;
  text?: string;
  frames?: Frame[];
  duration?: number;
  reading: string;
}

/**
 * What a format's reader returns. `readChatFile` adds the fields that are the same for all
 * formats.
 */
type Content = Pick<ChatFileRecord, 'text' | 'frames' | 'duration' | 'reading'>;
type Progress = (text: string) => void;

export const MB = 1024 * 1024;
export const KIND_WORDS: Record<string, string> = { image: '图片', video: '视频', audio: '音频', document: '文档' };
export const CHAT_FILE_HELP = 'TXT、Markdown、DOCX、PDF、CSV/JSON/字幕/代码文本、图片、视频、音频';

const LONGEST_TEXT = 1_500_000;
const MAX_PAGES = 200;
const MAX_PIXELS = 60_000_000;
const MAX_FRAMES = 6;
const FRAME_SIDE = 1000;
const STEP_MS = 30_000;
const PDF_OPENING_MS = 45_000;
const TEXTS = 'txt md markdown csv tsv json jsonl yaml yml xml html htm log srt vtt js ts jsx tsx py css sql sh ini toml';

/**
 * The first entry that lists the ending decides the kind, the size limit and the reader. A new
 * ending added here also appears in `CHAT_FILE_ACCEPT`.
 */
const FORMATS: { kind: ChatFileKind; megabytes: number; endings: string; read(file: File, say: Progress): Promise<Content> }[] = [
  { kind: 'document', megabytes: 5, endings: TEXTS, read: textFile },
  { kind: 'document', megabytes: 5, endings: 'docx', read: async file => documentOf(await docxText(await file.arrayBuffer())) },
  { kind: 'document', megabytes: 20, endings: 'pdf', read: pdfFile },
  { kind: 'image', megabytes: 20, endings: 'png jpg jpeg webp gif bmp', read: imageFrames },
  { kind: 'video', megabytes: 200, endings: 'mp4 webm mov m4v mkv', read: file => mediaFile(file, 'video') },
  { kind: 'audio', megabytes: 30, endings: 'mp3 wav m4a ogg flac', read: file => mediaFile(file, 'audio') },
];

export const CHAT_FILE_ACCEPT = FORMATS.flatMap(({ endings }) => endings.split(' ').map(ending => `.${ending}`)).join(',');

/**
 * Without a dot, `lastIndexOf` gives -1, so the whole name is returned in lower case.
 */
export const endingOf = (name: string): string => name.slice(name.lastIndexOf('.') + 1).toLowerCase();

export async function readChatFile(file: File, progress: Progress = () => {}): Promise<ChatFileRecord> {
  const ending = endingOf(file.name);
  // The list is split so that only a whole ending matches: `mp` must not be found inside `mp4`.
  const format = FORMATS.find(({ endings }) => endings.split(' ').includes(ending));
  if (!format) throw new Failure(`暂不支持此格式：${ending}；可导出为 TXT、PDF 或常见媒体格式`);
  const { kind, megabytes } = format;
  // Checked before anything is read into memory. The limit itself is allowed: a text file of
  // exactly 5,242,880 bytes passes.
  if (!file.size || file.size > megabytes * MB) throw new Failure(`请选择非空且不超过 ${megabytes} MB 的${KIND_WORDS[kind]}`);
  const content = await format.read(file, progress);
  const name = cut(file.name, 220);
  return { id: crypto.randomUUID(), name, kind, size: file.size, mime: file.type, blob: file, createdAt: Date.now(), ...content };
}

function documentOf(text: string): Content {
  // A file of nothing but white space has a size, so it passes the earlier check and is refused
  // here.
  if (!text.trim()) throw new Failure('没有可读取的正文');
  if (text.length > LONGEST_TEXT) throw new Failure('文档超过 150 万字符，请拆分后导入');
  return { text, reading: `正文 ${text.length.toLocaleString()} 字符` };
}

async function textFile(file: File): Promise<Content> {
  // The fixed name makes the reader see the same ending for every format in `TEXTS`, whether the
  // file is a subtitle, a table or code.
  const plain = { name: 'attachment.txt', size: file.size, arrayBuffer: () => file.arrayBuffer() };
  return documentOf(await readScriptFile(plain, { maxCharacters: LONGEST_TEXT }));
}

/** Waits for a step of a decoder. Throws one of the two texts for the user when the step fails or takes too long. */
async function waitForDecoder(step: Promise<unknown>, failedText: string, lateText: string): Promise<void> {
  // Each call gets its own 30 seconds. A video waits once for loading and once for each seek, so
  // it may take longer in total.
  const limit = deadline(undefined, { totalMs: STEP_MS, total: () => new Failure(lateText) });
  const failed = (cause: unknown) => Promise.reject(new Failure(failedText, { cause }));
  await limit.wait(() => step.catch(failed)).finally(() => limit.close());
}

/**
 * Encodes one picture as JPEG. It first tries falling qualities within a length limit. If none
 * fits, it halves the longer side and accepts any length, so a detailed picture becomes coarser
 * instead of being refused.
 */
async function picture(source: CanvasImageSource, width: number, height: number): Promise<string> {
  const encode = (side: number, qualities: number[], maxLength: number) =>
    shrinkToFit({ source, width, height }, { type: 'image/jpeg', whiteGround: true, maxSides: [side], qualities, maxLength });
  // Small sources aren't enlarged: 640 × 480 keeps 640, while 4000 × 3000 is reduced to 1000, or
  // to 500 in the second attempt.
  const side = Math.min(FRAME_SIDE, Math.max(width, height));
  const dataUrl = (await encode(side, [0.8, 0.65, 0.5, 0.35], 170_000)) ?? (await encode(Math.floor(side / 2), [0.5], Infinity));
  if (!dataUrl) throw new Failure('图片无法解码');
  return dataUrl;
}

async function imageFrames(file: File): Promise<Content> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    // Setting the handlers after `src` loses no event, because load events arrive in a later task
    // and there is no `await` in between.
    const loaded = new Promise((onload, onerror) => Object.assign(image, { onload, onerror }));
    await waitForDecoder(loaded, '图片无法解码', '图片读取超时');
    const { naturalWidth: width, naturalHeight: height } = image;
    // The file's size says little about its decoded size, so the pixels are counted before
    // drawing. 10,000 × 6,000 is just allowed.
    if (width * height > MAX_PIXELS) throw new Failure('图片尺寸过大，请缩小后导入');
    const isGif = endingOf(file.name) === 'gif';
    const frames = [{ label: isGif ? '图片（首帧）' : '图片', dataUrl: await picture(image, width, height) }];
    return { frames, reading: isGif ? '图片 · 读取首帧' : '图片 · 已读取' };
  } finally {
    // This must wait until `picture` has finished, and must also run after a failure, or the URL
    // would keep the file's data alive.
    URL.revokeObjectURL(image.src);
  }
}

/** Spreads up to `MAX_FRAMES` frames evenly from the start to just before the end. Short videos get fewer. */
export function frameTimes(duration: number): number[] {
  // One frame for each started three seconds: 2 seconds give one, 7 give three, and anything over
  // 15 gives six.
  const count = Math.min(MAX_FRAMES, Math.max(1, Math.ceil(duration / 3)));
  const last = Math.max(0, duration - 0.06);
  // With a single frame the divisor would be 0 and the time NaN, hence the lower bound of 1.
  return Array.from({ length: count }, (_, index) => Math.min(last, (duration * index) / Math.max(1, count - 1)));
}

async function mediaFile(file: File, kind: 'video' | 'audio'): Promise<Content> {
  const unreadable = '无法读取此媒体编码，请转换为常见格式后导入';
  const element = document.createElement(kind);
  const until = (event: string) => waitForDecoder(waitForEvent(element, event), unreadable, '读取媒体超时');
  element.muted = true;
  element.preload = 'auto';
  element.src = URL.createObjectURL(file);
  try {
    // A video needs its first picture before it can be drawn. For audio the duration is enough.
    await until(kind === 'video' ? 'loadeddata' : 'loadedmetadata');
    const { duration } = element;
    // The duration can be infinite or NaN, and neither could be divided into frame times.
    if (!Number.isFinite(duration) || duration <= 0) throw new Failure('无法读取媒体时长');
    if (!(element instanceof HTMLVideoElement)) return { duration, reading: `音频 ${duration.toFixed(1)} 秒 · 尚未转录` };
    // A video loads without an error even if only its sound can be decoded.
    if (!element.videoWidth) throw new Failure(unreadable);
    const frames: Frame[] = [];
    for (const time of frameTimes(duration)) {
      // The first time is 0, where the element already stands, so the loaded picture is used
      // without a seek.
      if (Math.abs(element.currentTime - time) > 0.01) {
        element.currentTime = time;
        await until('seeked');
      }
      frames.push({ label: `${time.toFixed(1)} 秒`, dataUrl: await picture(element, element.videoWidth, element.videoHeight) });
    }
    // `transcribeFile` removes the last part of this text, and that of the audio text above, by a
    // pattern. Change them together.
    return { duration, frames, reading: `视频 ${duration.toFixed(1)} 秒 · 抽样 ${frames.length} 帧 · 未转录声音` };
  } finally {
    release(element);
  }
}

/** Picks up to `MAX_FRAMES` pages, evenly spread, including the first and the last. */
export function samplePages(pages: readonly number[]): number[] {
  // With six pages or fewer, every page is picked. An empty list gives an empty result.
  const count = Math.min(MAX_FRAMES, pages.length);
  // Ten pages give the places 0, 1, 3, 5, 7 and 9. The last index always lands on the last page.
  const places = Array.from({ length: count }, (_, index) => Math.floor((index * (pages.length - 1)) / Math.max(1, count - 1)));
  return pages.filter((_, place) => places.includes(place));
}

async function pageFrame(pdf: PDFDocumentProxy, number: number): Promise<Frame> {
  const page = await pdf.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  // An A4 page of 595 × 842 points is scaled by about 1.19, so that its longer side becomes 1000.
  // Small pages grow by 1.5 at most.
  const viewport = page.getViewport({ scale: Math.min(1.5, FRAME_SIDE / Math.max(width, height)) });
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(viewport.width);
  canvas.height = Math.ceil(viewport.height);
  // With the intent "display", rendering waits for animation frames, which a hidden page never gets.
  await page.render({ canvas, viewport, intent: 'print' }).promise;
  page.cleanup();
  return { label: `PDF 第 ${number} 页`, dataUrl: await picture(canvas, canvas.width, canvas.height) };
}

/**
 * Goes through all pages once. Pages with words are added to the text under their number, and the
 * others count as scanned. Only a sample of those is drawn afterwards, so a PDF without words
 * yields pictures and an empty text instead of a failure.
 */
async function pdfContent(pdf: PDFDocumentProxy, progress: Progress): Promise<Content> {
  const pages = pdf.numPages;
  if (pages > MAX_PAGES) throw new Failure('PDF 超过 200 页，请拆分后导入');
  let text = '';
  const scanned: number[] = [];
  for (let number = 1; number <= pages; number++) {
    progress(`读取 PDF ${number} / ${pages} 页`);
    const words = await pdfPageText(pdf, number);
    if (words.trim()) text += `\n[第 ${number} 页]\n${words}`;
    else scanned.push(number);
    // Checked after each page, so an overlong PDF stops early instead of being read to the end.
    if (text.length > LONGEST_TEXT) throw new Failure('PDF 正文过长，请拆分后导入');
  }
  const frames: Frame[] = [];
  // Pages are drawn one after another, so that only one large canvas is being filled at a time.
  for (const number of samplePages(scanned)) frames.push(await pageFrame(pdf, number));
  const sampled = frames.length ? ` · ${scanned.length} 个扫描页中抽样 ${frames.length} 页` : '';
  return { text, frames, reading: `PDF ${pages} 页 · ${text ? '已提取正文，图表未逐项读取' : '无可提取文字'}${sampled}` };
}

async function pdfFile(file: File, progress: Progress): Promise<Content> {
  const opening = deadline(undefined, { totalMs: PDF_OPENING_MS, total: () => new Failure('PDF 读取超时') });
  try {
    return await withPdf(file, opening.signal, pdf => {
      // The 45 seconds cover the opening only. Reading up to 200 pages may take longer, and is
      // reported through `progress`.
      opening.close();
      return pdfContent(pdf, progress);
    });
  } catch (error) {
    if (isPdfPasswordFailure(error)) throw new Failure('PDF 有密码，请解锁后导入');
    if (error instanceof Error && error.name === 'InvalidPDFException')
      throw new Failure('PDF 已损坏或格式无效，请重新导出后导入');
    throw error;
  } finally {
    // Needed when the opening fails. After a successful opening this is the second call, so
    // `close` must allow that.
    opening.close();
  }
}
