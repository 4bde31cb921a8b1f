// The works center shows what all projects have made. It must delete nothing without asking.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { toBase64 } from '../../app/rules/bytes.ts';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import { wav } from '../../app/rules/wav.ts';
import { addVideos, agree, downloadFolder, filesIn, hashOf, openProject, PROJECT, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';
import { CENTER, closeCenter, enter, lists, openCenter, orderVideo, picture, pressNamed, QUESTION } from '../works-steps.ts';

const TITLES = `${CENTER} .work-row h3`;
const MESSAGE = `${CENTER} .works-message`;

export default {
  title: 'The works center finds, plays, renames and trashes the works of all projects',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    // Returns the project's folder on the disk, where the journey later looks for the finished
    // files.
    const create = async (id: string, name: string): Promise<string> =>
      (await app.request('POST', '/api/library/projects', { id, name })).body.project.localFolder;
    const [inn, desert] = [await create(PROJECT, '临江客栈'), await create('desert', '沙海旅人')];
    // 16,000 samples at 8,000 per second make a tone of two seconds, long enough for the player to
    // be seen moving. Dividing by 4 keeps the samples between -0.25 and 0.25.
    const tone = new Float32Array(16_000).map((_, at) => Math.sin(at / 9) / 4);
    const sound = `data:audio/wav;base64,${toBase64(new Uint8Array(await new Blob([wav(tone, { rate: 8000, channels: 1 })]).arrayBuffer()))}`;
    const generated = { sourceImageId: 'job-0', sourceImageOwner: 'demo' };
    for (const asset of [
      { ...generated, id: 'lantern', name: '灯笼', kind: 'prop', projectId: PROJECT, dataUrl: await picture('#c0392b') },
      { ...generated, id: 'camel', name: '骆驼', kind: 'prop', projectId: 'desert', dataUrl: await picture('#d9a441') },
      { id: 'rain', name: '雨声', kind: 'audio', projectId: PROJECT, dataUrl: sound },
      { id: 'scene', name: '第一集', kind: 'prompt', projectId: PROJECT, prompt: '第一场 客栈 夜' },
      { id: 'old', name: '旧照片', kind: 'reference', projectId: '', dataUrl: await picture('#35604f') },
    ])
      assert.equal((await app.request('POST', '/api/library/assets', { ...asset, inLibrary: true })).body.ok, true);
    // The numbers are ordered as 10, 2, 7 so that the expected list 2, 7, 10 can't come about by
    // chance. It differs from the order of creation, from its reverse 7, 2, 10, and from sorting
    // as text, which puts 10 first.
    for (const number of ['10', '2']) await orderVideo(app, number);
    await orderVideo(app, '7', 'desert');
    // This video is put straight into the cloud and not ordered for a project. It is not among the
    // three files awaited next, and turns up later among the old content without a project.
    addVideos(app.cloud, 1, { first: 30 });
    await app.until(() => filesIn(join(inn, '视频')).length === 2 && filesIn(join(desert, '视频')).length === 1);

    const page = await openProject(app);
    const host = await openCenter(app, page);
    await lists(host, TITLES, ['2', '10']);
    // The center opens filtered to the open project. The empty value lifts the filter, and video 7
    // of the other project joins the list.
    await host.select(`${CENTER} [aria-label="按项目筛选"]`, '');
    await lists(host, TITLES, ['2', '7', '10']);
    await host.waitForSelector(`${CENTER} [data-poster="ready"]`);
    tell('the center opened with the videos of the open project, and then listed the videos of both projects by number');

    const drafts = join(app.home, '剪映草稿');
    mkdirSync(drafts);
    app.desktop.answer('选择剪映草稿目录', drafts);
    await press(host, `${CENTER} .works-bulk .check`);
    await pressNamed(host, CENTER, '一键导入剪映');
    await says(host, MESSAGE, '已保存 3 个视频到');
    const media = join(drafts, filesIn(drafts)[0] ?? '', 'media');
    const sent = filesIn(media).map(name => [name, hashOf(join(media, name))]);
    // The draft numbers its files by their place in the list: `001 2.mp4`, `002 7.mp4`, `003
    // 10.mp4`. Comparing hashes as well shows that each name carries the right content, not just
    // that three files exist.
    const kept = [join(inn, '视频/2.mp4'), join(desert, '视频/7.mp4'), join(inn, '视频/10.mp4')];
    assert.deepEqual(
      sent,
      kept.map((path, index) => [`00${index + 1} ${basename(path)}`, hashOf(path)]),
    );
    // The second press clears the selection. Otherwise the first deletion below would start with
    // videos already ticked.
    await press(host, `${CENTER} .works-bulk .check`);
    tell('all three went into a Jianying draft, in the order of the list');

    const trashed = () => filesIn(join(app.home, '.local/share/Trash/files'));
    // The test desktop's record of calls. It is read afresh each time because it grows while the
    // journey runs.
    const calls = () => readFileSync(join(app.desktop.path, 'calls.jsonl'), 'utf8');
    // The helpers below aim at a row without naming its title. Narrow the list to the one work
    // that is meant before calling `plays`, `rename` or `reveal`.
    const row = `${CENTER} .work-row`;
    const plays = async (label: string) => {
      await pressNamed(host, row, label);
      // A player that merely appears proves little. Its time moves past 0 only once the media is
      // decoded and running.
      await host.waitForFunction(() => (document.querySelector<HTMLMediaElement>('.work-player')?.currentTime ?? 0) > 0);
    };
    const rename = async (name: string) => {
      await pressNamed(host, row, '更多');
      await pressNamed(host, '.menu', '重命名');
      await enter(host, `${row} form input`, name);
      await pressNamed(host, row, '保存名称');
      await says(host, MESSAGE, '名称已更新。');
      await says(host, TITLES, name);
    };
    const reveal = async (name: string) => {
      await pressNamed(host, row, '打开所在文件夹');
      // Recorded paths may be percent-encoded, and these names are Chinese, so the text is decoded
      // before the search.
      await app.until(() => decodeURIComponent(calls()).includes(name));
    };
    // Stops while the question is open, so the caller can read it and then agree or cancel.
    // `:not(:checked)` makes sure that the press ticks a box and doesn't clear one.
    const askToTrash = async () => {
      await press(host, `${row} .check:not(:checked)`);
      await pressNamed(host, CENTER, '删除所选');
      await host.waitForSelector(QUESTION);
    };
    // Expects an empty list at the end, so the current filter must match nothing but the work that
    // is being deleted. A text needs a different `done`, since its message doesn't speak of the
    // recycle bin.
    const confirmTrash = async (done = '已移入系统回收站。') => {
      await agree(host);
      await says(host, MESSAGE, done);
      await lists(host, TITLES, []);
    };
    const showOther = async (type: string) => {
      await pressNamed(host, '.works-head', '更多');
      await enter(host, '#worksMore select', type);
    };

    // The video is titled 7, so it is found by the name of its project. That is also why it stays
    // in the list after it gets a new title.
    await enter(host, `${CENTER} [type="search"]`, '沙海');
    await lists(host, TITLES, ['7']);
    await plays('播放视频预览');
    tell('a search for a project name found its video, which plays');
    await rename('驼铃');
    await reveal('沙海旅人');
    await askToTrash();
    // The question for a video must not mention the canvas; the one for a picture below must.
    assert.doesNotMatch(await host.$eval(QUESTION, question => question.textContent), /画布/);
    await confirmTrash();
    assert.deepEqual([filesIn(join(desert, '视频')), trashed().length], [[], 1]);
    tell('the video was renamed, shown in its folder, and moved to the recycle bin while its player was open');

    // Plants a storyboard in the second project that refers to the picture `camel`. The question
    // about deleting that picture has to find this reference and name the project.
    const uses = { refs: [{ id: 'camel' }] };
    await page.evaluate(
      (key, text) => localStorage.setItem(key, text),
      storedKeys.workflowStoryboard('demo', 'desert'),
      JSON.stringify(uses),
    );
    await pressNamed(host, CENTER, '图片');
    // The search for the second project is still in force, so the picture of the first project is
    // left out.
    await lists(host, TITLES, ['骆驼']);
    // `naturalWidth` is 0 until the picture has loaded, so this waits for real image data and not
    // just for the element.
    await host.waitForFunction(row => document.querySelector<HTMLImageElement>(`${row} img`)?.naturalWidth, {}, row);
    const savedTo = downloadFolder(app);
    await pressNamed(host, row, '更多');
    await pressNamed(host, '.menu', '另存为');
    await says(host, '#desktopDownloadNotice', '已保存到');
    await host.click('#desktopDownloadNotice ::-p-text(打开文件夹)');
    await app.until(() => decodeURIComponent(calls()).includes(join(savedTo, '骆驼.png')));
    await pressNamed(host, '#desktopDownloadNotice', '关闭下载提示');
    tell('a copy of a picture was saved, and the notice about it could be used while the center was open');
    await rename('白骆驼');
    await reveal('白骆驼');
    await askToTrash();
    await says(host, QUESTION, '其中 1 份文件正在被“沙海旅人”使用');
    await says(host, QUESTION, '画布可能正在使用');
    tell('before a picture was deleted, the question named the project that uses it, and said that a canvas may use it');
    await pressNamed(host, QUESTION, '取消');
    await says(host, MESSAGE, '已取消删除。');
    assert.equal(trashed().length, 1);
    // The old question has to be gone before the next is asked, or the confirmation could land on
    // the dialog that is closing. The picture is still ticked after the cancel, so the button is
    // pressed directly; `askToTrash` would look for an unticked box.
    await host.waitForSelector('.site-confirm[open]', { hidden: true });
    await pressNamed(host, CENTER, '删除所选');
    await confirmTrash();

    // The sound and the text belong to the first project, so the search for the second one must be
    // cleared before they can be listed.
    await enter(host, `${CENTER} [type="search"]`, '');
    await showOther('audio');
    await plays('播放音频');
    await rename('夜雨');
    await reveal('夜雨');
    await askToTrash();
    await confirmTrash();
    await showOther('prompt');
    await rename('第一集定稿');
    await askToTrash();
    await confirmTrash('已删除 1 份。');
    // Video, picture and sound make three files in the bin. The deleted text added none.
    assert.equal(trashed().length, 3);
    await closeCenter(app);
    tell('the picture, a sound and a text were renamed and deleted too');

    await app.open('/#projects');
    // The two are the old photo, saved with an empty project, and the video that was put straight
    // into the cloud.
    await says(page, '#projectLegacyImport', '旧内容待归类 2');
    await press(page, '#projectLegacyImport');
    const dialog = '#legacyImportDialog';
    await enter(page, `${dialog} select`, 'desert');
    await press(page, `${dialog} .row .check:enabled`);
    // The copy is saved, but its answer never arrives.
    await page.evaluate(() => {
      // Makes exactly one save look failed. The replacement first puts the original back, so its
      // own call reaches the real `save` and not itself, and later saves work normally. It throws
      // only after the copy is stored, which is the case a retry must cope with.
      const library = window.rozudovuLibrary!;
      const { save } = library;
      library.save = async asset => {
        library.save = save;
        await library.save(asset);
        throw new Error('连接中断');
      };
    });
    await pressNamed(page, dialog, '归类到项目（2）');
    await says(page, dialog, '已归类 1 项，失败 1 项');
    tell('one of two old works was given a project, and the other one seemed to fail');
    await pressNamed(page, dialog, '归类到项目（1）');
    await says(page, dialog, '没有待归类的旧内容');
    // The second project's folder was empty since video 7 was deleted, so one file there means
    // that the old video has arrived.
    await app.until(() => filesIn(join(desert, '视频')).length === 1);
    const assets = async (): Promise<{ name: string; projectId: string }[]> =>
      (await app.request('GET', '/api/desktop-local/results')).body.assets;
    const copies = (await assets()).filter(({ name }) => name.startsWith('旧照片'));
    // The original keeps its empty project and one copy belongs to `desert`. If the retry had
    // saved again, `desert` would appear twice.
    assert.deepEqual(copies.map(({ projectId }) => projectId).sort(), ['', 'desert']);
    await pressNamed(page, dialog, '关闭');
    tell('the second try made no second copy, and the old video is saved in its project');

    // The folder must exist, and the answer must be set, before the button for moving the library
    // is pressed.
    const disk = join(app.home, '新磁盘');
    mkdirSync(disk);
    app.desktop.answer('', disk);
    await app.chooseInMenu('文件', '本地文件');
    await pressNamed(host, '#localFiles', '删除 灯笼');
    await says(host, QUESTION, '画布可能正在使用');
    await agree(host);
    await says(host, '#localFiles', '已删除 1 份，文件已移入回收站。');
    await pressNamed(host, '#localFiles', '更换位置');
    await says(host, '#localFiles', '现有项目仍在使用旧文件夹，请勿删除。');
    tell('a file was deleted in the list of local files; after the library was moved, the list warned to keep the old folder');
    await pressNamed(host, '#localFiles', '关闭');

    await app.open(`/?project=${PROJECT}#generate`);
    await openCenter(app, page);
    const before = await assets();
    // Leaves the question open on purpose, so that the session ends between the asking and the
    // answer.
    await askToTrash();
    await app.request('POST', '/auth/logout');
    // The button may vanish while the page is closing, so a failed press is accepted. What counts
    // is the comparison of the assets below.
    await press(host, `${QUESTION} .danger`).catch(() => undefined);
    await host.waitForSelector('#worksCenter', { hidden: true });
    // The list can be compared only after signing in again, with the same user as before.
    await app.signIn('demo');
    assert.deepEqual(await assets(), before);
    tell('signing out closed the center, and the files that were about to be deleted stayed');
  },
} satisfies Journey;
