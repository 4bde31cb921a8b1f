/*
 * Tests the folder channels together with the real channel code, while the window, dialogs and
 * library are fakes in memory. A test sends a message as a page would and waits for the reply with
 * the same id. The fakes read shared objects that tests change to switch accounts, pick a folder
 * or remove the disk. Only the account and the chosen folder are reset before each test, so the
 * last test, which removes the disk, has to stay last.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { Signals } from '../shell/signals.ts';
import type { InnerEvents, MainWindow } from '../shell/window.ts';
import { createChannels } from './channel.ts';
import { createLocalFiles } from './local-files.ts';

const account = { owner: 'linxi' };
const disk = { away: false };
/**
 * The function in then runs while the folder dialog counts as open, so a test can look at the
 * state or switch accounts at that moment.
 */
const chosen = { folder: '/chosen', then: () => {} };
/**
 * The fake openPath records each path here. push returns the new length, at least 1, so the
 * expression goes on to the comparison, and only '/gone' gives an error text.
 */
const opened: string[] = [];
const events = new Signals<InnerEvents>();
const replies = new Map<number, { value?: unknown; error?: string }>();
const window = {
  on: (event: keyof InnerEvents, listener: never) => events.on(event, listener),
  deliver: (message: { id: number; value?: unknown; error?: string }) => void replies.set(message.id, message),
  push: () => {},
} as unknown as MainWindow;

const channels = createChannels(() => window, { fetchBytes: value => value });
channels.attach(window);
const files = createLocalFiles({
  dialogs: {
    chooseFolder: async () => {
      chosen.then();
      return chosen.folder;
    },
    message: async () => 0,
    chooseFile: async () => '',
    saveFile: async () => '',
  },
  operations: { openPath: async path => (opened.push(path) && path === '/gone' ? 'no such folder' : '') },
  getOwner: () => account.owner,
  getLibrary: () => ({
    accountRoot: owner => `/library/${owner}`,
    assertOwner(owner) {
      if (!owner || owner !== account.owner) throw new Error('登录账号已变化，请重新打开本地文件');
    },
    catalog: async () => ({
      projects: { renamed: { id: 'renamed', name: 'a', folder: 'a' }, gone: { id: 'gone', name: 'b', folder: 'b' } },
    }),
    // The folder differs from the catalogue's 'a', so a test can tell that the current folder is
    // opened and not the recorded one.
    projectFolder: async (owner, { id }) => (id === 'gone' ? '/gone' : `/library/${owner}/another name`),
    info: async () => ({ ok: true }),
    assertThere: async () => {
      if (disk.away) throw new Error('找不到素材库');
    },
    relocate: async parent => ({ moved: parent }),
  }),
  repairEditorPaths: async () => ({}),
});
files.register(channels);

let last = 0;
async function call(channel: string, args: unknown[], trusted = true): Promise<unknown> {
  const id = ++last;
  events.emit('message', { type: 'call', id, channel, args }, trusted);
  // The answer is delivered after at least one await, so the reply isn't there yet when emit
  // returns.
  await vi.waitFor(() => expect(replies.has(id)).toBe(true));
  const { value, error } = replies.get(id) ?? {};
  if (error !== undefined) throw new Error(error);
  return value;
}
const project = (...args: unknown[]) => call('desktop:project-folder', args);

beforeEach(() => {
  Object.assign(account, { owner: 'linxi' });
  Object.assign(chosen, { folder: '/chosen', then: () => {} });
});

it('answers only the main frame, and puts the channel name before the error message', async () => {
  // The channel is registered and the action valid, so only the missing trust can cause this
  // refusal.
  await expect(call('desktop:project-folder', ['default'], false)).rejects.toThrow(
    "Error invoking remote method 'desktop:project-folder': Error: 本地项目存储不可用",
  );
  expect(await project('default')).toEqual({ folder: '/library/linxi' });
  account.owner = '';
  await expect(call('desktop:local-files', ['info'])).rejects.toThrow('登录账号已变化');
});

it('accepts a chosen folder only from the account that chose it, and for one day', async () => {
  const { token } = (await project('choose')) as { token: string };
  expect(files.resolveProjectLocation('linxi', token)).toBe('/chosen');
  const expired = '项目保存位置已失效，请重新选择';
  expect(() => files.resolveProjectLocation('other', token)).toThrow(expired);
  // The token and the owner argument fit each other here, but another account is signed in. Both
  // the argument and the current account must match.
  account.owner = 'other';
  expect(() => files.resolveProjectLocation('linxi', token)).toThrow(expired);
  account.owner = 'linxi';
  // The clock moves a full day past a moment just after the choice, so the expiry time is reached
  // even if no millisecond passed in between. Only Date is faked; real timers keep running.
  vi.useFakeTimers({ now: Date.now() + 86_400_000, toFake: ['Date'] });
  expect(() => files.resolveProjectLocation('linxi', token)).toThrow(expired);
  vi.useRealTimers();
});

it('opens one folder dialog at a time, and ignores its answer if the account has changed', async () => {
  chosen.then = () => expect(files.isBusy()).toBe(true);
  // The first call sets its flag before it first waits, so the second, sent right after it, finds
  // a dialog open and is cancelled.
  const [first, second] = await Promise.all([project('choose'), project('choose')]);
  expect(first).toMatchObject({ folder: '/chosen' });
  expect(second).toEqual({ cancelled: true });
  chosen.then = () => void (account.owner = 'other');
  await expect(project('choose')).rejects.toThrow('登录账号已变化');
  // The flag is cleared even though the choice ended in an error; otherwise no folder could be
  // chosen any more.
  expect(files.isBusy()).toBe(false);
});

it('opens the folder of a renamed project, and refuses invalid or unknown project ids', async () => {
  await project('open', 'renamed');
  // splice(0) returns the recorded paths and empties the list in one step.
  expect(opened.splice(0)).toEqual(['/library/linxi/another name']);
  await expect(project('open', 'gone')).rejects.toThrow('项目文件夹已移动或无法打开');
  // These fail on the pattern: a path, a leading hyphen, no characters, one character over the
  // limit of 100, and a number.
  for (const id of ['../a', '-a', '', 'a'.repeat(101), 7]) await expect(project('open', id)).rejects.toThrow('请选择项目');
  // '__proto__' and 'constructor' pass the pattern. They must still count as unknown, although a
  // plain object inherits both names.
  for (const id of ['missing', '__proto__', 'constructor']) await expect(project('open', id)).rejects.toThrow('项目目录尚未创建');
});

it('opens no folder while the disk of the library is not connected', async () => {
  disk.away = true;
  // The earlier attempt to open '/gone' is still in the list.
  opened.length = 0;
  await expect(call('desktop:local-files', ['open'])).rejects.toThrow('找不到素材库');
  expect(opened).toEqual([]);
});
