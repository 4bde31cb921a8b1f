import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { openSync, statSync } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';

/**
 * Socket paths can't be longer than about a hundred bytes. On macOS, a socket with a longer path is put into the user's own
 * temporary folder. On Linux, all users share the temporary folder, and another user could take the name there first. So on
 * Linux, the socket stays in `userData`, and an open handle gives it a short path.
 */
function addressOf(userData: string, temp: string): string {
  const nameOf = (...facts: unknown[]) => createHash('sha256').update(facts.join()).digest('hex').slice(0, 24);
  if (process.platform === 'win32') {
    // All users share the names of pipes. Other users can't see when the folder was made, so they can't guess this name.
    const { ino, birthtimeNs } = statSync(userData, { bigint: true });
    return `\\\\.\\pipe\\davedu-${nameOf(userData, ino, birthtimeNs)}`;
  }
  const path = join(userData, 'instance.sock');
  if (Buffer.byteLength(path) < 100) return path;
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userData, 'r')}/instance.sock`;
  return join(temp, `davedu-${nameOf(userData)}.sock`);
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

/**
 * Allows one instance for each user-data folder. If another instance is running, tells it about this start and returns null.
 * Call this function before the browser starts: a second browser with the same profile would only pass its window on to the
 * first one.
 */
export async function lockInstance(
  folders: { userData: string; temp: string },
  /** Returns true if this instance keeps running. */
  onSecondStart: () => boolean,
): Promise<InstanceLock | null> {
  await mkdir(folders.userData, { recursive: true, mode: 0o700 });
  const address = addressOf(folders.userData, folders.temp);
  for (;;) {
    const server = createServer(socket => {
      socket.on('error', () => {});
      if (onSecondStart()) socket.end('here');
    });
    server.listen(address);
    try {
      await once(server, 'listening');
      if (process.platform !== 'win32') await chmod(address, 0o600);
      server.unref();
      return { release: () => void server.close() };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
      if (await notifyInstance(address)) return null;
      // The process that used this address has ended, so nobody listens there any more.
      await rm(address, { force: true });
    }
  }
}
