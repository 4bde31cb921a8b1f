import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissing, writeBytes } from '../disk/record-file.ts';
import { onPath, powerShell, runProgram } from './programs.ts';
import type { TextProtection } from './types.ts';

/** Where the system keeps secrets for its current user. */
interface KeyStore {
  /** Returns null if there is no key. Fails if there may be a key that can't be read now, so that it is never replaced. */
  read(): Promise<Buffer | null>;
  write(key: Buffer): Promise<boolean>;
}

const keyOf = (text: string): Buffer | null => {
  const key = Buffer.from(text.trim(), 'base64');
  return key.length === 32 ? key : null;
};

const MAC_NOT_FOUND = 44;

const readIfThere = (file: string): Promise<string> =>
  readFile(file, 'utf8').catch(error => (isMissing(error) ? '' : Promise.reject(error)));

function keyStore(name: string, folder: string): KeyStore | null {
  if (process.platform === 'darwin') {
    const security = '/usr/bin/security';
    return {
      read: async () => {
        const { code, output } = await runProgram(security, ['find-generic-password', '-s', name, '-a', 'texts', '-w']);
        if (code !== 0 && code !== MAC_NOT_FOUND) throw new Error('The key chain refused');
        return code === 0 ? keyOf(output) : null;
      },
      // Pass the key over standard input, because other programs can read the command line.
      write: async key =>
        (await runProgram(security, ['-i'], `add-generic-password -U -s ${name} -a texts -w ${key.toString('base64')}\n`))
          .code === 0,
    };
  }
  if (process.platform === 'win32') {
    // Windows encrypts the key for the current user but doesn't store it, so the encrypted key is kept in our own folder.
    const file = join(folder, 'protection.dpapi');
    const protect = async (operation: 'Protect' | 'Unprotect', data: string) => {
      const script = `Add-Type -AssemblyName System.Security; $b = [Convert]::FromBase64String($in.data);
        Write-Answer ([Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($b, $null, 'CurrentUser')))`;
      const { code, output } = await powerShell(script, { data }).catch(() => ({ code: null, output: '' }));
      return code === 0 ? output : '';
    };
    const open = async (data: string) => keyOf(await protect('Unprotect', data)) ?? keyOf(await protect('Unprotect', data));
    return {
      read: async () => {
        const data = await readIfThere(file);
        if (!data) return null;
        const key = await open(data);
        if (!key) throw new Error('The system did not open the key');
        return key;
      },
      write: async key => {
        const data = await protect('Protect', key.toString('base64'));
        // Store the key only if Windows can decrypt it again. Otherwise the texts would be unreadable after the next start.
        if (!data || !(await open(data))) return false;
        await writeBytes(file, data, { mode: 0o600 });
        return true;
      },
    };
  }
  if (!process.env['DBUS_SESSION_BUS_ADDRESS'] || !onPath('secret-tool')) return null;
  const attributes = ['application', name, 'purpose', 'texts'];
  return {
    read: async () => {
      const { code, output } = await runProgram('secret-tool', ['lookup', ...attributes]);
      if (code === 0) return keyOf(output);
      // If the user closes the password prompt, `lookup` fails as if there were no key. `search` also finds locked entries,
      // and doesn't show a prompt.
      const listed = await runProgram('secret-tool', ['search', '--all', ...attributes]);
      if (listed.code !== 0 || listed.output) throw new Error('The key ring is locked');
      return null;
    },
    write: async key =>
      (await runProgram('secret-tool', ['store', `--label=${name}`, ...attributes], key.toString('base64'))).code === 0,
  };
}

/** Returns the key to use when the system's key store can't be used. Only the permissions of its file protect this key. */
async function fileKey(folder: string): Promise<Buffer> {
  const file = join(folder, 'protection.key');
  const key = randomBytes(32);
  const text = await readIfThere(file).catch(() => null);
  // If the file can't be read now, leave it as it is and use a new key for this run.
  if (text === null) return key;
  const kept = keyOf(text);
  if (kept) return kept;
  await writeBytes(file, key.toString('base64'), { mode: 0o600 });
  return key;
}

interface FoundKey {
  key: Buffer;
  keptBy: TextProtection['keptBy'];
  refused?: TextProtection['refused'];
}

async function findKey(name: string, folder: string): Promise<FoundKey> {
  const store = keyStore(name, folder);
  try {
    const kept = await store?.read();
    if (kept) return { key: kept, keptBy: 'system' };
    const key = randomBytes(32);
    // Read the key back: if the store didn't really keep it, all texts would be lost at the next start.
    if ((await store?.write(key)) && (await store?.read())?.equals(key)) return { key, keptBy: 'system' };
  } catch {
    return { key: await fileKey(folder), keptBy: 'file', refused: true };
  }
  return { key: await fileKey(folder), keptBy: 'file' };
}

export interface ProtectedTexts extends TextProtection {
  /**
   * Returns an empty text if nothing is stored under the name. Fails if a stored text can't be read, so that the caller doesn't
   * overwrite it.
   */
  read(name: string): Promise<string>;
  /** Returns false if the text could not be stored. */
  write(name: string, text: string): Promise<boolean>;
}

export async function openProtection(name: string, userData: string): Promise<ProtectedTexts> {
  await mkdir(userData, { recursive: true, mode: 0o700 });
  const { key, keptBy, refused } = await findKey(name, userData);
  const keyId = createHash('sha256').update(key).digest('hex').slice(0, 8);
  const folder = join(userData, 'protected');
  // Each key has its own files. So texts that are written while the key store is locked don't replace the earlier ones.
  const fileOf = (entry: string) => join(folder, `${createHash('sha256').update(entry).digest('hex').slice(0, 32)}.${keyId}`);

  const seal = (text: string): string => {
    const nonce = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', key, nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64');
  };
  const unseal = (sealed: string): string => {
    const data = Buffer.from(sealed, 'base64');
    const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(0, 12), { authTagLength: 16 });
    decipher.setAuthTag(data.subarray(12, 28));
    return Buffer.concat([decipher.update(data.subarray(28)), decipher.final()]).toString('utf8');
  };
  return {
    keptBy,
    refused,
    seal,
    unseal,
    async read(entry) {
      if (refused) throw new Error('The key store is closed');
      const sealed = await readFile(fileOf(entry), 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null;
        throw error;
      });
      if (sealed === null) return '';
      // The name is encrypted together with the text, so that the files of two entries can't be exchanged.
      const [kept, text] = JSON.parse(unseal(sealed)) as [string, string];
      if (kept !== entry) throw new Error('The file belongs to another entry');
      return text;
    },
    async write(entry, text) {
      const file = fileOf(entry);
      try {
        await mkdir(folder, { recursive: true, mode: 0o700 });
        await writeBytes(file, seal(JSON.stringify([entry, text])), { mode: 0o600 });
        return true;
      } catch {
        return false;
      }
    },
  };
}
