import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { openSync, rmdirSync, statSync, unlinkSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm, unlink } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';

const hashOf = (...facts: unknown[]) => createHash('sha256').update(facts.join()).digest('hex').slice(0, 24);
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

/** All users share the names of pipes. Other users can't see when the folder was made, so they can't guess this name. */
function pipeOf(userData: string): string {
  const { ino, birthtimeNs } = statSync(userData, { bigint: true });
  return `\\\\.\\pipe\\davedu-${hashOf(userData, ino, birthtimeNs)}`;
}

/**
 * Returns the folder for the running instance's socket. Socket paths can't be longer than about a hundred bytes. On macOS, if the
 * path is longer, the folder is in the user's own temporary folder. On Linux, all users share the temporary folder, and another
 * user could take the name there first. So on Linux, the folder stays in `userData`, and an open handle gives it a short path.
 */
function placeOf(userData: string, temp: string): string {
  const path = join(userData, 'instance.sock');
  if (Buffer.byteLength(`${path}-123456/123456`) < 104) return path;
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

/** Returns the addresses in `place`. Older versions had a socket there, not a folder. */
async function socketsIn(place: string): Promise<string[]> {
  try {
    return (await readdir(place)).map(name => join(place, name));
  } catch (error) {
    if (codeOf(error) === 'ENOTDIR') return [place];
    if (codeOf(error) === 'ENOENT') return [];
    throw error;
  }
}

/**
 * A killed instance leaves its socket behind, and several starts may find it at the same time. None of them may remove the socket
 * of the one that was faster. So each socket has its own name, and its folder is renamed to `place` once the socket is listening.
 * Renaming fails while `place` contains a socket.
 */
async function lockPlace(server: Server, place: string): Promise<InstanceLock | null> {
  const own = await mkdtemp(`${place}-`);
  const name = own.slice(-6);
  await listen(server, join(own, name));
  for (;;) {
    try {
      await rename(own, place);
      return {
        release() {
          server.close();
          try {
            unlinkSync(join(place, name));
            rmdirSync(place);
          } catch {
            // Another instance has taken the place already.
          }
        },
      };
    } catch (error) {
      if (!['ENOTEMPTY', 'EEXIST', 'ENOTDIR'].includes(codeOf(error))) throw error;
    }
    for (const address of await socketsIn(place)) {
      if (await notifyInstance(address)) {
        server.close();
        await rm(own, { recursive: true, force: true });
        return null;
      }
      // The process that used this address has ended. Another start may already have removed its socket or put a folder there.
      await unlink(address).catch(error => {
        if (!['ENOENT', 'EISDIR', 'EPERM'].includes(codeOf(error))) throw error;
      });
    }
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
