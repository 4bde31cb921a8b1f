// A Skill is imported from the disk, used on several pages, copied to the cloud, and downloaded again.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import { writeZip } from '../../app/rules/zip.ts';
import { DRAFT_FIELD, openChat } from '../chat-steps.ts';
import { agree, downloadFolder, filesIn, openProject, PROJECT, press, says } from '../finished-videos.ts';
import { openImages } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { filesBelow } from '../kills/index.ts';
import { CENTER, closeCenter, enter, lists, openCenter, pressNamed } from '../works-steps.ts';

const MESSAGE = `${CENTER} .works-message`;
const EDITED = '镜头缓缓推近，暖色灯光。';
/**
 * The Windows line ends are part of the test: the text is compared again after it was packed,
 * imported and downloaded.
 */
const LIST = '第一镜：远景\r\n第二镜：特写\r\n';

export default {
  title: 'Skills are imported, edited, used on three pages, copied to the cloud and downloaded',
  // The steps build on one another. Each relies on the order of the cards that the steps before it
  // left in the library, and `id` and `sent` are used again much later.
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    const script = { id: 'scene', name: '第一集', kind: 'prompt', projectId: PROJECT, prompt: '第一场 客栈 夜', inLibrary: true };
    await app.request('POST', '/api/library/assets', script);
    const file = (name: string, content: string | Uint8Array) => {
      const path = join(app.home, name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      return path;
    };
    // Runs in the home folder, so the entries begin with `分镜/` and not with an absolute path. The
    // files must have been written before.
    const zip = (name: string, ...options: string[]) => {
      execFileSync('zip', ['-qr', ...options, name, '分镜'], { cwd: app.home });
      return join(app.home, name);
    };
    // The repetition gives 18 × 20 = 1080 characters that compress well, so `zip` stores this file
    // deflated. The archive with the wrong length below needs such an entry.
    file('分镜/SKILL.md', '把剧本拆成镜头，每镜写明景别与动作。'.repeat(20));
    file('分镜/示例/镜头表.txt', LIST);

    const video = await openProject(app);
    const host = await openCenter(app, video);
    await pressNamed(host, CENTER, 'Skill');
    await says(host, CENTER, '已自动同步 0 份');
    // Waits until the center is idle, then gives the path to one of two file fields: the one for
    // single files, or the one with `webkitdirectory` for whole folders.
    const choose = async (path: string, picker = ':not([webkitdirectory])') => {
      await host.waitForSelector(`${CENTER}[aria-busy="false"] .skill-toolbar`);
      await ((await host.$(`${CENTER} [type="file"]${picker}`)) as ElementHandle<HTMLInputElement>).uploadFile(path);
    };
    const save = async () => {
      await pressNamed(host, CENTER, '保存到个人库');
      await says(host, MESSAGE, '已保存到个人 Skill 库。');
    };
    // Lists what the cloud was sent, in order: the name of the Skill, or the mode if the request
    // carried no Skill, as with `prune`.
    const writes = () =>
      app.cloud.log.find({ method: 'PUT', path: '/api/user/personal-skills' }).map(({ body }) => {
        const { mode, asset } = body as { mode: string; asset?: { name: string } };
        return asset?.name ?? mode;
      });

    const good = readFileSync(zip('技能包.zip'));
    // `PK\x01\x02` opens each record in the archive's central directory. The search starts behind
    // the first record because that one belongs to the folder `分镜` itself, which has no content to
    // damage.
    const directory = good.indexOf('PK\x01\x02', good.indexOf('PK\x01\x02') + 1);
    // Damages a copy, so `good` stays usable for the next case. `subarray` shares its memory with
    // the copy, so offsets in `change` count from the start of a record. The loop ends when
    // `indexOf` returns -1.
    const changed = (change: (bytes: Buffer) => void) => {
      const bytes = Buffer.from(good);
      for (let at = directory; at > 0; at = bytes.indexOf('PK\x01\x02', at + 1)) change(bytes.subarray(at));
      return bytes;
    };
    // The helper above can pack only the folder `分镜`, so the entry that leads out of its folder is
    // written with `writeZip`.
    const climbing = await writeZip([{ name: '../SKILL.md', data: new Blob(['x']) }], { tooLarge: '' });
    // In a central directory record, the checksum is at offset 16, the compression method at 10 (8
    // means deflated) and the unpacked length at 24. The second archive therefore claims a wrong
    // checksum, and the fourth says that its deflated content is 10 bytes long. The first lacks
    // its last 5 bytes, which cuts into the end record.
    for (const [path, refusal] of [
      [file('cut.zip', good.subarray(0, -5)), 'ZIP 目录损坏'],
      [
        file(
          'wrong.zip',
          changed(record => record.writeUInt32LE(1, 16)),
        ),
        'ZIP 文件校验失败',
      ],
      [zip('locked.zip', '-P', 'secret'), '不支持加密、符号链接或此 ZIP 压缩格式'],
      [
        file(
          'inflating.zip',
          changed(record => record[10] === 8 && record.writeUInt32LE(10, 24)),
        ),
        'ZIP 解压长度异常',
      ],
      [file('climbing.zip', new Uint8Array(await climbing.arrayBuffer())), '文件包包含不安全路径'],
    ] as const) {
      await choose(path);
      await says(host, MESSAGE, refusal);
    }
    // The one entry is the screenplay that was stored at the beginning.
    assert.equal((await app.request('GET', '/api/desktop-local/results')).body.assets.length, 1);
    assert.equal(await host.$(`${CENTER} form`), null);
    tell('five bad archives were each refused with its own message, and nothing was imported');

    await choose(file('guide.md', '---\nname: 运镜助手\n---\n镜头缓缓推近。'));
    await save();
    await choose(join(app.home, '分镜'), '[webkitdirectory]');
    await says(host, CENTER, '完整文件包 · 2 个文件');
    tell('a folder opens in the editor with its files');
    await save();
    await choose(join(app.home, '技能包.zip'));
    await save();
    // The newest card stands first. The three names come from different places: the archive's file
    // name, the folder's name, and the `name` in the head of the Markdown file, whose own name was
    // `guide.md`.
    await lists(host, `${CENTER} h4`, ['技能包', '分镜', '运镜助手']);
    tell('Markdown, a folder and an archive made by zip are in the library');

    const first = `${CENTER} .skill-card:first-child`;
    await pressNamed(host, first, '编辑');
    await enter(host, `${CENTER} textarea`, EDITED);
    // The results list the newest entry last, while the cards show it first, so this is the Skill
    // that is open in the editor.
    const { id, version } = (await app.request('GET', '/api/desktop-local/results')).body.assets.at(-1);
    // The change carries the current version and is accepted. The editor still holds the older
    // version, so its next save meets a conflict.
    await app.request('PUT', `/api/library/assets/${id}`, { version, prompt: '别处写的' });
    await pressNamed(host, CENTER, '保存到个人库');
    await says(host, MESSAGE, '这份内容已在别处更新，再次保存会覆盖它。');
    await save();
    tell('a Skill that had been changed elsewhere was saved by a second press, with the typed text');
    await pressNamed(host, first, '备注');
    await enter(host, `${CENTER} textarea`, '适合古装短片');
    await pressNamed(host, CENTER, '保存备注');
    await says(host, MESSAGE, '备注已保存。');
    await pressNamed(host, `${CENTER} .skill-card:last-child`, '更多');
    await pressNamed(host, '.menu', '删除');
    await agree(host);
    await says(host, MESSAGE, '已删除个人库记录');
    // Three imports, then `技能包` again for the edit and again for the note, and `prune` for the
    // deletion. The save that was stopped by the conflict sent nothing.
    const sent = ['运镜助手', '分镜', '技能包', '技能包', '技能包', 'prune'];
    assert.deepEqual(writes(), sent);
    tell('after an edit, a note and a deletion the cloud had received only what changed');

    const downloads = downloadFolder(app);
    await pressNamed(host, first, '下载');
    await app.until(() => filesIn(downloads).includes('技能包.zip'));
    // `unzip` itself resolves the pattern `*.txt`, since no shell is involved. That `SKILL.md` is
    // found without a folder shows that the outer folder `分镜` was dropped at the import.
    const unpacked = (name: string) => execFileSync('unzip', ['-p', join(downloads, '技能包.zip'), name], { encoding: 'utf8' });
    assert.deepEqual([unpacked('SKILL.md'), unpacked('*.txt')], [EDITED, LIST]);

    const use = async () => {
      await pressNamed(host, first, '使用主文');
      await says(host, MESSAGE, '已追加到当前编辑区');
      await closeCenter(app);
    };
    await use();
    await says(video, '#editor', EDITED);
    // Both fields get a draft first, so the check can tell appending from replacing: the old text,
    // an empty line, then the Skill.
    for (const [route, field, open] of [
      ['image', '#imagePrompt', openImages],
      ['chat', DRAFT_FIELD, openChat],
    ] as const) {
      const page = await open(app, PROJECT);
      await enter(page, field, '雨夜');
      await openCenter(app, page, '#privateSkillPicker');
      await use();
      assert.equal(await page.$eval(field, box => (box as HTMLTextAreaElement).value), `雨夜\n\n${EDITED}`);
      tell(`the edited Skill was appended to the prompt of the ${route} page`);
    }

    await app.open(`/?project=${PROJECT}#assets`);
    await press(video, '#assetTextTab');
    await lists(video, '#projectTextPanel h3', ['第一集']);
    tell('the asset library shows the screenplay in one tab');
    await press(video, '#assetSkillTab');
    await says(video, '#projectSkillPanel', '已自动同步 2 份');
    await lists(video, '#projectSkillPanel h4', ['技能包', '分镜']);
    assert.deepEqual(writes(), sent);
    tell('another tab shows the Skills, and opening it uploaded nothing to the cloud');

    const syncs = () => app.cloud.log.find({ method: 'GET', path: '/api/user/personal-skills' }).length;
    const before = syncs();
    await pressNamed(video, '#projectSkillPanel', '＋ 新建');
    await video.waitForSelector('#projectSkillPanel [name="name"]:focus');
    // A browser reports a change of `localStorage` only to other documents of the same origin, and
    // only if the value differs. So the host page writes it, not the page with the form, and the
    // value is random.
    await host.evaluate(key => localStorage.setItem(key, String(Math.random())), storedKeys.libraryChanged);
    // The keys go to whatever has the focus. If the form had been drawn again, the text wouldn't
    // arrive in the field.
    await app.page.keyboard.type('运镜');
    assert.equal(await video.$eval('#projectSkillPanel [name="name"]', field => (field as HTMLInputElement).value), '运镜');
    await enter(video, '#projectSkillPanel [name="name"]', '');
    assert.equal(syncs(), before);
    await pressNamed(video, '#projectSkillPanel', '取消');
    await app.until(() => syncs() > before);
    // A page can't be left while it syncs.
    await video.waitForFunction(() => !window.DaveduProjectSkills?.isBusy());
    tell('a change elsewhere did not close the form while the user was typing; the change was read after the form had closed');

    // The library names stored files by the SHA-256 of their content, so this finds and deletes
    // both files of the Skill.
    const lost = [EDITED, LIST].map(text => createHash('sha256').update(text).digest('hex'));
    for (const path of filesBelow(app.library)) if (lost.includes(basename(path))) rmSync(path);
    await openCenter(app, await openProject(app));
    await pressNamed(host, CENTER, 'Skill');
    await pressNamed(host, first, '下载');
    // Only the shot list is reported as lost, although the main text's file was deleted too: that
    // text is also kept in the record's `prompt`.
    await says(host, MESSAGE, '其中缺少已丢失的文件：示例/镜头表.txt。');
    await pressNamed(host, first, '编辑');
    await says(host, `${CENTER} form`, '有 1 个文件已从本机丢失：示例/镜头表.txt。');
    await enter(host, `${CENTER} [name="name"]`, '运镜');
    // Deletes the Skill while its editor is open. The first save then stops with a message, and
    // the second one creates a new record.
    const trash = { action: 'trash', ids: [id], confirmReferenced: true };
    await app.request('POST', '/api/desktop-local/results', trash, { 'X-Workspace-Owner': 'demo' });
    await pressNamed(host, CENTER, '保存到个人库');
    await says(host, MESSAGE, '这份内容已在别处删除，再次保存会存为新的一份。');
    await save();
    await lists(host, `${CENTER} h4`, ['运镜', '分镜']);
    const { name, prompt, skillPackage } = (await app.request('GET', '/api/desktop-local/results')).body.assets.at(-1);
    assert.deepEqual([name, prompt], ['运镜', EDITED]);
    // The new Skill's package is built from the main text alone; the lost file isn't listed any
    // more.
    assert.deepEqual(skillPackage.files, [{ path: 'SKILL.md', data: Buffer.from(EDITED).toString('base64') }]);
    tell('a Skill with lost files could be downloaded and, after it was deleted elsewhere, saved as a new one');
  },
} satisfies Journey;
