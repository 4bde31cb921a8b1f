// Checks whether a folder's disk answers before other code reads from it. A network share may be disconnected, or take minutes.
import { stat } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { deadline } from '../rules/deadline.ts';
import { Failure } from '../rules/failure.ts';
import { pool } from '../rules/queue.ts';

/** A sleeping disk wakes up in this time. */
const WAKING_MS = 10_000;
/** Lists wait only this long, and then show what the other disks have. */
export const LIST_WAITS_MS = 3000;
const SLOW_MS = 1000;
/** Errors that come from the disk itself, so it has answered. */
const ANSWERS = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM'];
const questions = new Map<string, { began: number; answer: Promise<boolean> }>();

const noAnswer = (cause?: unknown) =>
  new Failure('项目文件夹所在的磁盘没有响应，请确认它已连接后重试', { status: 503, code: 'ENODEV', cause });

const threads = pool(2);
const FREE_THREAD_MS = 50;

const WORKER_CODE = `
const { parentPort, workerData } = require('node:worker_threads');
let code = '';
try {
  require('node:fs').statSync(workerData);
} catch (error) {
  code = error.code;
}
parentPort.postMessage(code);`;

function askInNewThread(folder: string): Promise<void> {
  return new Promise((resolve, reject) => {
    new Worker(WORKER_CODE, { eval: true, execArgv: [], workerData: folder })
      .on('message', code => (code ? reject(Object.assign(new Error(code), { code })) : resolve()))
      .on('error', reject)
      .unref();
  });
}

/**
 * Node.js has four threads for file access, and a disk that doesn't answer blocks one of them for minutes. Only two of them may
 * check folders here, because the program needs the rest for its files. While both are busy, each check gets a new thread.
 */
async function askSystem(folder: string): Promise<void> {
  const release = await threads.enter(AbortSignal.timeout(FREE_THREAD_MS)).catch(() => undefined);
  if (!release) return askInNewThread(folder);
  await stat(folder).finally(release);
}

function ask(folder: string) {
  const began = performance.now();
  const age = () => performance.now() - began;
  const settle = (isThere: boolean) => {
    if (age() > WAKING_MS) throw noAnswer();
    return isThere;
  };
  const answer = askSystem(folder).then(
    () => settle(true),
    error => {
      if (!ANSWERS.includes(error.code)) throw noAnswer(error);
      return settle(error.code !== 'ENOENT');
    },
  );
  const question = { began, answer };
  questions.set(folder, question);
  const forget = () => void questions.delete(folder);
  const end = () => void (age() < SLOW_MS ? forget() : setTimeout(forget, 5 * SLOW_MS).unref());
  answer.then(end, end);
  return question;
}

/**
 * Whether the folder is there. Fails if the disk doesn't answer in time. The system may need minutes to give up on such a disk,
 * so callers for the same folder share one check. A slow answer is kept for some seconds, so that later callers don't wait again.
 */
export function reach(folder: string, patienceMs = WAKING_MS): Promise<boolean> {
  const { began, answer } = questions.get(folder) ?? ask(folder);
  const totalMs = Math.max(0, began + patienceMs - performance.now());
  const limit = deadline(undefined, { totalMs, total: noAnswer });
  return limit.wait(() => answer).finally(limit.close);
}
