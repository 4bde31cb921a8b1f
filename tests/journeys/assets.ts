/*
 * Sends requests for one picture directly to the program and checks the answers together with the
 * files on the disk. The picture is renamed, then a draft in the browser's storage refers to it,
 * so the first attempt to move it to the trash must fail and name the project. With the draft
 * gone, the same request succeeds. The order matters, since the draft must exist before the first
 * attempt.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

export default {
  title: 'A picture can be renamed, has a thumbnail, and needs a confirmation to be deleted while a browser draft uses it',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'p1', name: '江上客栈' });
    const asset = { id: 'lamp', name: '灯笼', kind: 'prop', projectId: 'p1', dataUrl: `data:image/png;base64,${DOT}` };
    assert.equal((await app.request('POST', '/api/library/assets', asset)).status, 200);
    const small = await app.request('GET', '/api/library/assets/lamp/content?thumbnail=1');
    assert.deepEqual([small.status, small.headers['content-type']], [200, 'image/png']);

    // The picture and the owner stay the same in all calls; `more` adds what a particular action
    // needs, such as the new name.
    const change = (action: string, more = {}) =>
      app.request('POST', '/api/desktop-local/results', { action, ids: ['lamp'], ...more }, { 'X-Workspace-Owner': 'demo' });
    assert.equal((await change('rename', { name: '宫灯' })).body.asset?.name, '宫灯');
    const pictures = pictureFolder(app);
    // Joining the names makes this check the number of files too: a second file would add a comma,
    // and the pattern would not match.
    assert.match(readdirSync(pictures).join(), /^宫灯-[0-9a-f]{20}-v1-[0-9a-f]{8}\.png$/);
    tell(`the file is called ${readdirSync(pictures)[0]}`);

    // The key contains the account and the project, and the stored draft refers to the picture by
    // its id, "lamp".
    const draft = 'rozudovu-workflow-v1:demo:p1:draft';
    await app.page.evaluate(key => localStorage.setItem(key, '{"pending":{"value":{"shots":[{"assetId":"lamp"}]}}}'), draft);
    const refused = await change('trash');
    assert.deepEqual(refused.body.failed?.[0]?.projects, [{ id: 'p1', name: '江上客栈' }], JSON.stringify(refused.body));
    tell(refused.body.failed[0].error);

    await app.page.evaluate(key => localStorage.removeItem(key), draft);
    assert.deepEqual((await change('trash')).body.deleted, ['lamp']);
    // The file must have left the project's folder, in contrast to a mere removal from the list.
    assert.deepEqual(readdirSync(pictures), []);
    assert.ok(existsSync(join(app.home, '.local/share/Trash/files')));
    tell('once no draft used the picture, it went to the trash');
  },
} satisfies Journey;

/**
 * Takes the library's first entry as the account's folder, which is enough while one account is
 * used.
 */
function pictureFolder(app: App): string {
  return join(app.library, readdirSync(app.library)[0] ?? '', '江上客栈/图片');
}
