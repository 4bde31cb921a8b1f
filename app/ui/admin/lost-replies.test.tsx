/*
 * Checks how the console's forms and its style library behave after a write whose reply was lost,
 * empty or a refusal. The stubbed `fetch` records each write in `sent` and lets the test's own
 * `answer` reply, so what the console believes shows in the next write it sends. Reads are
 * answered but not recorded. Each test sets `answer` before it submits, saves or deletes anything.
 */
import { render } from 'preact';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sessionKeys } from '../../rules/stored-keys.ts';
import { openInferenceEditor } from './ai-models/inference-editor.tsx';
import { createProviderForm } from './api/providers/provider-form.tsx';
import { openCreditDialog } from './balances/credit-dialog.tsx';
import { AdminConsole } from './frame/console.ts';
import { StyleLibrary } from './styles/style-library.ts';

// Questions asked through `siteConfirm` are answered with yes. The rest of the module stays real.
vi.mock('../kit/site-dialogs.tsx', async original => ({ ...(await original<object>()), siteConfirm: async () => true }));

let admin: AdminConsole;
let sent: { method: string; path: string; body: Record<string, unknown> }[];
/**
 * Called anew for each request, so a test can change the cloud's state between two steps. A throw
 * plays a broken connection.
 */
let answer: (method: string) => Response | Promise<Response>;

beforeEach(() => {
  sent = [];
  vi.stubGlobal('fetch', (path: string, { method = 'GET', body }: RequestInit) => {
    // The write is recorded before it is answered, so `answer` already finds it in `sent`. Its
    // body must be JSON, or the parsing throws.
    if (method !== 'GET') sent.push({ method, path, body: JSON.parse(String(body)) });
    return answer(method);
  });
  admin = new AdminConsole({ username: 'owner' }, {}, { draw() {}, showLogin() {} });
});
afterEach(() => {
  admin.end();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

/** Submits the form and waits until the page shows an error. */
async function submit(): Promise<void> {
  // An error from an earlier submission may still be on the page. Waiting for one more write first
  // keeps that old line from ending the wait too early.
  const before = sent.length;
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }));
  await vi.waitFor(() => expect(sent).toHaveLength(before + 1));
  await vi.waitFor(() => expect(document.querySelector('.status-line.fail')?.textContent).toBeTruthy());
}

test('if the reply to adding a provider is empty, saving again updates that provider and adds no second one', async () => {
  admin.data.apis = [];
  const form = createProviderForm(admin, () => {});
  const draw = () => render(<form.View />, document.body);
  // Without this, the form would not be drawn again when the console redraws, and neither new
  // fields nor errors would appear.
  admin.onRedraw(draw);
  draw();
  const fold = document.querySelector('details')!;
  // The test waits for the address field after the toggle, because the fields may only be drawn
  // once the fold is open.
  fold.open = true;
  fold.dispatchEvent(new Event('toggle'));
  await vi.waitFor(() => expect(document.querySelector('[name="base_url"]')).toBeTruthy());
  for (const [name, value] of Object.entries({ name: '云景', base_url: 'https://api.example.com', api_key: 'k' })) {
    const input = document.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
    input.value = value;
    input.dispatchEvent(new Event('input', { bubbles: true }));
  }

  // The replies to writes are empty, so the id 7 in the second request's path can only come from
  // this list.
  const apis = [{ id: 7, name: '云景', apiBaseUrl: 'https://api.example.com' }];
  answer = method => (method === 'GET' ? Response.json({ apis }) : new Response(''));
  await submit();
  expect(document.querySelector('.status-line.fail')?.textContent).toBe('云端响应不完整，请重试。');
  await submit();
  expect(sent.map(({ method, path }) => [method, path])).toEqual([
    ['POST', '/api/admin/apis'],
    ['PUT', '/api/admin/apis/7'],
  ]);
});

