// Paid requests of the script workbench must not be lost or paid for twice: after a stop, a refusal or the end of the session, in
// older drafts, and in restored versions.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { recordKeys } from '../../app/rules/databases.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import {
  chooseStyle,
  confirmScreenplay,
  handSplit,
  homeFile,
  importEpisodes,
  NOVEL,
  openScript,
  press,
  saved,
  shows,
  storeDraft,
  storedDraft,
} from '../script-steps.ts';

const PROJECT = 'requests';
/**
 * One hour on the cloud's own clock. Answers are held back by this time and released by advancing
 * that clock by the same amount, so the journey never really waits for it.
 */
const SLOW_MS = 3_600_000;

/**
 * Returns the adaptations in the order of the log, refused ones included. The journey relies on
 * this when it takes the first two as the refused and the stopped request.
 */
const adaptations = (app: App) =>
  app.cloud.log
    .find({ method: 'POST' })
    .map(entry => entry.body as { action?: string; requestId: string })
    .filter(body => body?.action === 'adapt');

/**
 * Returns when the request has reached the cloud but its answer is still held back, so the caller
 * can interrupt it there. The count is taken first, because earlier adaptations would otherwise
 * end the wait at once.
 */
async function startSlowly(app: App, page: Frame): Promise<void> {
  const before = adaptations(app).length;
  app.cloud.arm('studio.slow', { ms: SLOW_MS });
  await press(page, '#adaptationRun', '生成本集剧本');
  await app.until(() => adaptations(app).length > before);
}

/** Restores the version that was saved last, with its requests. */
async function restoreLatest(page: Frame): Promise<void> {
  await press(page, '#novelDrafts', '草稿管理');
  await press(page, '#novelBackups button', '恢复此版本');
  await press(page, 'dialog button', '保留当前版本并恢复');
  // Callers compare the stored draft right after this. Without both waits they could still read
  // the draft from before the restoration.
  await page.waitForSelector('#novelDraftsDialog', { hidden: true });
  await shows(page, '#novelSaved', '草稿已保存到本机');
}

/** Empties the project and restores it. Emptying saves a version first, because one request is still without an answer. */
async function emptyAndRestore(page: Frame): Promise<void> {
  const before = await storedDraft(page, PROJECT);
  await press(page, '#studioIntake button[aria-label="关闭"]');
  await press(page, '#novelClear');
  await press(page, 'dialog button', '清空项目剧本');
  await shows(page, '.episodes', '导入正文，开始第一集');
  await restoreLatest(page);
  // The comparison covers the whole draft, including the id of the stopped request. With a lost or
  // changed id, the later query could not find the answer that was already paid for.
  assert.deepEqual(await storedDraft(page, PROJECT), before);
  // Opens the source panel again, which was closed above to reach the button for emptying. The
  // caller goes on with `#adaptationRun` in it.
  await press(page, '#studioEditSource');
}

/** Stores a draft as the page's first version did, with an adaptation whose answer was never read, and opens it. */
async function olderDraft(app: App): Promise<void> {
  const ask = { action: 'adapt', text: NOVEL, instructions: '改编', episodeNumber: 1, episodeCount: 1, targetSeconds: 120 };
  const context = { previousSummary: '', storyBible: '', globalPlan: '' };
  const pending = { ...ask, ...context, projectId: 'older', requestId: 'older-request' };
  // Sends the request directly, so the cloud already knows `older-request` before the page sees
  // the draft. The page then only has to ask for the answer.
  assert.equal((await app.request('POST', '/api/script-assets/storyboard', pending)).status, 200);
  // In this older form the open request lies in `pending` on the episode itself, and there is no
  // `adaptation` object. `script` holds text that the fetched answer will replace.
  const episode = {
    id: 'one',
    title: '旧稿',
    script: '旧的剧本',
    source: NOVEL,
    summary: '',
    notes: '',
    start: 0,
    end: 0,
    pending,
  };
  const studio = { style: 'ink', ratio: '9:16', scope: 'all', rules: '', styleChoice: { type: 'preset', id: 'ink', version: 1 } };
  const draft = JSON.stringify({ name: '旧作', episodes: [episode], studio });
  // The draft must be in local storage before the page opens the project. The key belongs to the
  // account `demo` and the project `older`.
  await app.page.evaluate((key, text) => localStorage.setItem(key, text), recordKeys.novelDraft('demo', 'older'), draft);

  const page = await openScript(app, 'older', '旧项目');
  await press(page, '#studioScript');
  await press(page, '#novelSettings');
  await press(page, '#novelSettingsDialog button', '查询 旧稿');
  await shows(page, '#novelSettingsDialog', '历史结果已取回');
  const [taken] = (await storedDraft(page, 'older')).episodes;
  assert.match(taken?.script ?? '', /沈青梧/);
  // Fetching the answer clears `pending` and moves the replaced script to the versions. The single
  // post with this id is the one sent above, so the page did not send it again.
  assert.deepEqual(
    [taken?.pending, taken?.versions[0]?.script, app.cloud.log.posts(pending.requestId)],
    [undefined, '旧的剧本', 1],
  );

  await press(page, '#novelSettingsDialog button', '完成');
  await press(page, '#studioIntake button[aria-label="关闭"]');
  await restoreLatest(page);
  // The restored version dates from before the answer was fetched, so the request must be open
  // again with all its fields.
  assert.deepEqual((await storedDraft(page, 'older')).episodes[0]?.pending, pending);
}

