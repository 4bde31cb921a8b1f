/**
 * Keeps the session's cookies. Only the cloud may set them, and hosts outside its domain never get them. No page sees them, and
 * on disk they are encrypted for this user of the computer.
 */
import { readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isMissing, syncFolder, writeBytes } from '../disk/record-file.ts';
import { serial } from '../rules/queue.ts';
import type { TextProtection } from '../shell/types.ts';

interface Cookie {
  name: string;
  value: string;
  domain: string;
  /** If false, subdomains get the cookie too. */
  hostOnly: boolean;
  path: string;
  secure: boolean;
  /** In milliseconds. Without it, the cookie isn't saved to disk. */
  expires?: number;
}

interface CookieJarOptions {
  file: string;
  /** The one host that may set cookies. */
  origin: string;
  protection: TextProtection;
  now?: () => number;
}

/**
 * A sign-in or sign-out is written immediately. Other changes wait: the server may extend the session with every reply, and each
 * reply would then cause a write.
 */
const LAZY_WRITE_MS = 10_000;
const MAX_COOKIES = 200;
/** Added to the file's name while the key store can't be read. */
const LOCKED_SUFFIX = '-while-locked';

async function remove(file: string): Promise<void> {
  await rm(file, { force: true });
  await syncFolder(dirname(file));
}

const pathMatches = (path: string, asked: string) =>
  asked === path || (asked.startsWith(path) && (path.endsWith('/') || asked[path.length] === '/'));

export class CookieJar {
  private readonly cookies = new Map<string, Cookie>();
  private readonly inTurn = serial();
  private readonly host: string;
  /** One file is for runs that can read the key store, the other for runs that can't. Only signing out changes both. */
  private readonly file: string;
  private readonly otherFile: string;
  private timer: NodeJS.Timeout | undefined;
  private changes = 0;
  private written = 0;

  private constructor(private readonly options: CookieJarOptions) {
    this.host = new URL(options.origin).hostname;
    const files = [options.file, options.file + LOCKED_SUFFIX] as const;
    [this.file, this.otherFile] = options.protection.refused ? [files[1], files[0]] : files;
  }

  /** If the file can't be read or decrypted, the user has to sign in again. */
  static async open(options: CookieJarOptions): Promise<CookieJar> {
    const jar = new CookieJar(options);
    await jar
      .read(jar.file)
      .catch(async error => {
        // Older versions kept one file only, and a run without the key store may have written it.
        if (options.protection.refused && isMissing(error)) await jar.read(options.file);
        else throw error;
      })
      .catch(error => {
        if (!isMissing(error)) console.warn('Unable to read the stored session; signing in again is needed.');
      });
    jar.changes = jar.written = 0;
    return jar;
  }

  private async read(file: string): Promise<void> {
    const record = JSON.parse(this.options.protection.unseal(await readFile(file, 'utf8'))) as { cookies: Cookie[] };
    for (const cookie of record.cookies) this.put(cookie);
  }

  private now = () => (this.options.now ?? Date.now)();

  private put(cookie: Cookie): void {
    const key = `${cookie.domain};${cookie.path};${cookie.name}`;
    const old = this.cookies.get(key);
    this.cookies.delete(key);
    const dead = cookie.expires !== undefined && cookie.expires <= this.now();
    if (!dead) this.cookies.set(key, cookie);
    if (this.cookies.size > MAX_COOKIES) this.cookies.delete(this.cookies.keys().next().value!);
    if (dead ? old : JSON.stringify(old) !== JSON.stringify(cookie)) this.changes++;
  }

  /** The `Cookie` header for an address, or null. */
  header(url: URL): string | null {
    const now = this.now();
    const found = [...this.cookies.values()].filter(
      cookie =>
        (cookie.expires === undefined || cookie.expires > now) &&
        (url.hostname === cookie.domain || (!cookie.hostOnly && url.hostname.endsWith(`.${cookie.domain}`))) &&
        (!cookie.secure || url.protocol === 'https:') &&
        pathMatches(cookie.path, url.pathname),
    );
    if (!found.length) return null;
    return found
      .sort((a, b) => b.path.length - a.path.length)
      .map(cookie => `${cookie.name}=${cookie.value}`)
      .join('; ');
  }

  /** Takes the `Set-Cookie` values of a reply from `url`. */
  take(url: URL, values: readonly string[]): void {
    if (url.hostname !== this.host) return;
    const before = this.changes;
    for (const value of values) {
      const cookie = this.parse(url, value);
      if (cookie) this.put(cookie);
    }
    if (this.changes === before || this.timer) return;
    this.timer = setTimeout(() => this.flush().catch(() => {}), LAZY_WRITE_MS);
    this.timer.unref();
  }

  private parse(url: URL, text: string): Cookie | null {
    const [pair = '', ...attributes] = text.split(';');
    const equals = pair.indexOf('=');
    const name = pair.slice(0, equals).trim();
    const value = pair.slice(equals + 1).trim();
    if (equals < 1 || !name || text.length > 8192) return null;
    const cookie: Cookie = { name, value, domain: url.hostname, hostOnly: true, path: '', secure: false };
    let maxAge: number | undefined;
    for (const attribute of attributes) {
      const at = attribute.indexOf('=');
      const key = (at < 0 ? attribute : attribute.slice(0, at)).trim().toLowerCase();
      const attributeValue = at < 0 ? '' : attribute.slice(at + 1).trim();
      if (key === 'secure') cookie.secure = true;
      else if (key === 'path') cookie.path = attributeValue.startsWith('/') ? attributeValue : '';
      else if (key === 'max-age' && /^-?\d+$/.test(attributeValue)) maxAge = Number(attributeValue);
      else if (key === 'expires' && !Number.isNaN(Date.parse(attributeValue))) cookie.expires = Date.parse(attributeValue);
      else if (key === 'domain' && attributeValue) {
        const domain = attributeValue.replace(/^\./, '').toLowerCase();
        const covers = url.hostname === domain || (domain.includes('.') && url.hostname.endsWith(`.${domain}`));
        if (!covers) return null;
        cookie.domain = domain;
        cookie.hostOnly = false;
      }
    }
    if (maxAge !== undefined) cookie.expires = maxAge <= 0 ? 0 : this.now() + maxAge * 1000;
    cookie.path ||= url.pathname.slice(0, Math.max(1, url.pathname.lastIndexOf('/')));
    if (name.startsWith('__Host-') && (!cookie.hostOnly || cookie.path !== '/' || !cookie.secure)) return null;
    return cookie;
  }

  /** Resolves when the disk holds the session as it is now. */
  flush(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    return this.inTurn(async () => {
      const { changes } = this;
      if (changes === this.written) return;
      const cookies = [...this.cookies.values()].filter(cookie => cookie.expires !== undefined);
      if (cookies.length) {
        const sealed = this.options.protection.seal(JSON.stringify({ schema: 1, cookies }));
        await writeBytes(this.file, sealed, { mode: 0o600 });
      } else await remove(this.file);
      this.written = changes;
    });
  }

  /** Call it after signing out. Updates this run's file and deletes the other one, so that no later start finds a session. */
  async forget(): Promise<void> {
    await Promise.all([this.flush(), this.inTurn(() => remove(this.otherFile))]);
  }
}
