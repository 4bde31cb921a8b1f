// A new user makes a finished episode by clicking, typing and choosing files. The test sends no requests of its own.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Frame } from 'puppeteer-core';
import { money } from '../../app/rules/prices.ts';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { VOICE_HERTZ } from '../../cloud/media/voice.ts';
import { orders } from '../batch-page.ts';
import { copyPickedFolder, inspectEpisode, pickOwnFolder, readSubtitles } from '../clips.ts';
import { customerSteps } from '../customer-steps.ts';
import { frontalPortrait, lacksFaceData } from '../face-data.ts';
import { filesIn } from '../finished-videos.ts';
import { type App, COMPILER_HELPER } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { filesBelow } from '../kills/index.ts';
import { homeFile, shows } from '../script-steps.ts';

const NAME = '江上客';
const PROJECT = '末班船';
/**
 * These lines are written into the novel and later compared with the finished subtitles, so their
 * text and order must survive every step in between.
 */
const LINES = ['船家，等一等！', '雨大，今夜不渡。', '我爹病了，等不到天亮。'] as const;
/** Seconds in which the simulated voice gets louder and quieter once. A shorter sample may hit its quietest moment. */
const VOICE_PERIOD_SECONDS = 0.18;
/** The words spoken in each shot; empty if nobody speaks. */
const SHOTS = ['', LINES[0], '', LINES[1], LINES[2]];
const NOVEL = [
  '第一章 末班船',
  '暮色里，渡口只剩一条小船。宋晚棠提着药箱跑下石阶。',
  `“${LINES[0]}”宋晚棠喊道。`,
  `顾长舟放下竹篙：“${LINES[1]}”`,
  `“${LINES[2]}”`,
].join('\n');

/**
 * Taken from the helper itself, so the type follows when a step is added or changed there.
 */
type Steps = ReturnType<typeof customerSteps>;

async function register(app: App, { press, type }: Steps): Promise<void> {
  const page = await app.frame('video');
  await press(page, '注册');
  await press(page, '已阅读，继续注册');
  // Typing goes to whichever element has the focus, so wait for the name field first. The Tab key
  // then leads to the field for the mail address.
  await page.waitForSelector('#authUsernameInput:focus');
  await type(NAME, 'Tab', 'guest@davedu.example');
  await press(page, '获取验证码');
  await shows(page, '#configMsg', '验证码');
  // The code is read from the message on the page, as its first six digits in a row. Without a
  // match it is empty, and the wait for the closed dialog at the end would not succeed.
  const [code = ''] = /\d{6}/.exec(await page.$eval('#configMsg', line => line.textContent ?? '')) ?? [];
  await type(code);
  await page.click('#authPasswordInput');
  // The password is typed twice, once to choose it and once to repeat it.
  await type(SAMPLE_PASSWORD, 'Tab', SAMPLE_PASSWORD, 'Enter');
  await page.waitForSelector('#configModal:not([open])');
}

async function topUp(app: App, { press, type }: Steps): Promise<void> {
  await press(app.page.mainFrame(), '账户与服务');
  const page = await app.frame('video');
  await press(page, '自助充值');
  await press(page, '¥100');
  await press(page, '确认充值');
  // The payment opens in a window of its own, which is recognized by the address of the gateway.
  const target = await app.browser.waitForTarget(one => one.url().startsWith(app.cloud.hosts.gateway));
  const cashier = (await target.asPage()).mainFrame();
  await cashier.evaluate(COMPILER_HELPER);
  // The window closes after the payment, sometimes before the click returns.
  await cashier.click('#simulatePayment').catch(() => {});
  // Success is read from the page that asked for the money, since the payment window may already
  // be gone.
  await shows(page, '#paymentScanTitle', '充值已到账');
  await press(page, '关闭付款二维码');
  await press(page, '关闭充值窗口');
  await type('Escape');
}

async function writeScreenplay(app: App, { press, choose }: Steps): Promise<Frame> {
  const page = await app.frame('novelScript');
  // The style is chosen before the novel is imported. After that, each button confirms the result
  // of the step before it, from the range of the episodes to the finished screenplay.
  await press(page, '古风动画', '#studioStylePanel');
  await press(page, '导入网文/剧本');
  await choose(page, '导入网文/剧本', homeFile(app, '末班船.txt', NOVEL));
  await press(page, '分集', '.intake-source');
  await press(page, '确认分集范围');
  await press(page, '生成本集剧本');
  await press(page, '确认本集剧本');
  return page;
}

