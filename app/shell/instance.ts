import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { openSync, statSync } from 'node:fs';
import { chmod, mkdir, readdir, readlink, rm, symlink, unlink } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { basename, dirname, join } from 'node:path';

const hashOf = (...facts: unknown[]) => createHash('sha256').update(facts.join()).digest('hex').slice(0, 24);
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

/** All users share the names of pipes. Other users can't see when the folder was made, so they can't guess this name. */
function pipeOf(userData: string): string {
  const { ino, birthtimeNs } = statSync(userData, { bigint: true });
  return `\\\\.\\pipe\\davedu-${hashOf(userData, ino, birthtimeNs)}`;
}

/**
 * Returns the path that leads to the running instance's socket. Socket paths can't be longer than about a hundred bytes. On macOS,
 * a socket with a longer path is put into the user's own temporary folder. On Linux, all users share the temporary folder, and
 * another user could take the name there first. So on Linux, the socket stays in `userData`, and an open handle gives it a short path.
 */
function placeOf(userData: string, temp: string): string {
  const path = join(userData, 'instance.sock');
  if (Buffer.byteLength(`${path}-123456`) < 104) return path;
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userData, 'r')}/instance.sock`;
  return join(temp, `davedu-${hashOf(userData)}.sock`);
}

/**
 * Tells a running instance about this start. Returns true if that instance keeps running. If it is ending, the connection stays
 * open until it has ended, and the result is false. There is no time limit, because a busy instance answers late. An address that
 * refuses the connection was left behind by a killed process.
 */
function notifyInstance(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address);
    socket.once('data', () => {
      resolve(true);
      socket.destroy();
    });
    socket.once('error', () => resolve(false));
    socket.once('close', () => resolve(false));
  });
}

interface InstanceLock {
  release(): void;
}

async function listen(server: Server, address: string): Promise<void> {
  server.listen(address);
  await once(server, 'listening');
  server.unref();
}

/** Windows allows only one server for each pipe, and removes the pipe when its process ends. */
async function lockPipe(server: Server, pipe: string): Promise<InstanceLock | null> {
  for (;;) {
    try {
      await listen(server, pipe);
      return { release: () => void server.close() };
    } catch (error) {
      if (codeOf(error) !== 'EADDRINUSE') throw error;
      if (await notifyInstance(pipe)) return null;
    }
  }
}

/** Returns the numbers in the names of the links `place.1`, `place.2` and so on. */
async function linkNumbers(place: string): Promise<number[]> {
  const start = `${basename(place)}.`;
  const ends = (await readdir(dirname(place))).filter(name => name.startsWith(start)).map(name => name.slice(start.length));
  return ends.filter(end => /^\d{1,15}$/.test(end)).map(Number);
}

/** Removes a link and the socket that a killed instance has left behind it. What can't be removed does no harm. */
async function removeLink(link: string): Promise<void> {
  const socket = await readlink(link).catch(() => '');
  if (socket) await unlink(join(dirname(link), basename(socket))).catch(() => {});
  await rm(link, { recursive: true, force: true }).catch(() => {});
}

/**
 * A killed instance leaves its socket behind, and several starts may find it at the same time. None of them may remove the socket
 * of the one that was faster. So each socket has its own name, and a numbered link leads to it. The link with the highest number
 * is never removed. If no instance answers there, a start makes the next link, and only one start can succeed with that.
 *
 * This makes no folders and writes no files, because it must also work on a full disk.
 */
async function lockPlace(server: Server, place: string): Promise<InstanceLock | null> {
  const own = `${place}-${randomBytes(3).toString('hex')}`;
  await listen(server, own);
  await chmod(own, 0o600);
  for (;;) {
    const links = await linkNumbers(place);
    const last = Math.max(0, ...links);
    // Older versions have their socket at `place` itself.
    if ((await notifyInstance(place)) || (await notifyInstance(`${place}.${last}`))) {
      server.close();
      return null;
    }
    try {
      await symlink(basename(own), `${place}.${last + 1}`);
    } catch (error) {
      if (codeOf(error) === 'EEXIST') continue;
      throw error;
    }
    // Keep the last link: another start that is listing the folder right now may miss the new one, but must not miss both.
    for (const number of links) if (number < last) await removeLink(`${place}.${number}`);
    // Older versions look for a running instance here.
    await removeLink(place);
    await symlink(basename(own), place).catch(() => {});
    return { release: () => void server.close() };
  }
}

/**
 * Allows one instance for each user-data folder. If another instance is running, tells it about this start and returns null.
 * Call this function before the browser starts: a second browser with the same profile would only pass its window on to the
 * first one.
 */
export async function lockInstance(
  { userData, temp }: { userData: string; temp: string },
  /** Returns true if this instance keeps running. */
  onSecondStart: () => boolean,
): Promise<InstanceLock | null> {
  await mkdir(userData, { recursive: true, mode: 0o700 });
  const server = createServer(socket => {
    socket.on('error', () => {});
    if (onSecondStart()) socket.end('here');
  });
  return process.platform === 'win32' ? lockPipe(server, pipeOf(userData)) : lockPlace(server, placeOf(userData, temp));
}
