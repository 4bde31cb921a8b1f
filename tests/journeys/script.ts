// Turns a novel into storyboards, by the model and by hand. Nothing may be lost in a power cut.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import type { StudioEpisode } from '../../app/ui/script/core/types.ts';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import {
  chooseStyle,
  confirmScreenplay,
  homeFile,
  importEpisodes,
  NOVEL,
  openScript,
  press,
  saved,
  shows,
  storedDraft,
} from '../script-steps.ts';

const PROJECT = 'chang-an';
const SCREENPLAY = [
  '第1场 望北驿 夜 内',
  '△ 门轴一声长响。堂中无人，炉上的茶还温着。',
  '沈青梧：鱼符昨夜才合上，这个印是谁盖的？',
  '△ 她拆开信，纸上只有一行字。',
  '第2场 驿站后院 夜 外',
  '△ 雪又落下来。裴少卿吹熄了手中的火折子。',
  '裴少卿：他们到了。',
].join('\n');

/**
 * Removes all whitespace, so that line breaks dropped or added at the borders of shots don't count
 * as a difference in a comparison.
 */
const dense = (text: string) => text.replace(/\s/g, '');

/** JavaScript can decode GB18030, but not encode it. So the decoder is used to build a table for encoding. */
function gb18030(text: string): Uint8Array {
  const decoder = new TextDecoder('gb18030');
  const codes = new Map<string, number[]>();
  // These ranges cover the two-byte codes. For example, the bytes 0xD6 0xD0 decode to 中, so the
  // table maps 中 back to them. Pairs that aren't valid decode to something with a replacement
  // character, which does no harm as long as the text has none.
  for (let lead = 0x81; lead <= 0xfe; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++) codes.set(decoder.decode(Uint8Array.of(lead, trail)), [lead, trail]);
  // ASCII letters stay one byte each, and others take their pair from the table. A letter without
  // a pair is left out silently, which would show later, when the episodes are compared with the
  // novel.
  return Uint8Array.from([...text].flatMap(letter => (letter < '\x80' ? letter.charCodeAt(0) : (codes.get(letter) ?? []))));
}

/**
 * Lists the bodies of the logged POST requests with one action, in the order of the log. Some
 * posts may have no body, hence `body?.`. The counts show what was paid for, and the texts show
 * what was sent.
 */
const paidPosts = (app: App, action: string) =>
  app.cloud.log
    .find({ method: 'POST' })
    .map(entry => entry.body as { action?: string; text: string })
    .filter(body => body?.action === action);

/**
 * Waits for the page to have saved before it reads the stored draft, which could otherwise lag
 * behind the screen. The index starts at 0, while `nth-child` in the selectors starts at 1: index
 * 3 is the fourth episode.
 */
async function episodeAt(page: Frame, index: number): Promise<StudioEpisode> {
  await saved(page);
  const episode = (await storedDraft(page, PROJECT)).episodes[index];
  assert(episode);
  return episode;
}

/**
 * The shots, joined in order, must give the script again apart from whitespace, so no text is
 * lost, doubled or moved. An episode without shots gets an empty list and fails at the first
 * check. The count is returned for the messages.
 */
function assertCovered({ shots = [], script }: StudioEpisode): number {
  assert(shots.length > 1);
  assert.equal(dense(shots.map(shot => shot.text).join('')), dense(script));
  return shots.length;
}

async function adapt(page: Frame): Promise<void> {
  await press(page, '#adaptationRun', '生成本集剧本');
  await confirmScreenplay(page);
}

/** The open dialog shows the finished shots itself, so there is no notice to wait for. */
async function splitByModel(page: Frame): Promise<void> {
  await press(page, '#studioSourceAiRun', '生成本集分镜');
  await press(page, '#intakeFinish', '完成，查看本集分镜');
  await page.waitForSelector('#studioCards .shot');
}

