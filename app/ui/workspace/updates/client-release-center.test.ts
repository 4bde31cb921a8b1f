/*
 * Drives the release center from the form to the publication, against a simulated cloud. The
 * owner's client replaces the global `fetch`, so requests end up in that cloud and its log, while
 * the local draft passes through the bridge into `draft`. The helpers repeat their search until
 * the dialog has caught up, since answers arrive later than the clicks that cause them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCloud, type SimulatedCloud } from '../../../../cloud/index.ts';
import { type Client, client } from '../../../../cloud/test-client.ts';
import { openReleaseCenter } from './client-release-center.tsx';

interface Draft {
  kind: string;
  release: Record<string, unknown>;
  revision: number;
  mutationId: string;
}

let cloud: SimulatedCloud;
let owner: Client;
let draft: Draft | null;
const onPublished = vi.fn(async () => {});

const center = () => document.querySelector<HTMLElement>('#clientReleaseCenter:not([inert])');
const status = () => center()?.querySelector('[role=status]')?.textContent;
const field = (name: string) => {
  const found = center()?.querySelector<HTMLInputElement>(`[name=${name}]`);
  if (!found) throw new Error(`No field ${name}`);
  return found;
};
const fill = (name: string, value: string) => {
  field(name).value = value;
  // Setting a value from a script fires no event, so the one the form would get from a user is
  // sent by hand.
  field(name).dispatchEvent(new Event(field(name).tagName === 'SELECT' ? 'change' : 'input', { bubbles: true }));
};
const press = (label: string) =>
  vi.waitFor(() => {
    const buttons = [...document.querySelectorAll<HTMLButtonElement>('dialog:not([inert]) button:enabled')];
    // The last match is taken, so a button in a dialog further down the page wins over an earlier
    // one with the same label. Disabled buttons are left out, which makes the wait last until the
    // button can be used.
    const found = buttons.findLast(one => one.textContent === label);
    if (!found) throw new Error(`No button ${label}`);
    found.click();
  });
const says = (text: string) => vi.waitFor(() => expect(status()).toContain(text));
const publish = async () => {
  await press('核对并发送通知');
  await press('确认发布');
};
const open = () => {
  const info = { version: '1.2.166', development: true, demo: true, platform: 'linux', arch: 'x64' };
  const bridge = {
    info: async () => info,
    readDraft: async () => draft,
    // Keeps a copy, so later changes to the object that was passed in don't reach the saved draft.
    saveDraft: async (value: unknown) => (draft = structuredClone(value as Draft)),
  };
  openReleaseCenter({ bridge, info, preview: () => {}, onPublished });
  return vi.waitFor(() => expect(center()?.textContent).toContain('云端已发布'));
};

beforeEach(async () => {
  cloud = createCloud();
  owner = await client(cloud, 'owner');
  vi.stubGlobal('fetch', owner.fetch);
  draft = null;
});
afterEach(async () => {
  await press('');
  await cloud.close();
});

test('a retry after a lost answer does not publish twice, and a conflict with a newer publication is reported', async () => {
  await open();
  fill('kind', 'prompts');
  fill('version', '1.0.1');
  fill('notes', '水墨更有层次');
  // The PUT takes effect but its answer is lost, so the dialog can't know that it has published.
  cloud.arm('drop-after', { match: { method: 'PUT' } });
  await publish();
  await says('连接中断');
  await publish();
  await says('已发布到本地模拟客户端：v1.0.1。');
  const sent = cloud.log.find({ method: 'PUT' });
  // The first request has its id under `created`, the second under `replayOf`. The equal ids show
  // that the retry was recognized and not published again.
  expect(sent.map(({ created, replayOf }) => created ?? replayOf)).toEqual([draft?.mutationId, draft?.mutationId]);
  expect(cloud.inside.releases.feed().revision).toBe(2);
  expect(onPublished).toHaveBeenCalledOnce();

  // Publishes 1.0.2 past the open dialog. Version 1.0.1 is then refused as too low, while 1.0.3 is
  // high enough and runs into the changed revision instead.
  cloud.inside.releases.publish('prompts', { ...draft?.release, version: '1.0.2' });
  fill('version', '1.0.1');
  fill('notes', '改动');
  await press('核对并发送通知');
  await says('云端已有此类型 v1.0.1，请填写更高版本号。');
  fill('version', '1.0.3');
  await publish();
  await says('发布记录已更新。请点击“读取云端版本”');
  // After the conflict the draft has lost its revision and mutation id, and submitting stays
  // disabled.
  expect(draft).toMatchObject({ revision: 0, mutationId: '' });
  expect([...(center()?.querySelectorAll<HTMLButtonElement>('[type=submit]') ?? [])].map(one => one.disabled)).toEqual([true]);
});

test('a signed draft keeps its signature until a signed field changes', async () => {
  const signature = { algorithm: 'Ed25519', issuedAt: 1, value: `${'A'.repeat(86)}==` };
  const signed = { sha256: 'a'.repeat(64), bytes: 5, signature };
  const release = {
    version: '1.3.0',
    notes: '新',
    downloadUrl: 'https://download.test/a.exe',
    updateMode: 'required',
    ...signed,
  };
  draft = { kind: 'app', release, revision: 1, mutationId: '' };
  await open();
  const saved = async () => {
    // Emptied first, so that the wait below sees this save and not an earlier one.
    draft = null;
    await press('保存本地草稿');
    await vi.waitFor(() => expect(draft).not.toBeNull());
    const { sha256, signature, updateMode } = (draft as Draft | null)?.release ?? {};
    return [Boolean(sha256), Boolean(signature), updateMode];
  };
  fill('notes', '新功能');
  expect(await saved()).toEqual([true, true, 'required']);
  // The mode is covered by the signature, the notes above are not. The hash stays, because the
  // file is still the same.
  fill('updateMode', 'urgent');
  expect(await saved()).toEqual([true, false, 'urgent']);
  // A new version means another file, so the hash goes as well and the mode returns to optional.
  fill('version', '1.3.1');
  expect(await saved()).toEqual([false, false, 'optional']);
});
