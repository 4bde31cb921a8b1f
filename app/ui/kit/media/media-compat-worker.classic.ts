// Converts media in a worker on the user's computer, so that the page doesn't freeze. Each message is one job. The worker answers
// with status lines, then with one result or one error. See `convert.ts` for the caller's side.
import { Failure } from '../../../rules/failure.ts';
import { MP4_TOO_LONG, type MediaCompatJob, type MediaCompatReply } from './convert.ts';

/** The conversion library, built for a single thread. */
interface Core {
  FS: {
    writeFile(name: string, data: Uint8Array): void;
    readFile(name: string): Uint8Array<ArrayBuffer>;
    unlink(name: string): void;
  };
  setLogger(listener: (line: { type: string; message: string }) => void): void;
  /** `time` is the length of what is converted so far, in microseconds. */
  setProgress(listener: (state: { progress: number; time: number }) => void): void;
  setTimeout(ms: number): void;
  reset(): void;
  /** Blocks the thread until the conversion ends. 0 means success. */
  exec(...args: string[]): number;
}

interface WorkerScope {
  importScripts(address: string): void;
  createFFmpegCore(options: { wasmBinary: Uint8Array }): Promise<Core>;
  postMessage(reply: MediaCompatReply, transfer?: Transferable[]): void;
  onmessage: (event: MessageEvent<MediaCompatJob>) => void;
}
const worker = self as unknown as WorkerScope;

const MIB = 1024 * 1024;
const VERSION = '?v=0.12.10';
worker.importScripts(`/media-runtime/ffmpeg-core.js${VERSION}`);

let core: Core | null = null;

/** The library's binary comes in four parts, because a file that is published with the pages may have at most 24 MiB. */
async function loadCore(): Promise<Core> {
  const parts = await Promise.all(
    [0, 1, 2, 3].map(async part => {
      const reply = await fetch(`/media-runtime/ffmpeg-core.${part}.bin${VERSION}`);
      if (!reply.ok) throw new Failure('媒体兼容组件加载失败，请检查网络后重试。');
      return reply.arrayBuffer();
    }),
  ).catch(error => {
    throw error instanceof Failure ? error : new Failure('媒体兼容组件加载失败，请检查网络后重试。', { cause: error });
  });
  const wasmBinary = new Uint8Array(await new Blob(parts).arrayBuffer());
  return worker.createFFmpegCore({ wasmBinary });
}

const EXTENSIONS: Record<string, string> = {
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/wave': 'wav',
  'audio/mp4': 'm4a',
  'audio/aac': 'aac',
  'audio/flac': 'flac',
  'audio/ogg': 'ogg',
  'audio/opus': 'opus',
  'audio/webm': 'webm',
  'audio/x-ms-wma': 'wma',
  'audio/aiff': 'aiff',
  'audio/x-aiff': 'aiff',
};

const audioExtension = ({ inputName = '', inputType = '' }: MediaCompatJob): string =>
  /\.([a-z0-9]{1,8})$/.exec(inputName.toLowerCase())?.[1] ?? EXTENSIONS[inputType.toLowerCase()] ?? 'bin';

/**
 * Browsers record with the full range of brightness. Some players don't support it and lose detail in shadows and highlights, so
 * the range is narrowed. A VP8 file can't say which range and colours it has, so the converter is told.
 */
function narrowedRange(recording: ArrayBuffer): string {
  const header = new TextDecoder('latin1').decode(recording.slice(0, 1000));
  return `${header.includes('V_VP8') ? 'setparams=range=pc:colorspace=bt709,' : ''}scale=out_range=tv`;
}