async function splitByHand(page: Frame): Promise<void> {
  await press(page, '#screenplayManual');
  await press(page, '.manual-split button', '自定义切分');
  await enter(page, '#studioManualPrefix', '△');
  await enter(page, '#studioManualSuffix', '');
  // A press toggles the box, so it is pressed only when it is ticked. Otherwise this step would
  // switch the numbering on.
  if (await page.$('#studioManualNumbered:checked')) await press(page, '#studioManualNumbered');
  await press(page, '#studioManualSave');
  await shows(page, '#studioStatus', '未调用 AI');
}

/**
 * Adds a finished screenplay as a further episode. The direct mode has to be confirmed by the
 * status before the text is entered, and the journey later checks that no adaptation was requested
 * for it.
 */
async function addScreenplay(page: Frame): Promise<void> {
  await press(page, '.side [aria-label="新增一集"]');
  await press(page, '#studioProcessingMode [value="direct"]');
  await shows(page, '#novelStatus', '已选择直接分镜');
  await enter(page, '#novelSource', SCREENPLAY);
  await press(page, '#studioManualEpisodes');
  await press(page, '#studioConfirmEpisodes');
}

/** Passes the storyboard to the embedded video page. A click on a link there must not replace that page. */
async function handOver(app: App, page: Frame): Promise<void> {
  // The embedded page is dark at first in every theme, so it is hidden until it is ready.
  await Promise.all([page.waitForSelector('#studioBatchWorkspace iframe[style*="hidden"]'), press(page, '#studioBatch')]);
  await press(page, '#studioBatchImport');
  await shows(page, '#studioBatchStatus', '已在当前项目工作台接收分镜与资产');
  // Several frames are open at this point. The right one is a child of the script page and shows
  // `/index.html`.
  const video = await app.page.waitForFrame(frame => frame.parentFrame() === page && frame.url().includes('/index.html'));
  // The test puts its own link into the embedded page and clicks it. The link later serves as a
  // marker too: if the page were loaded again, it would be gone.
  await video.evaluate(() =>
    document.body.appendChild(Object.assign(document.createElement('a'), { href: '/billing.html' })).click(),
  );
  await shows(page, '.batch-details', '余额与消费明细');
  await press(page, '.batch-details button', '关闭');
  // Closing the details has to give the focus back to the link that opened them.
  await video.waitForSelector('a[href="/billing.html"]:focus');
  await press(page, '#studioStyleStep');
  await press(page, '#studioBatch');
  // The marker is still there after a step to the style and back, so the embedded page was kept
  // and not loaded anew.
  await video.waitForSelector('a[href="/billing.html"]');
  await press(page, '#studioStyleStep');
}

