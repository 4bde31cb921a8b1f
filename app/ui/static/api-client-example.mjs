#!/usr/bin/env node
// Rozudovu 视频 API 示例客户端。需要 Node.js 22 或更新版本，不依赖任何软件包。
//
// 一个状态文件对应一个付费任务。请求和幂等键先写入状态文件，然后才提交；因此中断后用同一状态文件再次运行即可恢复，不会重复创建。
//
//   API_BASE            站点的 HTTPS 根地址
//   API_KEY             只放在环境变量里，不会写入任何文件
//   REQUEST_FILE        创建请求（JSON），新任务必填
//   CONFIRM_CREATE=1    确认新建任务（会计费）；恢复时不需要
//   CREATE_STATE        状态文件，默认 create-state.json
//   OUTPUT_FILE         成片路径，默认为状态文件路径加 .mp4
//   MAX_DOWNLOAD_BYTES  成片大小上限，默认 2 GiB
import { createHash, randomUUID } from 'node:crypto';
import { closeSync, constants, createReadStream, openSync, realpathSync, rmSync } from 'node:fs';
import { copyFile, link, open, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';

const PLACEHOLDER_ORIGIN = 'https://your-site.invalid';
/**
 * A reply with one of these codes ends automatic creation, even if it doesn't say that it can't be
 * retried.
 */
const STOP_CODES = ['request_state_uncertain', 'idempotency_outcome_unknown', 'task_deleted', 'idempotency_task_expired'];
/**
 * Only polling uses this list. It treats these statuses as a reason to wait and ask again, not as
 * an answer about the task.
 */
const TRANSIENT_STATUSES = [408, 429, 500, 502, 503, 504];
const REDIRECTS = [301, 302, 303, 307, 308];
const INCOMPLETE = '下载长度不完整，保留状态文件重试下载';

function fail(message) {
  throw new Error(message);
}

/** 文件不存在时返回 null，其他错误照常抛出。 */
const unlessMissing = work => work.catch(error => (error.code === 'ENOENT' ? null : Promise.reject(error)));

/**
 * Turns Retry-After into milliseconds, with a floor of 1000. "120" gives 120000, "0" gives 1000,
 * and a date ten seconds ahead gives about 10000. A date in the past ends at the floor, while a
 * missing or unreadable value gives 3000.
 */
function replyDelay(headers) {
  const value = headers.get('retry-after')?.trim();
  if (!value) return 3000;
  const seconds = Number(value);
  return Math.max(1000, Number.isFinite(seconds) ? seconds * 1000 : Date.parse(value) - Date.now() || 3000);
}

/**
 * Accepts an HTTPS address with no path, credentials, query or fragment. The returned origin has
 * no trailing slash, so request paths that start with one can be appended directly. An unset
 * API_BASE arrives as the placeholder and is refused with the same message.
 */
function originOf(base) {
  const url = URL.canParse(base) ? new URL(base) : null;
  const isRoot = url?.protocol === 'https:' && url.pathname === '/' && !(url.username || url.password || url.search || url.hash);
  if (!isRoot || url.hostname === new URL(PLACEHOLDER_ORIGIN).hostname) fail('API_BASE 必须是你的 HTTPS 站点根地址');
  return url.origin;
}

/**
 * Reads the file as a stream, so a large video isn't held in memory as a whole.
 */
async function hashOf(file) {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

/** 硬链接一步到位，中断时不会留下半个成片；不支持时才复制。两种方式都不覆盖已有文件。 */
const place = (from, to) =>
  link(from, to).catch(error => (error.code === 'EEXIST' ? Promise.reject(error) : copyFile(from, to, constants.COPYFILE_EXCL)));

/** 连接中断只需重新下载；写入磁盘时的故障则照原样报告。 */
async function* piecesOf(body) {
  try {
    // Only errors from reading the body reach the catch. If the consumer's loop throws, for
    // example on a full disk, the generator is closed instead and that error passes through
    // unchanged.
    yield* body;
  } catch {
    fail(INCOMPLETE);
  }
}

/** 本进程正在运行的任务的锁文件。进程退出时（包括 Ctrl+C）会移除，之后即可直接恢复；被强制终止时会留下。 */
const locks = new Set();
/**
 * The removal is synchronous because Node runs no asynchronous work after the exit event.
 */
const removeLocks = () => {
  for (const file of locks) rmSync(file, { force: true });
};
/** 嵌入本模块的程序若自己处理信号，何时退出由它决定。 */
const exitUnlessHandled = (signal, number) => {
  // A count of 1 means that only this listener is registered. Exiting fires the exit event, which
  // removes the locks; SIGINT is 2, so the exit code is 130.
  if (process.listenerCount(signal) === 1) process.exit(128 + number);
};
/**
 * One table serves both registration and removal, since process.off needs the same function that
 * process.on was given.
 */
const LISTENERS = { exit: removeLocks, SIGINT: exitUnlessHandled, SIGTERM: exitUnlessHandled, SIGHUP: exitUnlessHandled };

function lock(file) {
  // Listeners are attached for the first lock only, so several runs in one process share one set.
  if (!locks.size) for (const [event, listener] of Object.entries(LISTENERS)) process.on(event, listener);
  try {
    // 同步创建：信号不会在创建与登记之间到达。
    closeSync(openSync(file, 'wx', 0o600));
    locks.add(file);
  } catch (error) {
    // Called without a file, this deletes nothing. It only detaches the listeners if no other run
    // holds a lock.
    unlock();
    if (error.code === 'EEXIST') fail('此状态文件已被占用；如上次进程意外退出，请确认它已停止后手动移除 .lock 文件');
    throw error;
  }
}

function unlock(file) {
  // Only a file registered by this process is deleted, so another process's lock stays in place.
  if (locks.delete(file)) rmSync(file, { force: true });
  if (!locks.size) for (const [event, listener] of Object.entries(LISTENERS)) process.off(event, listener);
}

/** 一次运行。state 是状态文件的内容，只通过 save 落盘。 */
class Run {
  constructor({ settings, fetcher, pause, maxWaitMs }) {
    Object.assign(this, { settings, fetcher, pause });
    this.origin = originOf(settings.API_BASE || PLACEHOLDER_ORIGIN);
    if (!settings.API_KEY) fail('请设置 API_KEY');
    this.authorization = { Authorization: `Bearer ${settings.API_KEY}` };
    this.file = resolve(settings.CREATE_STATE || 'create-state.json');
    // The time limit covers the whole run, from the account check through creating and polling.
    this.deadline = Date.now() + maxWaitMs;
    this.state = {};
  }

  /**
   * Merges the change into memory, then writes everything to a temporary file and flushes it
   * before the rename. An interruption during writing leaves the previous state file intact.
   */
  async save(change = {}) {
    Object.assign(this.state, change);
    const handle = await open(`${this.file}.tmp`, 'w', 0o600);
    try {
      await handle.writeFile(JSON.stringify(this.state, null, 2));
      await handle.sync();
    } finally {
      await handle.close();
    }
    await rename(`${this.file}.tmp`, this.file);
  }

  /**
   * The stop mark is saved before the error is thrown, so load refuses this state file on later
   * runs as well.
   */
  async stop(change, message) {
    await this.save({ stop: true, ...change });
    fail(message);
  }

  async wait(ms) {
    // Fails at once rather than sleeping past the deadline: with 5 seconds left, a wait of 8
    // seconds throws immediately.
    if (Date.now() + ms >= this.deadline) fail('本次等待结束，保留原状态文件稍后恢复');
    await this.pause(ms);
  }

  /** 服务端要求的等待也写入状态文件，下一次运行同样遵守。 */
  async waitAsAdvised(ms) {
    await this.save({ nextAttemptAt: Date.now() + ms });
    await this.wait(ms);
  }

  /**
   * An HTTP error status is returned as data for the caller to judge. It rejects on network
   * errors, timeouts, redirects and replies that aren't JSON. A JSON null becomes an empty object,
   * so callers can read fields without a check.
   */
  async request(path, { headers, ...init } = {}) {
    const response = await this.fetcher(this.origin + path, {
      ...init,
      headers: { ...this.authorization, ...headers },
      redirect: 'error',
      signal: AbortSignal.timeout(120_000),
    });
    const body = await response.json().catch(() => fail('响应不是有效 JSON；保留原状态文件恢复，勿新建任务'));
    return { ok: response.ok, status: response.status, delay: replyDelay(response.headers), body: body ?? {} };
  }

  /**
   * Checks the account first, because its name becomes the owner of a new state or must match the
   * owner of a saved one. Without a state file, control passes to prepare.
   */
  async load() {
    const { ok, status, body } = await this.request('/v1/balance');
    if (!ok || !body.username) fail(`Key 或账号检查失败（HTTP ${status}）`);
    const text = await unlessMissing(readFile(this.file, 'utf8'));
    if (text === null) return this.prepare(body.username);
    // A file that holds only null becomes an empty object and then fails the version check.
    this.state = JSON.parse(text) ?? {};
    const { version, origin, owner, stop, nextAttemptAt } = this.state;
    if (version !== 1 || origin !== this.origin || owner !== body.username) fail('状态文件的站点或账号不匹配，停止恢复');
    if (stop) fail('此任务已停止自动操作，请凭状态文件中的任务/追踪编号核对；不要另建请求');
    // A state that never had to wait has no nextAttemptAt, and comparing undefined with a number
    // is false.
    if (nextAttemptAt > Date.now()) await this.wait(nextAttemptAt - Date.now());
  }

  /**
   * Validates a new task and saves it without an id, which is what makes runClient go on to
   * create. Nothing is written until the request fits the current model list.
   */
  async prepare(owner) {
    const { CONFIRM_CREATE, REQUEST_FILE } = this.settings;
    if (CONFIRM_CREATE !== '1') fail('新建会计费：核对请求后设置 CONFIRM_CREATE=1；恢复旧任务必须使用原 CREATE_STATE');
    if (!REQUEST_FILE) fail('请设置 REQUEST_FILE');
    // JSON.parse rejects a leading byte order mark, which some editors add.
    const request = JSON.parse((await readFile(REQUEST_FILE, 'utf8')).replace(/^\uFEFF/, ''));
    const models = await this.request('/v1/models');
    if (!models.ok) fail('读取模型失败');
    const model = models.body.data?.find(({ id }) => id === request?.model);
    const { resolution, duration, ratio } = request?.parameters ?? {};
    // Resolution and duration must be listed for the model. The ratio must be present, but it is
    // checked against a list only if the model has one.
    const fits =
      model?.resolutions?.some(({ value }) => value === resolution) &&
      model.durations?.includes(duration) &&
      ratio &&
      (model.allowed_ratios?.includes(ratio) ?? true);
    if (!fits) fail('请求的模型 ID 或参数不在当前配置中');
    const createdAt = new Date().toISOString();
    await this.save({
      version: 1,
      origin: this.origin,
      owner,
      idempotencyKey: randomUUID(),
      request,
      createdAt,
      stage: 'prepared',
    });
  }

  /** 每次重试都使用同一个幂等键和同一份请求体。 */
  async create() {
    const { state } = this;
    for (let attempt = 0; attempt < 3; attempt++) {
      const reply = await this.request('/v1/videos', {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'Idempotency-Key': state.idempotencyKey },
        body: JSON.stringify(state.request),
      }).catch(() => null);
      // No usable reply means that the outcome is unknown. Sending again under the same key is how
      // the next attempt finds out.
      if (!reply) {
        await this.wait(3000);
        continue;
      }
      const { ok, status, body } = reply;
      // The code may be inside an error object or at the top level of the body.
      const code = body.error && typeof body.error === 'object' ? body.error.code : body.code;
      // Status and tracking number are set in memory here. Accepting, stopping and waiting each
      // save the state afterwards, so they reach the disk in every branch.
      state.httpStatus = status;
      if (body.local_task_id) state.local_task_id = body.local_task_id;
      // A successful status without an id isn't acceptance. It falls through to the checks below
      // and ends in a stop.
      if (ok && typeof body.id === 'string' && body.id) return this.save({ id: body.id, stage: 'accepted' });
      if (body.retryable === false || STOP_CODES.includes(code)) {
        await this.stop({ code: code || 'not_retryable' }, '提交状态需人工核对，已保存追踪编号并停止自动创建');
      }
      // Both flags must be explicit; a missing one doesn't count as proof that nothing was
      // submitted.
      const notSubmitted = body.video_submitted === false && body.pre_submit_validation === true;
      const limited = status === 429 && (code === 'rate_limit_exceeded' || notSubmitted);
      // Retried are a 429 that is a plain rate limit or provably wasn't submitted, and a 409 for a
      // request still in progress. Anything else, such as a 500, stops the task because creation
      // can't be ruled out.
      if (!limited && !(status === 409 && code === 'request_in_progress')) {
        await this.stop({ code: code || 'create_rejected' }, `创建未确认（HTTP ${status}），请检查原状态文件，不要重复创建`);
      }
      await this.waitAsAdvised(reply.delay);
    }
    fail('创建结果仍待确认，保留原状态文件稍后恢复');
  }

  /**
   * Returns at once if a resumed state is already past this stage. Lost replies don't count as
   * failure; only the deadline or a definite answer ends the loop.
   */
  async poll() {
    let interval = 2000;
    while (!['succeeded', 'downloaded'].includes(this.state.stage)) {
      if (Date.now() >= this.deadline) fail('查询等待结束；任务未判为失败，使用原状态文件继续查询');
      const reply = await this.request(`/v1/videos/${encodeURIComponent(this.state.id)}`).catch(() => null);
      if (reply && TRANSIENT_STATUSES.includes(reply.status)) {
        // The interval isn't doubled here, because the server sets the pace.
        await this.waitAsAdvised(Math.max(interval, reply.delay));
        continue;
      }
      if (reply && (await this.record(reply))) return;
      // A reply without Retry-After carries a delay of 3000, so the waits are 3, 4, 8 and then 15
      // seconds. A lost reply has no delay and waits for the interval alone.
      await this.wait(Math.max(interval, reply?.delay ?? 0));
      interval = Math.min(15_000, interval * 2);
    }
  }

  /** 保存一次查询结果；成片就绪时返回 true。 */
  async record({ ok, status, body }) {
    if (!ok) fail(`查询失败（HTTP ${status}），保留任务编号，不重新创建`);
    // Resetting nextAttemptAt clears an earlier imposed wait, so a resumed run can ask
    // immediately.
    Object.assign(this.state, {
      status: body.status,
      billing: body.billing,
      updatedAt: new Date().toISOString(),
      nextAttemptAt: 0,
    });
    if (['failed', 'canceled', 'cancelled'].includes(body.status)) {
      await this.stop({ stage: 'failed' }, '任务已结束且未成功；请核对账务，不会自动重建');
    }
    // A succeeded status with HTTP 202 or a pending result means the file isn't ready yet, so
    // polling goes on.
    const ready = body.status === 'succeeded' && status !== 202 && body.result_pending !== true;
    await this.save(ready ? { stage: 'succeeded' } : {});
    return ready;
  }

  /** 手动跟随跳转：Key 只发给本站。 */
  async content() {
    // One signal is shared by all hops, so the five minutes cover the redirects together, not each
    // one.
    const signal = AbortSignal.timeout(300_000);
    let url = new URL(`/v1/videos/${encodeURIComponent(this.state.id)}/content`, this.origin);
    for (let redirects = 0; ; redirects++) {
      // Spreading false adds nothing, so other origins get no key. Identity encoding keeps the
      // received byte count comparable with Content-Length.
      const headers = { 'Accept-Encoding': 'identity', ...(url.origin === this.origin && this.authorization) };
      const response = await this.fetcher(url.href, { headers, redirect: 'manual', signal });
      if (!REDIRECTS.includes(response.status)) return response;
      await response.body?.cancel();
      const location = response.headers.get('location');
      // Five redirects are followed; a sixth fails.
      if (!location || redirects === 5) fail('下载跳转无效，保留状态文件重试');
      url = new URL(location, url);
      if (url.protocol !== 'https:' || url.username || url.password) fail('下载地址不安全，已停止');
    }
  }

  /**
   * Streams the video into the partial file while counting and hashing it. It returns the hash and
   * size only after length and file signature have been checked; the final path isn't touched
   * here.
   */
  async receive(partial) {
    const { status, headers, body } = await this.content();
    const refuse = async message => {
      await body?.cancel();
      fail(message);
    };
    if (status !== 200 || !body || !/^video\//i.test(headers.get('content-type') ?? ''))
      await refuse('成片暂不可下载，保留状态文件重试下载');
    const limit = Number(this.settings.MAX_DOWNLOAD_BYTES || 2 ** 31);
    const announced = headers.has('content-length') ? Number(headers.get('content-length')) : null;
    // A limit that isn't a number becomes NaN and is refused, since comparing with NaN would never
    // trigger the size check below.
    const validLimit = Number.isFinite(limit) && limit > 0;
    if (!validLimit || (announced !== null && !(announced > 0 && announced <= limit))) await refuse('成片长度异常或超出下载上限');

    const hash = createHash('sha256');
    let bytes = 0;
    let head = Buffer.alloc(0);
    // Opening fails if the file exists, so download must remove a leftover first.
    const handle = await open(partial, 'wx', 0o600);
    try {
      for await (const chunk of piecesOf(body)) {
        bytes += chunk.length;
        // Checked while receiving, because the length may be unannounced or wrong.
        if (bytes > limit) fail('成片超出下载上限');
        // Chunks can be tiny, so the first 32 bytes are gathered across as many as it takes.
        if (head.length < 32) head = Buffer.concat([head, chunk.subarray(0, 32 - head.length)]);
        hash.update(chunk);
        await handle.writeFile(chunk);
      }
      await handle.sync();
    } finally {
      await handle.close();
    }
    if (!bytes || (announced !== null && bytes !== announced)) fail(INCOMPLETE);
    if (head.toString('latin1', 4, 8) !== 'ftyp' && head.toString('hex', 0, 4) !== '1a45dfa3') {
      fail('成片内容不是支持的 MP4/WebM，未写入最终文件');
    }
    return { sha256: hash.digest('hex'), bytes };
  }

  /**
   * Safe to repeat after an interruption: it either recognizes a finished file by its hash or
   * starts the download from the beginning.
   */
  async download() {
    const { state } = this;
    const wanted = this.settings.OUTPUT_FILE && resolve(this.settings.OUTPUT_FILE);
    if (state.output && wanted && wanted !== state.output) fail('下载路径已锁定，请继续使用原输出路径');
    const output = state.output || wanted || `${this.file}.mp4`;
    const existing = await unlessMissing(hashOf(output));
    // A match means that an earlier run placed the file but didn't record it, so only the last
    // save remains. Without a saved hash, any existing file is refused.
    if (existing && existing !== state.sha256) fail('输出路径已有不同文件，不覆盖；请更换 OUTPUT_FILE');
    const partial = `${this.file}.video.part`;
    await rm(partial, { force: true });
    if (!existing) {
      // Path and hash are saved before the file is placed. In the reverse order, a crash in
      // between would leave a file that the next run takes for someone else's.
      await this.save({ output, ...(await this.receive(partial)) });
      await place(partial, output);
      await rm(partial);
    }
    await this.save({ output, stage: 'downloaded' });
    return { id: state.id, output, sha256: state.sha256 };
  }
}

export async function runClient({ settings = process.env, fetcher = fetch, pause = sleep, maxWaitMs = 1_800_000 } = {}) {
  const run = new Run({ settings, fetcher, pause, maxWaitMs });
  const lockFile = `${run.file}.lock`;
  // The lock comes before the state is read, so two runs can't both find no state and create two
  // tasks.
  lock(lockFile);
  try {
    await writeFile(lockFile, String(process.pid));
    await run.load();
    // A saved id means that the task was accepted, so a resumed run goes straight to polling.
    if (!run.state.id) await run.create();
    await run.poll();
    return await run.download();
  } finally {
    unlock(lockFile);
  }
}

function isMainScript() {
  try {
    // Resolving the path lets a start through a symbolic link count. If there is no script path,
    // this throws and the module counts as imported.
    return realpathSync(process.argv[1]) === fileURLToPath(import.meta.url);
  } catch {
    return false;
  }
}

if (isMainScript()) {
  try {
    console.log('已完成', JSON.stringify(await runClient()));
  } catch (error) {
    console.error(error.message);
    // Setting the code instead of calling exit lets pending output finish.
    process.exitCode = 1;
  }
}
