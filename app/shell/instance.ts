import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { openSync, statSync } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';

/**
 * Socket paths have a length limit of about a hundred bytes. On Linux, where all users share the temporary folder and could take
 * the name first, a deep folder is reached through a handle that stays open; on macOS each user has a temporary folder of his own.
 */
function addressOf(userData: string, temp: string): string {
  const nameOf = (...facts: unknown[]) => createHash('sha256').update(facts.join()).digest('hex').slice(0, 24);
  if (process.platform === 'win32') {
    // All users share the pipes too. Only this one can see when the folder was made, so nobody else can work the name out.
    const { ino, birthtimeNs } = statSync(userData, { bigint: true });
    return `\\\\.\\pipe\\davedu-${nameOf(userData, ino, birthtimeNs)}`;
  }
  const path = join(userData, 'instance.sock');
  if (Buffer.byteLength(path) < 100) return path;
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userData, 'r')}/instance.sock`;
  return join(temp, `davedu-${nameOf(userData)}.sock`);
}

/**
 * True when another instance is there and stays. Whoever holds the socket lives, even when it is too busy to answer; only an
 * address that refuses was left behind. An instance that is about to end keeps the line open for as long as it takes.
 */
function tell(address: string): Promise<boolean> {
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
 * One program for each user-data folder. Resolves with null when another instance holds the place; it has then heard of this
 * start. Must come before the browser: a second one on the same profile would only hand over to the first.
 */
export async function takeInstance(
  folders: { userData: string; temp: string },
  /** Says whether this instance stays. */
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
      if (await tell(address)) return null;
      // Left behind by a process that was ended: nobody listens there any more.
      await rm(address, { force: true });
    }
  }
}