export default {
  title: 'A novel becomes episodes, screenplays and shots, which are still there after a restart',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    // Not a constant, because the restart further down needs a newly opened page.
    let page = await openScript(app, PROJECT, '长安夜行录');
    await page.waitForSelector('#studioScript:disabled');
    await chooseStyle(page);
    // The file has Windows line ends as well as the other encoding. The joined episodes must still
    // equal the novel with its plain line ends, letter for letter.
    await importEpisodes(page, homeFile(app, '长安夜行录.txt', gb18030(NOVEL.replaceAll('\n', '\r\n'))));
    const { episodes } = await storedDraft(page, PROJECT);
    assert.equal(episodes.map(episode => episode.script).join(''), NOVEL);
    tell(`a GB18030 file became ${episodes.length} episodes: ${episodes.map(episode => episode.title).join('、')}`);

    await adapt(page);
    await press(page, '#screenplaySplit');
    await splitByModel(page);
    const first = await episodeAt(page, 0);
    // The adaptation replaces the script of the episode, so the text of the novel has to be kept
    // beside it as its source.
    assert.equal(first.adaptation?.source, episodes[0]?.script);
    tell(`the first was adapted, confirmed, and split into ${assertCovered(first)} shots by the model`);

    await press(page, '.episodes li:nth-child(2) .episode');
    await press(page, '#studioEditSource');
    await adapt(page);
    await splitByHand(page);
    const second = await episodeAt(page, 1);
    // Stricter than `assertCovered`: a split by hand must keep the whitespace too.
    assert.equal(second.shots?.map(shot => shot.text).join(''), second.script);
    // Two adaptations, one for each episode so far, and one split, which belongs to the first. The
    // split by hand added none.
    assert.deepEqual([paidPosts(app, 'adapt').length, paidPosts(app, 'split').length], [2, 1]);
    tell(`the second was split into ${second.shots?.length} shots by hand, without a request`);

    await addScreenplay(page);
    // Has to be armed before the press, so that it meets the next split request.
    app.cloud.arm('studio.cut-output');
    await press(page, '#studioSourceAiRun', '生成本集分镜');
    // The same button now has another text: it offers the shots that arrived before the answer
    // broke off.
    await press(page, '#studioSourceAiRun', '核对已接收分镜');
    await press(page, '#studioStreamRecovery[open] #studioStreamRecoveryApply');
    await shows(page, '#intakeResultNote', '剩余原文待续作');
    // These shots are read before the continuation is asked for, to compare them with the final
    // list.
    const kept = (await episodeAt(page, 3)).shots ?? [];
    await press(page, '#studioSourceAiRun', '继续剩余原文拆镜');
    await press(page, '#intakeFinish', '完成，查看本集分镜');
    const fourth = await episodeAt(page, 3);
    // The first split request belongs to the first episode and is skipped. Then come the whole
    // screenplay and the remaining text. `more` has to be empty, so the continuation took exactly
    // one request.
    const [, whole, rest, ...more] = paidPosts(app, 'split').map(body => body.text);
    assert.deepEqual([whole, more, paidPosts(app, 'adapt').length], [SCREENPLAY, [], 2]);
    // The kept shots and the text of the second request together give the screenplay once. If the
    // kept shots covered the first scene, the request would have to hold just the second.
    assert.equal(dense(kept.map(shot => shot.text).join('') + rest), dense(SCREENPLAY));
    assert.deepEqual(fourth.shots?.slice(0, kept.length), kept);
    tell(
      `a finished screenplay became ${assertCovered(fourth)} shots: ${kept.length} from a cut-off answer, the rest from another`,
    );

    await press(page, '.shot button', '编辑提示词');
    await enter(page, '#studioShotEditor textarea', '近景，炉火映着信纸。');
    await press(page, '#studioShotSave');
    await shows(page, '.shot', '炉火映着信纸');
    // The edit has to be stored before the app is killed, and the copy for the comparison is taken
    // at the same point.
    await saved(page);
    const beforeRestart = await storedDraft(page, PROJECT);
    await app.kill();
    await app.start();
    page = await openScript(app, PROJECT);
    // Compared before anything is pressed, so that no action of the test can change the restored
    // draft first.
    assert.deepEqual(await storedDraft(page, PROJECT), beforeRestart);
    await press(page, '.episodes li:nth-child(4) .episode');
    await shows(page, '.shot', '炉火映着信纸');
    await saved(page);
    tell('after a power cut everything was there, the edited shot too');

    await handOver(app, page);
    tell('the storyboard went to the batch runner, whose page stayed open after a click on a link and a change of step');

    await press(page, '.episodes li:nth-child(4) .episode');
    await press(page, '#studioEditSource');
    // One more line is enough to make the fourth storyboard outdated. The highlighted button then
    // moves: making shots becomes the main action, while finishing and handing over can still be
    // pressed but are no longer suggested.
    await enter(page, '#novelSource', `${SCREENPLAY}\n△ 天亮了。`);
    await page.waitForSelector('#studioSourceAiRun.primary');
    await press(page, '#intakeFinish:not(.primary)');
    await page.waitForSelector('#studioRun.primary');
    await press(page, '#studioBatch:not(.primary)');
    await press(page, '#studioBatchImport');
    // The press on the import is answered with a message that says which step is needed, instead
    // of the notice that `handOver` waits for.
    await shows(page, '#studioBatchStatus', '的分镜尚未完成或已变化，请在“导入网文/剧本”中点击“生成本集分镜”');
    tell('after a change of the script, the old storyboard could not be handed over, and the page asked for new shots');
  },
} satisfies Journey;
