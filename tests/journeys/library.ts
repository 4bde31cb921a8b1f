/*
 * Follows one account through a project, an asset, a generation and downloads, and compares what
 * the program reports with the files on disk and the requests that reached the cloud. The steps
 * must run in this order: the asset belongs to the project p1, and the generation and the first
 * downloads use that asset. Only the project's folder is passed on in a variable; the rest is
 * shared through ids that the program has stored. The last step also breaks off a download,
 * retries it and restarts the program.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { App } from '../harness.ts';
import { client } from '../../cloud/test-client.ts';
import type { Journey, JourneyTools } from '../journey.ts';

/**
 * The plain base64 text: with a prefix it is what gets sent, and decoded it gives the bytes that
 * saved files must equal.
 */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

export default {
  title: 'Projects, assets and downloads are stored in the user’s own folders',
  async run(tools) {
    const app = await tools.start({ as: 'demo' });
    const folder = await makesProject(app, tools);
    await keepsAsset(app, folder, tools);
    await publishesReference(app, tools);
    await downloads(app, tools);
  },
} satisfies Journey;

async function makesProject(app: App, { tell }: JourneyTools): Promise<string> {
  const made = await app.request('POST', '/api/library/projects', { id: 'p1', name: '江上客栈' });
  assert.equal(made.status, 200, JSON.stringify(made.body));
  const folder: string = made.body.project.localFolder;
  // One folder lies between the library and the project. Its name is read from the disk; if there
  // is none, the empty default makes the comparison fail.
  assert.equal(folder, join(app.library, readdirSync(app.library)[0] ?? '', '江上客栈'));
  assert.deepEqual(readdirSync(folder).sort(), ['剧本', '图片', '视频', '音频', '项目.json'].sort());
  assert.equal(JSON.parse(readFileSync(join(folder, '项目.json'), 'utf8')).id, 'p1');
  // The added 1 also cuts the separator after the home path.
  tell(`a project is stored in ${folder.slice(app.home.length + 1)}`);
  return folder;
}

async function keepsAsset(app: App, folder: string, { tell }: JourneyTools) {
  const asset = { id: 'lamp', name: '灯笼', kind: 'prop', projectId: 'p1', dataUrl: `data:image/png;base64,${DOT}` };
  assert.equal((await app.request('POST', '/api/library/assets', asset)).status, 200);
  // The project is new, so the first file in its picture folder is the asset just saved.
  const [file = ''] = readdirSync(join(folder, '图片'));
  assert.deepEqual(readFileSync(join(folder, '图片', file)), Buffer.from(DOT, 'base64'));
  const listed = await app.request('GET', '/api/library/assets?storage=local');
  assert.deepEqual(
    listed.body.assets.map(({ id }: { id: string }) => id),
    ['lamp'],
  );
  // Both ends of a byte range are included, so 1-3 asks for three bytes. A PNG file has the
  // letters PNG right after its first byte, which makes the part readable as text.
  const part = await app.page.evaluate(async () => {
    const reply = await fetch('/api/library/assets/lamp/content', { headers: { Range: 'bytes=1-3' } });
    return [reply.status, reply.headers.get('content-range'), await reply.text()];
  });
  assert.deepEqual(part, [206, `bytes 1-3/${Buffer.from(DOT, 'base64').length}`, 'PNG']);
  tell(`an asset is saved as ${file}, listed, and served in ranges`);
}

/** A generation sends the cloud a copy of the local picture that it uses, but not the project's name. */
async function publishesReference(app: App, { tell }: JourneyTools) {
  // The picture is given by its local address, which the cloud cannot open, so a copy has to be
  // uploaded.
  const body = { projectId: 'p1', prompt: '灯笼', images: ['/api/library/assets/lamp/content?version=1'] };
  await app.request('POST', '/api/image-generation/jobs', body);
  const { log } = app.cloud;
  assert.equal(log.find({ method: 'POST', path: '/api/upload-image' }).length, 1);
  assert.equal(log.find({ method: 'POST', path: '/api/library/workflow' }).length, 1);
  // An empty filter returns the whole log, so the name is searched for in all logged requests, not
  // just in those of this generation.
  assert.doesNotMatch(JSON.stringify(log.find({})), /江上客栈/);
  tell('a generation got an uploaded copy of the asset; the project’s name was not sent');
}

