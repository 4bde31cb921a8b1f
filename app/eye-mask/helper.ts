// On Windows the mode "soft-black" is first tried in a separate helper program, which gets its picture through a private folder.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { isObject, stringOf } from '../rules/records.ts';
import type { EyeMaskResult } from './runtime/types.ts';

export const RUNTIME_FOLDER = join(import.meta.dirname, 'eye-mask-runtime');
export const PROCESSING_MS = 120_000;
export const CANCELLED = '本地挡眼已取消';
export const RUNTIME_UNAVAILABLE = 'local_image_runtime_unavailable';

const MISSING_COMPONENT =
  /DLL load failed|No module named|ImportError|ModuleNotFoundError|module ['"]cv2['"] has no attribute|Can't (?:open|read).*\.onnx/is;

export type SoftProcessor = (bytes: Uint8Array, signal: AbortSignal) => Promise<EyeMaskResult>;

interface HelperOptions {
  platform?: NodeJS.Platform;
  /** The program and its first arguments. The paths of the three files are added after them. */
  command?: readonly [program: string, ...args: string[]];
  timeoutMs?: number;
}

/** Makes the error for a helper that can't run on this computer. The picture is then masked in the worker thread instead. */
const unavailable = (cause: unknown) =>
  new Failure('本地图片处理组件无法运行，请修复或更新客户端', { code: RUNTIME_UNAVAILABLE, cause });

function endWithChildren(helper: ChildProcess): void {
  const tool = join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', 'taskkill.exe');
  spawn(tool, ['/pid', String(helper.pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true })
    .once('error', () => helper.kill('SIGKILL'))
    .once('exit', code => code && helper.kill('SIGKILL'));
}

async function run(program: string, args: string[], signal: AbortSignal, timeoutMs: number): Promise<void> {
  if (signal.aborted) throw new Failure(CANCELLED);
  let helper: ChildProcess | undefined;
  let stopped = '';
  const stop = (reason: string) => {
    stopped ||= reason;
    if (helper) endWithChildren(helper);
  };
  const cancel = () => stop(CANCELLED);
  const timer = setTimeout(stop, timeoutMs, '挡眼功能2处理超时，请缩小图片后重试');
  signal.addEventListener('abort', cancel);
  try {
    await new Promise<void>((resolve, reject) => {
      helper = spawn(program, args, { stdio: 'ignore', windowsHide: true });
      helper.on('error', reject).once('close', code => (code === 0 ? resolve() : reject(`helper exit ${code}`)));
    });
  } catch (error) {
    if (!stopped) throw unavailable(error);
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', cancel);
  }
  if (stopped) throw new Failure(stopped);
}

async function readReport(file: string): Promise<Omit<EyeMaskResult, 'bytes'>> {
  const report: unknown = await readFile(file, 'utf8')
    .then(JSON.parse)
    .catch(error => Promise.reject(unavailable(error)));
  if (!isObject(report) || typeof report.ok !== 'boolean') throw unavailable('invalid helper report');
  if (report.ok) return report as Omit<EyeMaskResult, 'bytes'>;
  const text = stringOf(report.error) || '挡眼功能2处理失败';
  throw MISSING_COMPONENT.test(text) ? unavailable(text) : new Failure(text);
}

export function createSoftProcessor(options: HelperOptions = {}): SoftProcessor {
  const { platform = process.platform, timeoutMs = PROCESSING_MS } = options;
  const [program, ...args] = options.command ?? [process.execPath, join(RUNTIME_FOLDER, 'soft-eye-helper.cjs')];
  return async (bytes, signal) => {
    if (signal.aborted) throw new Failure(CANCELLED);
    if (!bytes.length) throw new Failure('图片内容为空');
    if (platform !== 'win32') throw unavailable('not Windows');
    const folder = await mkdtemp(join(tmpdir(), 'davedu-soft-eye-'));
    const [input, output, reportFile] = [join(folder, 'input.png'), join(folder, 'output.png'), join(folder, 'result.json')];
    try {
      await writeFile(input, bytes);
      await run(program, [...args, input, output, reportFile], signal, timeoutMs);
      const report = await readReport(reportFile);
      return report.changed ? { ...report, bytes: await readFile(output) } : { ...report, bytes, mimeType: undefined };
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 8, retryDelay: 150 });
    }
  };
}