function videoArguments({ quality, frameRate, bytes }: MediaCompatJob): string[] {
  const original = quality === 'editing-original';
  const steady = original && typeof frameRate === 'number' && frameRate > 0 && frameRate <= 120;
  return [
    ...['-map', '0:v:0', '-map', '0:a?', '-c:v', 'libx264', '-preset', 'ultrafast'],
    // With 12 no loss is visible, even in dark scenes. Lower values make much larger files, and phones can't play videos that are
    // made with 0.
    ...['-crf', original ? '12' : '20', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-b:a', '192k'],
    ...(original ? ['-vf', narrowedRange(bytes)] : []),
    ...(steady ? ['-r', String(frameRate), '-vsync', 'cfr'] : []),
    ...['-movflags', '+faststart'],
  ];
}

interface Recipe {
  output: string;
  type: string;
  limitMs: number;
  arguments: (job: MediaCompatJob) => string[];
  starting: string;
  progress: string;
  failed: string;
  empty: string;
  /** Shown when a failure has no message for the user. */
  broken: string;
}

const VIDEO_TEXTS = {
  starting: '正在兼容处理视频，请稍候…',
  progress: '正在兼容处理',
  failed: '视频兼容处理失败，请重试或联系管理员。',
  empty: '视频没有可读取的画面。',
  broken: '视频兼容处理失败。',
};
const AUDIO_TEXTS = {
  starting: '正在转换配乐，请稍候…',
  progress: '正在转换配乐',
  failed: '无法转换这份音乐，文件可能损坏或编码不受支持。请换用有效的 MP3、WAV、M4A 或 FLAC 文件。',
  empty: '音乐兼容转换结果为空。',
  broken: '音乐兼容转换失败。',
};

const recipes: Record<MediaCompatJob['kind'], Recipe> = {
  video: { ...VIDEO_TEXTS, output: 'mp4', type: 'video/mp4', limitMs: 600_000, arguments: videoArguments },
  poster: {
    ...VIDEO_TEXTS,
    output: 'jpg',
    type: 'image/jpeg',
    limitMs: 60_000,
    starting: '正在读取视频封面…',
    arguments: () => ['-map', '0:v:0', '-frames:v', '1', '-vf', "scale='min(480,iw)':-2", '-q:v', '3'],
  },
  audio: {
    ...AUDIO_TEXTS,
    output: 'wav',
    type: 'audio/wav',
    limitMs: 600_000,
    arguments: () => ['-map', '0:a:0', '-vn', '-c:a', 'pcm_s16le', '-f', 'wav'],
  },
  'reference-audio': {
    ...AUDIO_TEXTS,
    output: 'mp3',
    type: 'audio/mpeg',
    limitMs: 120_000,
    arguments: () => [
      '-map',
      '0:a:0',
      '-vn',
      '-map_metadata',
      '-1',
      '-c:a',
      'libmp3lame',
      '-ar',
      '44100',
      '-ac',
      '2',
      '-b:a',
      '192k',
      '-f',
      'mp3',
    ],
  },
};

const NO_SOUND = /matches no streams|does not contain any stream/i;

function run(library: Core, job: MediaCompatJob, recipe: Recipe, input: string, output: string): Uint8Array<ArrayBuffer> {
  const { id, kind, seconds } = job;
  const isAudio = kind === 'audio' || kind === 'reference-audio';
  let log = '';
  library.setLogger(({ message }) => {
    if (isAudio) log = `${log}\n${message}`.slice(-6000);
  });
  library.setProgress(({ progress: share, time }) => {
    const progress = seconds ? time / 1_000_000 / seconds : share;
    if (progress > 0 && progress < 1)
      worker.postMessage({ id, progress, status: `${recipe.progress} ${Math.round(progress * 100)}%…` });
  });
  library.FS.writeFile(input, new Uint8Array(job.bytes));
  library.reset();
  library.setTimeout(recipe.limitMs);
  worker.postMessage({ id, status: recipe.starting });
  const began = performance.now();
  if (library.exec('-i', input, ...recipe.arguments(job), output) !== 0) {
    // The library doesn't say that its time was up.
    const isLate = performance.now() - began >= recipe.limitMs;
    if (isLate && kind === 'video' && job.quality === 'editing-original') throw new Failure(MP4_TOO_LONG);
    throw new Failure(isAudio && NO_SOUND.test(log) ? '所选文件没有可读取的音轨，请选择包含声音的音乐文件。' : recipe.failed);
  }
  const bytes = library.FS.readFile(output);
  if (!bytes.length) throw new Failure(recipe.empty);
  if (kind === 'reference-audio' && bytes.length > 25 * MIB)
    throw new Failure('转换后的参考音频超过 25 MB，请缩短原始素材后重试。');
  return bytes;
}

worker.onmessage = async ({ data: job }) => {
  const { id } = job;
  // Treat an unknown kind as a video: a page of another version may send one.
  const kind = Object.hasOwn(recipes, job.kind) ? job.kind : 'video';
  const recipe = recipes[kind];
  const isAudio = kind === 'audio' || kind === 'reference-audio';
  const input = `input-${id}.${isAudio ? audioExtension(job) : 'mp4'}`;
  const output = `output-${id}.${recipe.output}`;
  try {
    if (!core) {
      worker.postMessage({ id, status: '首次加载媒体兼容组件…' });
      core = await loadCore();
    }
    const bytes = run(core, { ...job, kind }, recipe, input, output);
    worker.postMessage({ id, bytes: bytes.buffer, type: recipe.type }, [bytes.buffer]);
  } catch (error) {
    worker.postMessage({ id, error: error instanceof Failure ? error.message : recipe.broken });
    // A library that broke off in the middle (out of memory, say) can't be trusted with the next job.
    if (!(error instanceof Failure)) core = null;
  } finally {
    for (const file of [input, output]) {
      try {
        core?.FS.unlink(file);
      } catch {
        // It was never written.
      }
    }
    core?.reset();
  }
};