/** Lets the model replace the user's own storyboard while characters are being extracted, and restores it afterwards. */
async function splitAgainAndRestore(app: App): Promise<void> {
  // The night number makes the seven shot texts differ. The last shot's title is the one looked
  // for after the restoration.
  const own = handSplit(Array.from({ length: 7 }, (_, night) => `第${night + 1}夜\n${NOVEL}\n`));
  for (const shot of own.shots ?? []) Object.assign(shot, { prompt: `我写的${shot.title}`, edited: true });
  await storeDraft(app, 'own', [own]);
  let page = await openScript(app, 'own', '自写分镜');
  const paid = () => app.cloud.inside.studio.requests.records.size;
  // Reads `page` at each call, which matters because the variable gets a new frame after the
  // restart.
  const stored = async () => (await storedDraft(page, 'own')).episodes[0];

  const before = paid();
  app.cloud.arm('studio.slow', { ms: SLOW_MS });
  await press(page, '.side button', '人物');
  await press(page, '#studioRun');
  // The extraction must have reached the cloud before the split starts, so that the delay falls on
  // the extraction. The split has to finish while the clock still stands.
  await app.until(() => paid() > before);
  await press(page, '.episode');
  await press(page, '#studioMore summary');
  await press(page, '#studioAiMode');
  await press(page, ':is(#studioRun, #studioSourceAiRun)');
  await shows(page, '#siteConfirmDescription', '按当前内容重新处理？当前版本会先保存在草稿管理的恢复列表中。');
  await press(page, 'dialog button', '确认继续');
  await shows(page, '.activity', '本集分镜已完成');
  app.cloud.clock.advance(SLOW_MS);
  await app.until(async () => (await stored())?.assetBatch?.complete === true);

  const spent = paid();
  await press(page, '#intakeFinish');
  await restoreLatest(page);
  await app.kill();
  await app.start();
  page = await openScript(app, 'own');
  await press(page, '.episode');
  await shows(page, '.shot', '我写的镜头 7');
  // Gives the reopened page time to send something again. Comparing the payments at once would
  // miss a late request.
  await app.cloud.log.quiet(500);
  assert.deepEqual((await stored())?.shots, own.shots);
  assert.equal(paid(), spent);
}

export default {
  title: 'An adaptation is paid for once, even if it is stopped or the page is left',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    let page = await openScript(app, PROJECT, '长安夜行录');
    await chooseStyle(page);
    await importEpisodes(page, homeFile(app, '长安.txt', NOVEL));

    app.cloud.arm('studio.code', { code: 'insufficient_credits' });
    await press(page, '#adaptationRun', '生成本集剧本');
    await page.waitForSelector('.adaptation .activity[data-state="error"]');
    await press(page, '#studioIntake button[aria-label="关闭"]');
    await shows(page, '#adaptationOverview', '第一章 · ');
    await press(page, '.activity:has(#adaptationOverview) button', '查看本集改编');
    await startSlowly(app, page);
    await press(page, '#adaptationStop');
    await shows(page, '#adaptationRun', '查询本集改编结果');
    await saved(page);
    assert.equal((await storedDraft(page, PROJECT)).episodes[0]?.adaptation?.recoveryState, 'stopped');
    await emptyAndRestore(page);
    app.cloud.clock.advance(SLOW_MS);
    // The same button now asks for the stopped request's answer. Below, the log must still hold
    // exactly two adaptations, the refused and the stopped one, with different ids.
    await press(page, '#adaptationRun', '查询本集改编结果');
    await confirmScreenplay(page);
    const [refused, stopped, ...more] = adaptations(app);
    assert.notEqual(refused?.requestId, stopped?.requestId);
    assert.deepEqual(more, []);
    tell(
      'a refused request was replaced; the new one was stopped, restored with its project, and answered without a second payment',
    );

    await press(page, '.episodes li:nth-child(2) .episode');
    await press(page, '#studioEditSource');
    await startSlowly(app, page);
    // The wait for the navigation starts before the session is reset, because a navigation that
    // had already happened would be missed.
    await Promise.all([app.page.waitForNavigation(), page.evaluate(() => window.RozudovuWorkspace?.resetSession())]);
    app.cloud.clock.advance(SLOW_MS);
    page = await openScript(app, PROJECT);
    await shows(page, '.episodes li:nth-child(2)', '待审阅剧本');
    // Three in total: the refused one, the stopped one, and this episode's. Opening the project
    // again added none.
    assert.equal(adaptations(app).length, 3);
    tell('a busy page did not delay the end of the session, and got its answer when it was opened again');

    await app.reload();
    await olderDraft(app);
    tell('a draft of the first version was opened, its answer was fetched, and the draft could be restored as it was');

    await splitAgainAndRestore(app);
    tell('the user’s own storyboard was restored after the model had replaced it, and no unfinished request was paid for again');
  },
} satisfies Journey;
