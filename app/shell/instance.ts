import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';

const answerMs = 2000;

/** Socket paths have a length limit of about a hundred bytes, so a deep folder gets a short name elsewhere. */
function addressOf(userData: string, temp: string): string {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\davedu-${name}`;
  const path = join(userData, 'instance.sock');
  return Buffer.byteLength(path) < 100 ? path : join(temp, `davedu-${process.getuid?.()}-${name}.sock`);
}

/**
 * True when another instance is there. Whoever holds the socket lives, even when it is too busy to answer; only an address
 * that refuses was left behind.
 */
function tell(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address);
    const done = (answer: boolean) => {
      socket.destroy();
      resolve(answer);
    };
    socket.setTimeout(answerMs, () => done(true));
    socket.once('data', () => done(true));
    socket.once('error', () => done(false));
  });
}

export interface InstanceLock {
  release(): Promise<void>;
}

/**
 * One program for each user-data folder. Resolves with null when another instance holds the place; it has then heard of this
 * start. Must come before the browser: a second one on the same profile would only hand over to the first.
 */
export async function takeInstance(
  folders: { userData: string; temp: string },
  onSecondStart: () => void,
): Promise<InstanceLock | null> {
  const address = addressOf(folders.userData, folders.temp);
  await mkdir(folders.userData, { recursive: true, mode: 0o700 });
  for (let attempt = 0; attempt < 3; attempt++) {
    const server = createServer(socket => {
      socket.on('error', () => {});
      socket.end('here');
      onSecondStart();
    });
    server.listen(address);
    try {
      await once(server, 'listening');
      if (process.platform !== 'win32') await chmod(address, 0o600);
      server.unref();
      return {
        release: () => new Promise(resolve => server.close(() => resolve())),
      };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
      if (await tell(address)) return null;
      // Left behind by a process that was ended: nobody listens there any more.
      await rm(address, { force: true });
    }
  }
  return null;
}
