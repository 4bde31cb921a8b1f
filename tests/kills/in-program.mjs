// Loaded into the main process before its own code, in tests that kill the program. The test chooses a disk operation. This
// file makes that operation wait forever, so that the test can kill the program there. It also records which files have
// unflushed bytes, sets the clock as the test wants it, and adds `probePage` to the pages. The test and this file exchange
// messages as files in the folder DAVEDU_TEST_KILLS.
import { appendFileSync, fstatSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import disk from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { advanceClock } from './clock.mjs';
import { probePage } from './in-page.mjs';

const inFolder = name => join(process.env.DAVEDU_TEST_KILLS, name);
const readOrders = () => JSON.parse(readFileSync(inFolder('orders.json'), 'utf8'));
let orders = readOrders();
let stepsUnderWay = 0;

// Timers under 10 s keep the machine's time. Some of them check whether the window still answers. With the test's clock, a
// working window would seem to hang.
const runTimers = advanceClock(() => orders.ahead, 10_000);
setInterval(() => {
  if (stepsUnderWay) return;
  orders = readOrders();
  runTimers();
}, 50).unref();

const seen = new Map();
function isAimedAt(step, path) {
  const { disk: aim } = readOrders();
  if (aim?.step !== step || !new RegExp(aim.path).test(String(path).replaceAll('\\', '/'))) return null;
  seen.set(aim.id, (seen.get(aim.id) ?? 0) + 1);
  return seen.get(aim.id) === aim.skip + 1 ? aim : null;
}

async function step(name, path, work) {
  const aim = isAimedAt(name, path);
  stepsUnderWay++;
  let result;
  try {
    if (aim?.when !== 'before') result = await work();
  } catch (error) {
    // A step that failed doesn't count. The kill waits for the next step that fits.
    if (aim) seen.set(aim.id, aim.skip);
    throw error;
  } finally {
    stepsUnderWay--;
  }
  if (!aim) return result;
  writeFileSync(inFolder('hit'), String(aim.id));
  return new Promise(() => {});
}

/** How many writes each file with unflushed bytes has had. unflushed.jsonl tells how many bytes of each file are safe. */
const unflushed = new Map();
writeFileSync(inFolder('unflushed.jsonl'), '');
const idOf = ({ ino, birthtimeMs }) => `${ino}:${birthtimeMs}`;
const noteSafe = (id, size) => appendFileSync(inFolder('unflushed.jsonl'), `${JSON.stringify([id, size])}\n`);
function noteWrite(entry, safeSize) {
  const id = idOf(entry);
  if (!unflushed.has(id)) noteSafe(id, safeSize);
  unflushed.set(id, (unflushed.get(id) ?? 0) + 1);
}

const real = { ...disk };
for (const [name, kind, at] of [
  ['rename', 'rename', 1],
  ['link', 'link', 1],
  ['unlink', 'remove', 0],
  ['rm', 'remove', 0],
  ['mkdir', 'mkdir', 0],
]) {
  disk[name] = (...values) => step(kind, values[at], () => real[name](...values));
}
disk.copyFile = (from, to, mode) =>
  step('write', to, async () => {
    await real.copyFile(from, to, mode);
    noteWrite(statSync(to), 0);
  });
disk.writeFile = (path, content, options) =>
  step('write', path, async () => {
    await real.writeFile(path, content, options);
    if (!options?.flush) noteWrite(statSync(path), 0);
  });

disk.open = async (path, ...rest) => {
  const handle = await real.open(path, ...rest);
  for (const name of ['write', 'writev', 'writeFile', 'appendFile']) {
    const write = handle[name].bind(handle);
    handle[name] = (...values) =>
      step('write', path, () => {
        const entry = fstatSync(handle.fd);
        noteWrite(entry, entry.size);
        return write(...values);
      });
  }
  for (const name of ['sync', 'datasync']) {
    const flush = handle[name].bind(handle);
    handle[name] = () =>
      step('flush', path, async () => {
        const entry = fstatSync(handle.fd);
        const id = idOf(entry);
        const writes = unflushed.get(id);
        await flush();
        if (!writes) return;
        const whole = unflushed.get(id) === writes;
        if (whole) unflushed.delete(id);
        noteSafe(id, whole ? null : entry.size);
      });
  }
  return handle;
};

disk.readFile = async (path, options) => {
  const content = await real.readFile(path, options);
  if (!String(path).endsWith(join('in-page', 'page.js'))) return content;
  return `(${probePage})(${advanceClock}, ${orders.page});${content}`;
};
syncBuiltinESMExports();