/** Makes pictures of both characters, then replaces one of them with a photograph. */
async function castCharacters(page: Frame, { press, choose }: Steps): Promise<void> {
  await press(page, '人物', '.contents');
  await press(page, '提取本集人物');
  await press(page, '保存 2 项，去生图');
  await press(page, '生成人物');
  // Two characters at an expected ¥0.20 make ¥0.10 for each picture. The two image charges counted
  // at the end belong to them.
  await shows(page, '#siteConfirmDescription', '预计费用 ¥0.20');
  await press(page, '开始生图');
  // Both pictures must be on the disk before one of them is replaced.
  await shows(page, '#studioImageProgress', '本地已保存 2 / 2');
  // Without face data, the photograph is left out. The same flag later decides the model, the
  // length of the shots and whether covered faces are expected, so these places must stay in step.
  if (!lacksFaceData) {
    await press(page, '编辑资产 宋晚棠');
    await choose(page, '上传本地图', frontalPortrait);
    await shows(page, '#studioImageSettings', '已上传 · 待存入资产库');
    await press(page, '完成', '#studioImageSettings');
  }
  // Storing comes last, so that the photograph is stored too: until now it was only uploaded and
  // waiting.
  await press(page, '入库人物');
  await shows(page, '#studioSaveProgress', '已入库 2 / 2 项');
}

async function makeVideos(app: App, page: Frame, { press, type }: Steps): Promise<Frame> {
  await press(page, '01', '.episodes');
  await press(page, '制作本集分镜');
  await press(page, '生成本集分镜');
  await press(page, '完成，查看本集分镜');
  await press(page, '批量制作');
  await press(page, '导入分镜与资产');
  await shows(page, '#studioBatchStatus', '已在当前项目工作台接收分镜与资产');
  // Only a direct child of the script frame is accepted, so another frame with the same file name
  // can't be taken for the batch page.
  const runner = await app.page.waitForFrame(frame => frame.parentFrame() === page && frame.url().includes('/index.html'));
  await press(runner, '一键自动运行');
  // The arrow key below acts on the focused element, so the model list must have the focus first.
  await runner.waitForSelector('#batchModel:focus');
  // Rozudovu 2.0 Pro accepts pictures only with covered faces, and covering them needs the face network.
  const wanted = lacksFaceData ? '云境视频' : 'Rozudovu 2.0 Pro';
  const chosen = () => runner.$eval('#batchModel', list => (list as HTMLSelectElement).selectedOptions[0]?.text ?? '');
  // Moves down one entry at a time until the label starts with the wanted name. This relies on the
  // list having such an entry at or below the first selection.
  while (!(await chosen()).startsWith(wanted)) await type('ArrowDown');
  // The ratio is checked and not chosen: the batch page must already offer the upright format.
  assert.equal(await runner.$eval('#batchRatio', list => (list as HTMLSelectElement).value), '9:16');
  // An export takes as long as its film, so keep the shots short.
  await runner.select('#batchDuration', lacksFaceData ? '5' : '4');
  await press(runner, '确认并运行');
  await shows(runner, '#batchNotice', `${SHOTS.length} 镜已完成，视频自动保存到本项目，可在“作品中心”查看`);
  // A video is saved first, and gets its short name right after.
  await app.until(() => filesBelow(app.library).filter(file => /^\d+\.mp4$/.test(basename(file))).length === SHOTS.length);
  return runner;
}

