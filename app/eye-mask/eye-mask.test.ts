import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { createEyeMaskPreferences, createLocalEyeMask, VERSION } from './index.ts';

const ORIGIN = 'https://cloud.test';

describe('reference pictures of a paid request', () => {
  const policy = (enabled: unknown, more = {}) => ({ version: VERSION, location: 'desktop', enabled, ...more });
  const picture = [{ type: 'First_Frame', url: '/1.png' }];
  const submit = async (referenceProcessing: object, media: object[], revisions = [0]) => {
    const networkFetch = async () => Response.json({ data: [{ id: 'm', referenceProcessing }] });
    const body = JSON.stringify({ model: 'm', input: { media } });
    const request = new Request(`${ORIGIN}/api/derodo/v1/videos`, { method: 'POST', body });
    const getRevision = () => revisions.shift() ?? 0;
    return { request, reply: await createLocalEyeMask({ origin: ORIGIN, networkFetch, getRevision })(request) };
  };

  it('are not paid for by whoever signed in meanwhile', async () => {
    const { reply } = await submit(policy(false), picture, [1, 2]);
    expect(await reply?.json()).toMatchObject({ error: '读取模型挡眼设置失败：登录账号已切换，请重新提交；视频尚未提交' });
  });

  it.each([
    ['pass when the model asks for nothing', policy(false), picture, undefined],
    [
      'never leave unmasked when it does',
      policy(true),
      picture,
      '处理第 1 张参考图失败：当前版本暂不能在本机处理参考图；视频尚未提交',
    ],
    [
      'never leave on an unknown policy',
      policy(false, { location: 'cloud' }),
      picture,
      /^读取模型挡眼设置失败：.*；视频尚未提交$/,
    ],
    ['are the only ones that matter', policy(true), [{ type: 'reference_video', url: '/1.mp4' }], undefined],
  ])('%s', async (_, referenceProcessing, media, expected) => {
    const { request, reply } = await submit(referenceProcessing, media);
    if (expected === undefined) {
      expect([reply, await request.json()]).toEqual([undefined, { model: 'm', input: { media } }]);
      return;
    }
    expect(reply?.status).toBe(422);
    expect(await reply?.json()).toMatchObject({ video_submitted: false, error: expect.stringMatching(expected) });
  });
});

it('keeps one mode for each account and model, and a damaged file as it is', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'eye-mask-'));
  const file = join(folder, 'modes.json');
  let owner = 'anna';
  const { handle, getMode } = createEyeMaskPreferences({ file, origin: ORIGIN, getOwner: () => owner });
  const post = async (model: string, mode: string) => {
    const address = `${ORIGIN}/api/desktop/eye-mask-settings?model=${model}`;
    return (await handle(new Request(address, { method: 'POST', body: JSON.stringify({ mode }) })))?.json();
  };
  await Promise.all([post('a', 'soft-black'), post('b', 'rotate-ai')]);
  expect([await getMode('a'), await getMode('b')]).toEqual(['soft-black', 'rotate-ai']);
  owner = 'bert';
  expect(await getMode('a')).toBe('classic');
  expect(await post('', 'classic')).toMatchObject({ ok: false, error: '请先选择已添加的模型' });
  expect(await post('a', 'other')).toMatchObject({ ok: false, error: '未知的参考图处理方式' });
  await writeFile(file, '{"damaged');
  expect(await post('a', 'classic')).toMatchObject({ ok: false });
  await expect(getMode('a')).rejects.toThrow();
  await rm(folder, { recursive: true });
});
