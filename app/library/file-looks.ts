/**
 * Gets the kind and size of thousands of files for listings. Asking the system for each file separately would cost the main
 * thread several times as much, and a sleeping disk must not block it. So a separate thread looks at many files at once.
 */
import { Worker } from 'node:worker_threads';

interface FileInfo {
  kind: 'file' | 'link' | 'other';
  size: number;
}

type Answer = FileInfo | { code: string; message: string };

/** The worker's code, as text: this module is bundled into other files, so there is no file of its own to load. */
const WORKER_CODE = `
const { lstatSync } = require('node:fs');
const { parentPort } = require('node:worker_threads');
parentPort.on('message', paths => parentPort.postMessage(paths.map(path => {
  try {
    const entry = lstatSync(path);
    return { kind: entry.isFile() ? 'file' : entry.isSymbolicLink() ? 'link' : 'other', size: entry.size };
  } catch ({ code, message }) {
    return { code, message };
  }
})));`;

const IDLE_MS = 30_000;

interface Asked {
  path: string;
  resolve(look: FileInfo): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
let idle: NodeJS.Timeout | undefined;
let waiting: Asked[] = [];
/** Questions that the worker hasn't answered yet. It answers them in this order. */
let sent: Asked[][] = [];

function end(error: Error): void {
  const failed = sent.flat();
  sent = [];
  void worker?.terminate();
  worker = undefined;
  for (const { reject } of failed) reject(error);
}

function take(answers: Answer[]): void {
  const asked = sent.shift() ?? [];
  for (const [index, answer] of answers.entries()) {
    if ('kind' in answer) asked[index]?.resolve(answer);
    else asked[index]?.reject(Object.assign(new Error(answer.message), { code: answer.code }));
  }
  if (sent.length) return;
  worker?.unref();
  idle = setTimeout(end, IDLE_MS, new Error()).unref();
}

function send(): void {
  clearTimeout(idle);
  worker ??= new Worker(WORKER_CODE, { eval: true, execArgv: [] }).on('message', take).on('error', end);
  worker.ref();
  sent.push(waiting);
  worker.postMessage(waiting.map(({ path }) => path));
  waiting = [];
}

/** Returns the file's kind and size. Fails like `lstat` if there is no such file. */
export function readFileInfo(path: string): Promise<FileInfo> {
  return new Promise((resolve, reject) => {
    if (!waiting.length) setImmediate(send);
    waiting.push({ path, resolve, reject });
  });
}
