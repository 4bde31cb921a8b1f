import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { connectionModeMenu, createConnectionMode } from './connection-mode.ts';
import { bypassed, fromEnvironment, fromRegistry, fromScutil, systemProxy } from './system-proxy.ts';

let folder = '';
let file = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'mode-'));
  file = join(folder, 'connection-mode.json');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

describe('connection mode', () => {
  it.each([
    [undefined, 'system', false, []],
    ['{"schema":1,"mode":"direct"}\n', 'direct', false, [['direct']]],
    ['{"schema":2,"mode":"direct"}', 'system', true, []],
    ['{"schema":1,', 'system', true, []],
  ])('with the stored text %s, the mode is %s', async (stored, active, readFailed, applied) => {
    if (stored !== undefined) await writeFile(file, stored);
    const setProxy = vi.fn();
    const mode = await createConnectionMode({ file, session: { setProxy } });
    expect(mode.state()).toEqual({ active, selected: active, restartRequired: false, readFailed });
    expect(setProxy.mock.calls).toEqual(applied);
    // After a damaged file, even choosing the current mode again writes the file.
    await mode.select(active as 'system');
    expect(await readFile(file, 'utf8').catch(() => undefined)).toBe(readFailed ? '{"schema":1,"mode":"system"}\n' : stored);
  });

  it('takes effect at the next start, and ignores a choice that could not be saved', async () => {
    let full = false;
    const write = async () => (full ? Promise.reject(new Error('disk full')) : undefined);
    const connectionMode = await createConnectionMode({
      file,
      session: { setProxy: vi.fn() },
      storage: { read: async () => undefined, write },
    });
    const notify = vi.fn();
    const items = connectionModeMenu({ connectionMode, notify }).template.submenu!;
    const checked = () => items.filter(item => item.checked).map(item => item.id);
    await items[3]!.click!();
    expect([checked(), connectionMode.state().restartRequired]).toEqual([['connection-mode-direct'], true]);
    full = true;
    await items[2]!.click!();
    expect([checked(), items.every(item => item.enabled !== false || item === items[0])]).toEqual([
      ['connection-mode-direct'],
      true,
    ]);
    expect(notify.mock.calls.map(([notice]) => notice.message)).toEqual(['已选择直接连接', '连接方式保存失败']);
    await expect(connectionMode.select('other' as 'direct')).rejects.toThrow('连接方式无效');
  });
});

describe("the system's proxy", () => {
  const registry = (lines: string) => `\r\nHKEY_CURRENT_USER\\…\r\n    ProxyEnable    REG_DWORD    0x1\r\n${lines}\r\n`;
  it.each([
    [fromEnvironment({ https_proxy: 'http://user:word@proxy:8080/' }).rule, 'PROXY user:word@proxy:8080'],
    [fromEnvironment({ HTTPS_PROXY: 'https://proxy:8443' }).rule, 'HTTPS proxy:8443'],
    [fromEnvironment({ ALL_PROXY: 'socks5://proxy:1080' }).rule, 'SOCKS proxy:1080'],
    [fromRegistry(registry('    ProxyServer    REG_SZ    proxy:8080')).rule, 'PROXY proxy:8080'],
    [fromRegistry(registry('    ProxyServer    REG_SZ    http=a:1;https=b:2')).rule, 'PROXY b:2'],
    [fromRegistry(registry('    ProxyServer    REG_SZ    http=a:1;socks=b:2')).rule, 'SOCKS b:2'],
    [fromRegistry(registry('    ProxyServer    REG_SZ    proxy:1').replace('0x1', '0x0')).rule, ''],
    [fromRegistry(registry('    ProxyServer    REG_SZ    \r\n    ProxyOverride    REG_SZ    <local>')).rule, ''],
    [fromScutil('<dictionary> {\n  HTTPSEnable : 1\n  HTTPSPort : 8080\n  HTTPSProxy : proxy\n}').rule, 'PROXY proxy:8080'],
  ])('is read from the settings of the system: %s', (rule, expected) => expect(rule).toBe(expected));

  it.each([
    ['media.cloud.test', ['cloud.test'], true],
    ['cloud.test', ['.cloud.test'], true],
    ['badcloud.test', ['cloud.test'], false],
    ['10.0.0.7', ['10.*'], true],
    ['nas', ['<local>'], true],
  ])('is bypassed for %s with the exceptions %j: %s', (host, list, expected) => expect(bypassed(host, list)).toBe(expected));

  it('never puts a host name with special characters into a command', async () => {
    const run = vi.fn(async (tool: string) =>
      tool === 'reg.exe' ? registry('    AutoConfigURL    REG_SZ    http://a/pac') : 'PROXY p:1\r\n',
    );
    const resolve = systemProxy('win32', {}, run);
    expect(await resolve('https://cloud.test/a')).toBe('PROXY p:1');
    expect(await resolve("https://a';calc;'.test/")).toBe('DIRECT');
    expect(run).toHaveBeenCalledTimes(2);
  });
});