test('if an unfinished recharge is refused and the rate can’t be read, the dialog closes', async () => {
  admin.data.setUsers([{ username: 'demo', role: 'user', credits: 10 }]);
  const recharge = { username: 'demo', route: 'recharge', body: { id: 'i', amount: 5, note: '' } };
  // Plays a recharge that was begun earlier and never settled. The key joins the administrator
  // `owner` and the customer `demo`.
  sessionStorage.setItem(sessionKeys.adminCredit('owner', 'demo'), JSON.stringify(recharge));
  const tell = vi.fn();
  await openCreditDialog(admin, 'demo', 'recharge', tell);
  // Reading is refused with 403 and the recharge with 400. A 400 is a definite answer, unlike a
  // 503, after which the outcome would be unknown.
  answer = method => Response.json({ error: '金额无效' }, { status: method === 'GET' ? 403 : 400 });
  // `submit` can't be used here: it waits for an error line on the page, but this message goes to
  // `tell` and the dialog closes.
  document.querySelector('form')!.dispatchEvent(new Event('submit', { cancelable: true }));
  await vi.waitFor(() => expect(tell).toHaveBeenCalledWith({ text: '金额无效', kind: 'fail' }));
  expect(document.querySelector('dialog[open]')).toBeNull();
});

test('a reasoning model that another operator has changed is not overwritten, and the list is read again', async () => {
  const row = { id: 'm', revision: 1, name: '推理', endpoint: 'https://one.example/v1', model: 'r1', enabled: true };
  const stored = { ...row, keyConfigured: true, inputPrice: 0, outputPrice: 0 };
  const unsettled = vi.fn();
  openInferenceEditor(admin, { row: stored, discoveryReady: false, saved() {}, unsettled });
  // `answer` reads this variable at each call, so assigning it changes what the cloud seems to
  // hold.
  let endpoint = row.endpoint;
  answer = method => {
    if (method === 'GET') return Response.json({ settings: [{ ...stored, revision: 2, endpoint }] });
    return Response.json({ error: '繁忙' }, { status: 503 });
  };
  await submit();
  endpoint = 'https://other.example/v1';
  await submit();
  endpoint = `${row.endpoint}/chat/completions`;
  await submit();
  // While the list shows a foreign endpoint, the second write still carries revision 1. Once it
  // shows the typed endpoint, merely extended by `/chat/completions`, the row counts as the
  // administrator's own and the third write carries revision 2.
  expect(sent.map(({ body }) => body['revision'])).toEqual([1, 1, 2]);
  document.querySelector<HTMLElement>('dialog .close')!.click();
  expect(unsettled).toHaveBeenCalledOnce();
});

// An empty description matches the style that was sent, so version 1 is deleted. A different
// description means a foreign change, so the deletion names version 0 and is refused with 409.
test.each([
  ['is deleted in the cloud, too', '', 1],
  ['and that another operator has changed since then is not reported as deleted', '水墨，留白', 0],
])('a new style whose save got no reply %s', async (_, description, version) => {
  const library = new StyleLibrary(admin);
  library.categorySupported = true;
  answer = method => {
    if (method === 'PUT') throw new TypeError('Failed to fetch');
    // `sent[0]` is the save that got no reply. The cloud returns its content, as if it had been
    // stored after all.
    if (method === 'GET') return Response.json({ studioStyleDetails: 1, style: { ...sent[0]!.body, description, version: 1 } });
    return version ? Response.json({ ok: true }) : Response.json({ error: '画风已变化' }, { status: 409 });
  };
  await library.create();
  await library.save();
  const style = library.current!;
  await library.remove(style);
  // The save is skipped. Exactly one deletion may follow it.
  expect(sent.slice(1)).toMatchObject([{ method: 'DELETE', body: { id: style.id, version } }]);
  expect(library.status?.text).toContain(version ? '画风已删除' : '画风已变化');
});

test('a style whose deletion got no reply leaves the list when the next deletion finds it deleted', async () => {
  const library = new StyleLibrary(admin);
  const style = { id: 'ink', version: 2, name: '水墨', enabled: true, description: '', preview: '', prompts: {} };
  library.styles = [style];
  answer = () => {
    // The first deletion is already in `sent` at this point, so the length is 1 until the second
    // one is sent.
    if (sent.length === 1) throw new TypeError('Failed to fetch');
    return Response.json({ error: '画风不存在或已删除' }, { status: 404 });
  };
  await library.remove(style);
  // As long as the outcome is unknown, the style has to stay in the list, where it can be deleted
  // again.
  expect(library.styles).toEqual([style]);
  await library.remove(style);
  expect(library.styles).toEqual([]);
  expect(library.status?.text).toContain('画风已删除');
});
