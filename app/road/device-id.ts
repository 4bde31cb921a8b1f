/**
 * The computer's identifier for the cloud: the same at every start and for every account. It is a hash, so it doesn't reveal the
 * identifier that the system keeps.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { hostname, networkInterfaces } from 'node:os';
import { promisify } from 'node:util';
import { HEADER_NAMES, urlOf } from '../rules/cloud-paths.ts';
import { Failure } from '../rules/failure.ts';
import { setHeaders } from './fetch.ts';

/** Changing this changes the identifier of every machine. */
const SALT = 'davedu-desktop-machine-1:';

const run = async (file: string, args: string[]) =>
  (await promisify(execFile)(file, args, { encoding: 'utf8', windowsHide: true, timeout: 5000 })).stdout;

/** In containers and half-installed systems the file may be empty or missing: use host name and network hardware instead. */
async function linuxIdentifier(): Promise<string> {
  const own = await readFile('/etc/machine-id', 'utf8').catch(() => '');
  if (own.trim()) return own;
  const cards = Object.values(networkInterfaces()).flatMap(list => list?.filter(card => !card.internal) ?? []);
  return [hostname(), ...new Set(cards.map(card => card.mac).sort())].join();
}

interface Source {
  prefix: string;
  read(): Promise<string>;
  find: RegExp;
}

const sources: Partial<Record<NodeJS.Platform, Source>> = {
  win32: {
    prefix: 'win',
    read: () => run('reg.exe', ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid', '/reg:64']),
    find: /^\s*MachineGuid\s+REG_SZ\s+([0-9a-f-]{20,})\s*$/im,
  },
  darwin: {
    prefix: 'mac',
    read: () => run('/usr/sbin/ioreg', ['-rd1', '-c', 'IOPlatformExpertDevice']),
    find: /"IOPlatformUUID"\s*=\s*"([0-9a-f-]{20,})"/i,
  },
  linux: { prefix: 'linux', read: linuxIdentifier, find: /^\s*(\S.*?)\s*$/s },
};

async function readIdentity(platform: NodeJS.Platform): Promise<string> {
  const source = sources[platform];
  const own = source?.find.exec(await source.read())?.[1];
  if (!source || !own) throw new Failure('无法读取设备标识，请重启客户端');
  return `${source.prefix}-${createHash('sha256')
    .update(SALT + own.toLowerCase())
    .digest('hex')}`;
}

let identity: Promise<string> | undefined;

/** Returns this computer's identifier. It is read only once, but after a failure the next request tries again. */
export function machineIdentity(): Promise<string> {
  identity ??= readIdentity(process.platform).catch(error => {
    identity = undefined;
    throw error;
  });
  return identity;
}

export async function identifyRequest(request: Request, origin: string): Promise<Request> {
  if (urlOf(request).origin !== origin) return request;
  return setHeaders(request, { [HEADER_NAMES.machine]: await machineIdentity() });
}
