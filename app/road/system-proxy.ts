/**
 * Finds out which proxy the system wants for an address. The answer is a rule text: "DIRECT", "PROXY host:port",
 * "SOCKS host:port", or "HTTPS host:port" for a proxy that is itself reached over TLS.
 * The settings come from environment variables or from the system's own tools. They are read for the first request, then at most
 * every half minute, in the background.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

/** Runs a system tool and returns its output. Rejects when the tool fails. */
type RunTool = (file: string, args: string[]) => Promise<string>;

const runTool: RunTool = async (file, args) =>
  (await promisify(execFile)(file, args, { encoding: 'utf8', timeout: 5000, windowsHide: true })).stdout;

interface ProxySettings {
  /** "PROXY …", "HTTPS …", "SOCKS …" or nothing. */
  rule: string;
  /** Hosts that are reached directly: names, "*.name", ".name", "<local>", or "*" for all. */
  bypass: string[];
  /** The address of a script that chooses the proxy for each address. */
  script?: string;
}

const NONE: ProxySettings = { rule: '', bypass: [] };
const list = (text: string | undefined) => (text ?? '').split(/[,;\s|]+/).filter(Boolean);

const ruleOf = (address: string): string => {
  const kind = /^socks/i.test(address) ? 'SOCKS' : /^https:\/\//i.test(address) ? 'HTTPS' : 'PROXY';
  const place = address.replace(/^[a-z0-9]+:\/\//i, '').replace(/\/.*$/, '');
  return place ? `${kind} ${place}` : '';
};

export function fromEnvironment(env: NodeJS.ProcessEnv): ProxySettings {
  const value = (name: string) => env[name] || env[name.toUpperCase()] || '';
  return { rule: ruleOf(value('https_proxy') || value('all_proxy')), bypass: list(value('no_proxy')) };
}

/** In Windows, `ProxyServer` is "host:port" for everything, or "http=…;https=…;socks=…". */
export function fromRegistry(output: string): ProxySettings {
  // Match no line end before the value: an empty value would otherwise get the text of the next line.
  const value = (name: string) => new RegExp(`^[ \\t]*${name}[ \\t]+REG_\\w+[ \\t]*(.*?)\\s*$`, 'm').exec(output)?.[1] ?? '';
  const script = value('AutoConfigURL') || undefined;
  if (Number(value('ProxyEnable')) !== 1) return { ...NONE, script };
  const server = value('ProxyServer');
  const parts = new Map(server.split(';').map(part => part.split('=', 2) as [string, string]));
  const rule = server.includes('=')
    ? parts.get('https')
      ? ruleOf(parts.get('https')!)
      : ruleOf(parts.get('socks') ? `socks://${parts.get('socks')}` : '')
    : ruleOf(server);
  return { rule, bypass: list(value('ProxyOverride')), script };
}

/** Reads the macOS settings from the output of `scutil --proxy`. */
export function fromScutil(output: string): ProxySettings {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.*)$`, 'm').exec(output)?.[1]?.trim() ?? '';
  const exceptions = /ExceptionsList : <array> \{([^}]*)\}/.exec(output)?.[1] ?? '';
  const rule =
    value('HTTPSEnable') === '1'
      ? `PROXY ${value('HTTPSProxy')}:${value('HTTPSPort')}`
      : value('SOCKSEnable') === '1'
        ? `SOCKS ${value('SOCKSProxy')}:${value('SOCKSPort')}`
        : '';
  return {
    rule,
    bypass: [...exceptions.matchAll(/\d+ : (\S+)/g)].map(match => match[1]!),
    script: value('ProxyAutoConfigEnable') === '1' ? value('ProxyAutoConfigURLString') || undefined : undefined,
  };
}

export function bypassed(host: string, bypass: readonly string[]): boolean {
  return bypass.some(entry => {
    const name = entry.replace(/:\d+$/, '').toLowerCase();
    if (name === '*') return true;
    if (name === '<local>') return !host.includes('.');
    if (name.startsWith('.')) return host.endsWith(name) || host === name.slice(1);
    if (!name.includes('*')) return host === name || host.endsWith(`.${name}`);
    const pattern = name.split('*').map(part => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'));
    return new RegExp(`^${pattern.join('.*')}$`).test(host);
  });
}

const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
const FRESH_MS = 30_000;

export function systemProxy(platform = process.platform, env = process.env, run = runTool): (url: string) => Promise<string> {
  const read = async (): Promise<ProxySettings> => {
    const own = fromEnvironment(env);
    if (own.rule) return own;
    if (platform === 'win32') return fromRegistry(await run('reg.exe', ['query', REGISTRY_KEY]));
    if (platform === 'darwin') return fromScutil(await run('/usr/sbin/scutil', ['--proxy']));
    return fromDesktop(run);
  };
  let known: Promise<ProxySettings> | undefined;
  let readAt = 0;
  let reading = false;
  const settings = (): Promise<ProxySettings> => {
    if (!known) {
      readAt = Date.now();
      known = read().catch(() => NONE);
    } else if (!reading && Date.now() - readAt > FRESH_MS) {
      reading = true;
      readAt = Date.now();
      read()
        .then(fresh => (known = Promise.resolve(fresh)))
        .catch(() => {})
        .finally(() => (reading = false));
    }
    return known;
  };

  const scripted = new Map<string, { at: number; rule: Promise<string> }>();
  /** Asks Windows which proxy the script chooses for an address. On other systems, the script is ignored. */
  const askScript = (origin: string): Promise<string> => {
    const old = scripted.get(origin);
    if (old && Date.now() - old.at < 10 * FRESH_MS) return old.rule;
    const command = `$u=[uri]$args[0];$p=[Net.WebRequest]::GetSystemWebProxy();if($p.IsBypassed($u)){'DIRECT'}else{'PROXY '+$p.GetProxy($u).Authority}`;
    const rule = run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', `& {${command}} '${origin}'`]).then(
      text => text.trim() || 'DIRECT',
      () => 'DIRECT',
    );
    scripted.set(origin, { at: Date.now(), rule });
    return rule;
  };

  return async address => {
    const url = new URL(address);
    const { rule, bypass, script } = await settings();
    // The address becomes part of a command, and host names may hold quotes.
    if (script && platform === 'win32' && /^[\w.-]+$/.test(url.hostname)) return askScript(url.origin);
    return rule && !bypassed(url.hostname, bypass) ? rule : 'DIRECT';
  };
}

/** Reads the proxy from the settings of a Linux desktop that has `gsettings`. */
async function fromDesktop(run: RunTool): Promise<ProxySettings> {
  const get = async (schema: string, key: string) =>
    (await run('gsettings', ['get', `org.gnome.system.proxy${schema}`, key])).trim().replace(/^'(.*)'$/, '$1');
  if ((await get('', 'mode')) !== 'manual') return NONE;
  const bypass = [...(await get('', 'ignore-hosts')).matchAll(/'([^']+)'/g)].map(match => match[1]!);
  for (const [schema, word] of [
    ['.https', 'PROXY'],
    ['.socks', 'SOCKS'],
  ] as const) {
    const host = await get(schema, 'host');
    if (host) return { rule: `${word} ${host}:${await get(schema, 'port')}`, bypass };
  }
  return NONE;
}
