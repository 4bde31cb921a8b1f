/**
 * Looks at files for listings of thousands. The look itself takes microseconds, but asking the system for each file by itself costs
 * this thread several times as much, and a sleeping disk must not hold it: so a thread of its own looks at all that are asked for
 * together.
 */
import { Worker } from 'node:worker_threads';

interface FileLook {
  kind: 'file' | 'link' | 'other';
  size: number;
}

type Answer = FileLook | { code: string; message: string };

/** As text, since it has to run wherever this file is bundled into. */
const LOOK = `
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
  resolve(look: FileLook): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
let idle: NodeJS.Timeout | undefined;
let waiting: Asked[] = [];
/** Sent to the worker, which answers in the same order. */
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
  worker ??= new Worker(LOOK, { eval: true, execArgv: [] }).on('message', take).on('error', end);
  worker.ref();
  sent.push(waiting);
  worker.postMessage(waiting.map(({ path }) => path));
  waiting = [];
}

/** Fails like `lstat` when there is nothing. */
export function lookAt(path: string): Promise<FileLook> {
  return new Promise((resolve, reject) => {
    if (!waiting.length) setImmediate(send);
    waiting.push({ path, resolve, reject });
  });
}
