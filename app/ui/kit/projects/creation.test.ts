/*
 * Checks `createProject` against a small imitation of the library that remembers projects by id.
 * The tests set `lost` or `refusal` to make an attempt fail, then try again and compare what was
 * sent with what was made. Calling `page` again stands for a reload: the context is new, while
 * `localStorage` and the library's projects remain. The creation that is still unconfirmed must
 * survive there, under the account's own key.
 */
import { beforeEach, expect, it, test, vi } from 'vitest';
import { ProjectContext } from './context.ts';
import { createProject } from './creation.tsx';

interface Asked {
  id: string;
  name: string;
  projectKind: string;
  [field: string]: unknown;
}

/** A library that answers like the one of the main process, and may lose the answer. */
const made = new Map<string, Asked>();
/**
 * Holds refused requests and those with a lost answer too, so its length counts attempts, not
 * projects.
 */
const sent: Asked[] = [];
let lost = false;
let refusal = '';
vi.stubGlobal('fetch', async (_path: string, { method, body }: RequestInit) => {
  if (method !== 'POST') return Response.json({ ok: true, projects: [...made.values()], projectKinds: true });
  const asked: Asked = JSON.parse(String(body));
  sent.push(asked);
  if (refusal) return Response.json({ ok: false, error: refusal }, { status: 409 });
  // A repeated id gets the project made first, so a retry can't make a second one.
  const project = made.get(asked.id) ?? asked;
  made.set(asked.id, project);
  // Fails only after the project is stored: the library has it, but the page can't know that.
  if (lost) throw new TypeError('Failed to fetch');
  return Response.json({ ok: true, project });
});

/** A page that has just been opened. */
async function page(owner = 'lan'): Promise<ProjectContext> {
  const context = new ProjectContext();
  await context.setOwner(owner);
  return context;
}
const pending = () => JSON.parse(localStorage.getItem('davedu-project-create:lan') ?? 'null');

beforeEach(() => {
  localStorage.clear();
  made.clear();
  sent.length = 0;
  lost = false;
  refusal = '';
});

it('makes only one project, even if the answer is lost several times', async () => {
  lost = true;
  await expect(createProject(await page(), '山海', 'studio', null)).rejects.toThrow();
  // After a reload, no other project can be made until this one is confirmed.
  await expect(createProject(await page(), '海上', 'studio', null)).rejects.toThrow('请先确认上次创建结果，再创建其他项目');
  await expect(createProject(await page(), '山海', 'studio', null)).rejects.toThrow();
  lost = false;
  const context = await page();
  const project = await createProject(context, '山海', 'studio', null);
  // Three requests for four failed or successful calls: the attempt with the other name was
  // rejected before anything was sent. All three carry one id.
  expect([made.size, sent.length, new Set(sent.map(({ id }) => id)).size]).toEqual([1, 3, 1]);
  expect([context.current, pending()]).toEqual([project, null]);
});

test.each([
  ['此项目已删除，请使用新编号创建', true],
  ['创建请求编号已用于其他项目', true],
  ['项目保存位置已失效，请重新选择', false],
])('after the refusal "%s", the next try uses a new id: %s', async (text, another) => {
  refusal = text;
  await expect(createProject(await page(), '山海', 'studio', null)).rejects.toThrow(text);
  refusal = '';
  await createProject(await page(), '山海', 'studio', null);
  // The first two refusals concern the id itself, so repeating it could never succeed. The third
  // concerns the folder, and the id stays usable.
  expect(sent[0]?.id !== sent[1]?.id).toBe(another);
  expect(made.size).toBe(1);
});

it('sends the token of a chosen folder and never its path', async () => {
  lost = true;
  const chosen = { folderToken: 't1', folder: '/home/lan/片子' };
  await expect(createProject(await page(), '山海', 'studio', chosen)).rejects.toThrow();
  lost = false;
  expect(pending()).toMatchObject(chosen);
  await createProject(await page(), '山海', 'studio', { folderToken: 't2', folder: '/mnt/disk' });
  // The retry sends 't1' although 't2' was chosen, because the stored creation is repeated as it
  // was. The path stays in the local record.
  expect(sent.map(({ folderToken, folder }) => [folderToken, folder])).toEqual([
    ['t1', undefined],
    ['t2', undefined],
  ]);
});

it('sends nothing if the creation cannot be stored first', async () => {
  // The context must load before storage starts to fail, since choosing a project during loading
  // writes there as well.
  const context = await page();
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  await expect(createProject(context, '山海', 'studio', null)).rejects.toThrow('本机记录空间不足');
  full.mockRestore();
  expect(sent).toEqual([]);
});

it('does not show a new project to another account that has signed in since', async () => {
  const context = await page();
  const making = createProject(context, '山海', 'studio', null);
  // Switches the account before the creation can be answered. The record stays under the key of
  // 'lan', where that account can still confirm it later.
  const switched = context.setOwner('mei');
  await expect(making).rejects.toThrow('账号已切换');
  await switched;
  expect([context.current, pending()?.name]).toEqual([null, '山海']);
});