/** Makes a video on another device, so that only the cloud has it. Returns its path. */
async function videoElsewhere(app: App): Promise<string> {
  // This client signs in to the same account but talks to the cloud directly, so the program has
  // no local copy.
  const elsewhere = await client(app.cloud, 'demo');
  const order = {
    model: 'yunjing-2-pro',
    input: { prompt: '江上灯火' },
    parameters: { resolution: '720p', ratio: '16:9', duration: 5 },
  };
  const { body } = await elsewhere.post('/api/derodo/v1/videos', order, { 'Idempotency-Key': 'elsewhere-1' });
  await elsewhere.get(`/api/derodo/v1/videos/${body.task_id}`);
  // The path has no origin. It serves as the download address, as the match for the fault, and,
  // with the origin added, as the key for the status.
  return `/api/user/tasks/${body.task_id}/content`;
}

async function downloads(app: App, { tell }: JourneyTools) {
  const { page } = app;
  const target = join(app.home, '片子');
  mkdirSync(target);
  const press = (label: string) => page.locator(`#desktopDownloadNotice ::-p-text(${label})`).click();
  /** Waits for a notice, then focuses its first button. Without the focus, a notice of success closes automatically. */
  const says = (text: string) =>
    page.waitForFunction(
      text => {
        // A hidden notice is not matched, so text left in a closed one cannot end the wait.
        const notice = document.querySelector('#desktopDownloadNotice:not([hidden])');
        const isSaid = notice?.querySelector('[role=status]')?.textContent.includes(text);
        if (isSaid) notice?.querySelector('button')?.focus();
        return isSaid;
      },
      {},
      text,
    );
  // Loading the address in a frame starts a download without leaving the page. The call returns
  // when the frame is added, not when the file is saved, so a notice has to be awaited afterwards.
  const download = (path = '/api/library/assets/lamp/content') =>
    page.evaluate(address => {
      const frame = document.createElement('iframe');
      frame.src = address;
      document.body.append(frame);
    }, `${path}?download=1`);

  // No folder is set and the chooser has no answer, so this download only has to raise the
  // question. It saves nothing in the target: the next one still gets the name without a number.
  await download();
  await app.until(() => app.desktop.asked().some(({ title }) => title.startsWith('选择下载文件夹')));
  app.desktop.answer('选择下载文件夹', target);
  await download();
  await says('已保存到');
  assert.deepEqual(readFileSync(join(target, '灯笼.png')), Buffer.from(DOT, 'base64'));
  // The name is taken now, so the second copy gets (1) and the first is not overwritten.
  await download();
  await says('灯笼 (1).png');
  await press('打开文件夹');
  // The file manager is asked to select exactly this file.
  const marked = pathToFileURL(join(target, '灯笼 (1).png')).href;
  await app.until(() => readFileSync(join(app.desktop.path, 'calls.jsonl'), 'utf8').includes(marked));
  tell(`two downloads of the same file have their own names: ${readdirSync(target).join(', ')}`);

  const video = await videoElsewhere(app);
  const state = () =>
    page.evaluate(async path => {
      const answer = await window.DaveduDownloadSettings?.statuses([location.origin + path]);
      return answer?.items[0];
    }, video);
  // The fault applies up to 99 times, so repeated attempts would be cut off too. It must be
  // disarmed before the retry button is pressed.
  const fault = app.cloud.arm('cut-body', { match: { path: video }, times: 99 });
  await download(video);
  await says('下载中断');
  assert.equal((await state())?.state, 'failed');
  fault.disarm();
  await press('重试下载');
  await says('已保存到');
  // The reference bytes come straight from the cloud, not through the program, so a shortened file
  // would be noticed.
  const whole = Buffer.from(await (await (await client(app.cloud, 'demo')).fetch(video)).arrayBuffer());
  assert.deepEqual(readFileSync((await state())?.path ?? ''), whole);
  tell('an interrupted video download was reported as failed, and was complete after a retry');
  await app.quit();
  await app.start();
  // The folder was chosen in a dialog before the restart, so it can only come from stored settings
  // now.
  assert.equal((await app.page.evaluate(() => window.DaveduDownloadSettings?.info()))?.folder, target);
  assert.ok(existsSync(join(app.userData, 'manual-downloads.json')));
  tell('after a restart, the download folder is the same, and the list of downloads still exists');
}