/** Returns the folder that the file manager was asked to show. */
function shownFolder(app: App): string {
  const calls = readFileSync(join(app.desktop.path, 'calls.jsonl'), 'utf8');
  const [address = ''] = /file:\/\/[^'"\\\]]+/.exec(calls) ?? [];
  // The conversion also decodes percent signs, which names with Chinese characters need. An empty
  // address would throw here, so the caller first waits until the log contains one.
  return dirname(fileURLToPath(address));
}

async function findVideos(app: App, runner: Frame, { press }: Steps): Promise<string[]> {
  const host = app.page.mainFrame();
  await press(runner, '作品中心');
  await press(host, '打开所在文件夹', '#worksCenter');
  // Waits for all five rows, because a list read too early would give fewer titles than there are
  // files.
  await host.waitForFunction(count => document.querySelectorAll('#worksCenter .work-row').length === count, {}, SHOTS.length);
  const titles = await host.$$eval('#worksCenter .work-row h3', all => all.map(({ textContent }) => `${textContent}.mp4`));
  await app.until(() => readFileSync(join(app.desktop.path, 'calls.jsonl'), 'utf8').includes('file://'));
  const folder = shownFolder(app);
  // The titles are sorted in a copy, so they keep the order of the list for the paths returned
  // below.
  assert.deepEqual(filesIn(folder).sort(), titles.toSorted());
  await press(host, '关闭', '#worksCenter');
  return titles.map(title => join(folder, title));
}

async function cutEpisode(app: App, files: string[], { press, choose }: Steps) {
  const host = app.page.mainFrame();
  await press(await app.frame('novelScript'), '回到首页');
  await press(await app.frame('video'), '进入项目');
  await press(host, '自动剪辑');
  const page = await app.frame('editing');
  // The folder has to be picked before the workspace for the clips can be entered; the finished
  // episode is later copied out of what was picked.
  await pickOwnFolder(page);
  await press(page, '进入素材工作区');
  await choose(page, '导入视频素材', ...files);
  await shows(page, '#autoEditMessage', `已追加 ${files.length} 个视频`);
  await press(page, 'AI 分析');
  await press(page, '一次分析整个项目');
  await shows(page, '#autoEditMessage', '方案已生成');
  const plan = await page.$eval('#autoEditMessage', line => line.textContent ?? '');
  // The planned length is read from the message: "总长 1:02.5" gives 60 × 1 + 2.5 = 62.5 seconds. If
  // the message has no length, the result is NaN, and the comparison with the real length fails.
  const [, minutes, seconds] = /总长 (\d+):([\d.]+)/.exec(plan) ?? [];
  const planned = 60 * Number(minutes) + Number(seconds);
  await press(page, '第2步');
  await press(page, '效果复核');
  await press(page, '预览完整项目效果');
  // The stages build on each other: the whole effect is previewed and accepted, then the hook of
  // the first episode is confirmed, and only then comes the export.
  await press(page, '已检查整体效果，进入分集');
  await press(page, '分集列表');
  await press(page, '确认第1集钩子');
  await press(page, '第4步');
  await press(page, '选择文件夹并导出');
  await shows(page, '#autoEditStatus', '全部导出完成');
  const saved = join(app.home, '成片');
  // The export went to the folder that the page picked. It is copied to an ordinary folder,
  // because the episode is then inspected as a file, with its subtitles beside it under the same
  // name.
  const episode = (await copyPickedFolder(page, saved)).find(path => path.endsWith('第1集.mp4'));
  assert(episode, 'no episode was saved');
  return { file: join(saved, episode), planned };
}

/** Reads the balance and the charges from the customer's own page. */
async function readBill(app: App, { press }: Steps) {
  await press(await app.frame('editing'), '返回首页');
  await press(app.page.mainFrame(), '账户与服务');
  await press(await app.frame('video'), '消费记录');
  const page = await app.frame('billing');
  // Wait until the page says that it has checked the latest records; a balance read earlier might
  // lack the last charges.
  await shows(page, '#billingStatus', '明细已按最新记录核对');
  // Takes the number after the currency sign, so a text such as "¥97.3" gives 97.3.
  const balance = Number((await page.$eval('#billingBalance', line => line.textContent ?? '')).split('¥')[1]);
  const records = await page.$$eval('.billing-record', all => all.map(({ textContent }) => textContent ?? ''));
  // The text of a record has no breaks between its parts. From "图片生成 · … 编号 ab-1预计…" come the kind
  // "图片生成" and the id "ab-1".
  const charges = records.map(text => ({ kind: text.split(' · ')[0], id: /编号 ([\w-]+?)预计/.exec(text)?.[1] }));
  return { balance, charges };
}

async function signInAsOperator(app: App, { press, type }: Steps): Promise<void> {
  const host = app.page.mainFrame();
  await press(host, '账户与服务');
  const video = await app.frame('video');
  await press(video, '个人账户');
  await press(video, '退出登录');
  // The clips are still open in automatic editing.
  await video.locator('#siteConfirmDialog [data-answer="accept"]').click();
  // The workspace reloads after signing out, and its frames are missing for a moment.
  const isAsked = async () => Boolean(await (await app.frame('video')).$('#authUsernameInput:focus'));
  // While the frames are being replaced, the lookup may throw. That counts as "not yet", so the
  // next try can still succeed.
  await app.until(() => isAsked().catch(() => false));
  await type('operator', 'Tab', SAMPLE_PASSWORD, 'Enter');
}

async function readLedger(app: App, steps: Steps) {
  await signInAsOperator(app, steps);
  await steps.press(app.page.mainFrame(), '后台管理');
  const page = await app.frame('admin');
  await steps.press(page, '用户管理');
  await steps.press(page, '查流水', `[data-user="${NAME}"]`);
  await shows(page, '#ledgerTable', NAME);
  // Cells are read by position, so the filter below depends on the order of the columns: the third
  // is the kind, the fourth the amount and the sixth the id.
  const rows = await page.$$eval('#ledgerTable tbody tr', all =>
    all.map(row => [...row.cells].map(cell => cell.textContent?.trim() ?? '')),
  );
  // Keeps only the charges for tasks, so the payment of ¥100 is not among them. Their amounts are
  // negative, which is why the final sum adds them.
  return rows.filter(([, , kind]) => kind === '任务扣款').map(([, , , amount, , id]) => ({ id, amount: Number(amount) }));
}

export default {
  title: 'A new user turns a novel into an episode with subtitles, and an operator finds every charge in the ledger',
  alone: true,
  async run({ start, tell }) {
    // The clips need their full length and sound, because the subtitles are made from the sound.
    const app = await start({ cloud: { smallMedia: false } });
    const steps = customerSteps(app);
    await register(app, steps);
    await topUp(app, steps);
    tell('a new user registered with a code by mail and paid ¥100 in the payment window');

    await steps.press(app.page.mainFrame(), '回到首页');
    await steps.press(await app.frame('video'), '开一个创作项目');
    await steps.type(PROJECT, 'Enter');
    await steps.press(await app.frame('video'), '把小说整理成分集');
    const studio = await writeScreenplay(app, steps);
    await castCharacters(studio, steps);
    tell('a novel became a confirmed screenplay, and pictures of its characters were saved in the library');

    const runner = await makeVideos(app, studio, steps);
    const files = await findVideos(app, runner, steps);
    // As many orders as files: no shot was ordered a second time.
    assert.equal(orders(app).length, files.length);
    const faces = app.cloud.log
      .find({ method: 'POST', path: '/api/derodo/v1/videos' })
      .flatMap(
        ({ body }) =>
          (body as { localReferenceProcessing?: { references: { status: string }[] } }).localReferenceProcessing?.references ??
          [],
      )
      .filter(({ status }) => status === 'processed');
    // With the face network, at least one reference must have been processed; without it, there
    // must be none.
    assert.equal(faces.length > 0, !lacksFaceData);
    tell(
      `${files.length} videos were made ${lacksFaceData ? '(no face network here: on a model without the mask)' : 'with covered faces'} and found in the works center`,
    );

    const { file, planned } = await cutEpisode(app, files, steps);
    const { video, audio, pictureSeconds, toneAt } = inspectEpisode(file);
    // The length may differ from the plan by less than half a second.
    assert(video && audio && Math.abs(pictureSeconds - planned) < 0.5, `the episode lasts ${pictureSeconds} of ${planned} s`);
    const cues = readSubtitles(file.replace('.mp4', '.srt'));
    assert.deepEqual(
      cues.map(cue => cue.text),
      LINES,
    );
    // The voice must be heard exactly while its subtitle is shown.
    for (const { start, end, text } of cues) {
      // For a subtitle from 2 to 4 s, the sound is measured at 1.75, 2.15, 3.85 and 4.25 s. The
      // margins leave room for small shifts, and the pauses between lines must be longer than 0.25
      // s for the outer two to be silent.
      const heard = [start - 0.25, start + 0.15, end - 0.15, end + 0.25].map(
        time => toneAt(time, VOICE_HERTZ, VOICE_PERIOD_SECONDS) > 0.02,
      );
      assert.deepEqual(heard, [false, true, true, false], `"${text}" at ${start} to ${end} s`);
    }
    tell(`the videos became an episode of ${pictureSeconds.toFixed(1)} s; its ${cues.length} subtitles are the story's lines`);

    // The bill must be read first, since reading the ledger signs the customer out.
    const { balance, charges } = await readBill(app, steps);
    const ledger = await readLedger(app, steps);
    // Sorted lists are compared in full, so a missing, an extra or a doubled charge on either side
    // fails.
    assert.deepEqual(ledger.map(({ id }) => id).sort(), charges.map(({ id }) => id).sort());
    // The paid ¥100 plus the negative charges must be exactly the balance that the customer sees.
    assert.equal(money(100 + ledger.reduce((sum, { amount }) => sum + amount, 0)), balance);
    const countOf = (kind: string) => charges.filter(charge => charge.kind === kind).length;
    // The two pictures are those of the characters, so the uploaded photograph was not charged as
    // a picture. The five shots make one charge each.
    assert.deepEqual([countOf('推理创作'), countOf('图片生成'), countOf('生成任务')], [3, 2, files.length]);
    tell(`an operator found all ${ledger.length} charges, and together they are what was taken from the ¥100`);
  },
} satisfies Journey;
