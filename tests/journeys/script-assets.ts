// Takes two episodes through the script workbench until their shots and assets are in the video batch.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import { validateStudioState } from '../../app/ui/script/core/draft-validation.ts';
import type { StudioAsset, StudioEpisode } from '../../app/ui/script/core/types.ts';
import type { BatchRecord } from '../../app/ui/video/batch/records/batch.ts';
import { voiceFile } from '../batch-page.ts';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import { CREATE, picturesIn, picturesMade } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import {
  chooseFile,
  chooseStyle,
  handSplit,
  homeFile,
  openScript,
  press,
  shows,
  storeDraft,
  storedDraft,
} from '../script-steps.ts';

const PROJECT = 'inn';
const PICTURE = join(import.meta.dirname, '../../cloud/media/lady.jpg');
const DIALOG = '#studioImageSettings';

/**
 * The second shot names 沈青梧 only inside a quotation, so she must not be among its assets. It has
 * no heading of its own and takes the scene from the first shot.
 */
const FIRST = [
  '第1场 临江客栈 夜 内\n△ 沈青梧踮脚摘下檐角的灯笼。\n沈青梧：客官，今夜打烊了。\n',
  '△ 陆无声立在阶下，摊开手。\n陆无声：“沈青梧在吗？”\n',
];
/**
 * The injured 陆无声 must get his own version here, not the base picture from the first episode.
 */
const SECOND = [
  '第1场 灯市长街 夜 外\n△ 陆无声受伤，靠在墙边。\n陆无声：快走，水门要关了。\n',
  '△ 裴少卿横刀拦住沈青梧。\n裴少卿：十年了，你还是走这条街。\n沈青梧：让开。\n',
];
/** What each shot must get. A name in quoted speech adds nothing, and a scene counts for all shots under its heading. */
const EXPECTED_ASSETS = [
  ['沈青梧', '沈青梧音色', '临江客栈', '灯笼'],
  ['陆无声', '临江客栈'],
  ['陆无声负伤版', '灯市长街'],
  ['沈青梧', '沈青梧音色', '裴少卿', '灯市长街'],
];

/** An episode whose shots have texts that the user has edited. */
function described(texts: string[]): Partial<StudioEpisode> {
  const episode = handSplit(texts);
  return { ...episode, shots: episode.shots?.map(shot => ({ ...shot, edited: true })) };
}

const confirm = (page: Frame, text: string) => press(page, '#siteConfirmDialog button', text);
/**
 * Finds the card by the exact title of its label, so "陆无声" doesn't open "陆无声负伤版".
 */
const card = (page: Frame, label: string) => press(page, `.studio-asset-open:has(b[title="${label}"])`);

async function choose(page: Frame, list: string, option: string): Promise<void> {
  await press(page, `.choice[aria-label^="${list}"]`);
  await press(page, '#studioOptionDialog .options button', option);
  // The next press could meet the closing dialog, so the choice counts as made only when the
  // dialog is hidden.
  await page.waitForSelector('#studioOptionDialog', { hidden: true });
}

/**
 * Reads the stored draft afresh at each call, so a result is a snapshot and does not follow later
 * changes. Plain assets are listed by name. A version that refers to a base character gets its
 * version name added: 陆无声 with the version 负伤 becomes "陆无声负伤版".
 */
async function catalog(page: Frame): Promise<Record<string, StudioAsset>> {
  const { projectAssets = [] } = await storedDraft(page, PROJECT);
  return Object.fromEntries(
    projectAssets.map(asset => [asset.name + (asset.identityReferenceId ? `${asset.versionName}版` : ''), asset]),
  );
}

/** Extracts one kind of assets from the chosen episode, and waits until the dialog for reviewing them is open. */
async function extract(page: Frame, kind: string): Promise<void> {
  await press(page, '#studioFilters button', kind);
  await press(page, '#studioRun', `提取本集${kind}`);
  await shows(page, '#studioAssetReview h2', `${kind}提取 · 确认结果`);
}

async function saveReview(page: Frame): Promise<void> {
  await press(page, '#studioAssetReview button', '去生图');
  await page.waitForSelector('#studioAssetReview', { hidden: true });
}

/**
 * The first episode must be finished before the second: only then does the review find 沈青梧 as an
 * existing version to reuse, and 陆无声 as one whose state needs checking. The second episode is
 * searched for characters and scenes only.
 */
async function findAssets(page: Frame): Promise<void> {
  await press(page, '.side button', '全部资产');
  await shows(page, '.extract > .bar > .one-line', '第 1 集');
  await choose(page, '资产所属剧集', '第 1 集');
  for (const kind of ['人物', '场景', '道具']) {
    await extract(page, kind);
    await saveReview(page);
  }
  await choose(page, '资产所属剧集', '第 2 集');
  await extract(page, '人物');
  await shows(page, '[aria-label="选择 沈青梧"]', '复用已有版本 · 已选');
  await shows(page, '[aria-label="选择 陆无声"]', '造型／状态需核对');
  // This press is meant to be refused, since no version is chosen for 陆无声 yet. saveReview would
  // wait here for a dialog that stays open.
  await press(page, '#studioAssetReview button', '去生图');
  await shows(page, '#studioAssetReview footer', '请为「陆无声」选择已有版本或新建版本');
  await choose(page, '陆无声的资产版本', '在「陆无声」下新建版本');
  await enter(page, '[aria-label="陆无声的新版本名称"]', '负伤');
  await saveReview(page);
  await extract(page, '场景');
  await saveReview(page);
  // Takes the filter off again, so that the later counts of cards cover characters, scenes and
  // props together.
  await press(page, '#studioFilters button', '全部');
}

/**
 * Waits for exactly this number, not for at least as many. A card that still shows work in
 * progress is left out even if its state already matches.
 */
const cardsShow = (page: Frame, state: string, count: number) =>
  page.waitForFunction(
    (state, count) => document.querySelectorAll(`.asset[data-image-state="${state}"]:not(:has(.processing))`).length === count,
    { polling: 50 },
    state,
    count,
  );

async function makeBasePictures(app: App, page: Frame): Promise<void> {
  await choose(page, '资产所属剧集', '第 1 集');
  await page.waitForSelector('#studioGenerateImages:enabled');
  // Both clicks happen in one call inside the page, with no wait between them. The check for four
  // orders at the end of this function shows that the second click bought nothing.
  await page.$eval('button#studioGenerateImages', button => {
    button.click();
    button.click();
  });
  await shows(page, '#siteConfirmTitle', '生成 4 项资产图片？');
  await confirm(page, '开始生图');
  // Pressed while the pictures may still be in the making: the page must answer with the message
  // instead of a second confirmation.
  await press(page, '#studioGenerateImages');
  await shows(page, '#studioStatus', '所选资产已有图片或正在生成');
  await cardsShow(page, 'done', 4);
  // One order each for 沈青梧, 陆无声, 临江客栈 and 灯笼.
  assert.equal(app.cloud.log.find(CREATE).length, 4);
}

async function makeStateVersion(app: App, page: Frame): Promise<void> {
  await choose(page, '资产所属剧集', '第 2 集');
  // The picture made for the first episode shows here too.
  await page.waitForSelector('.asset:has([title="沈青梧"]) img');
  await card(page, '陆无声负伤版');
  await shows(page, DIALOG, '新版本生成或上传图片后，在这里核对人物一致性。');
  await press(page, `${DIALOG} footer button`, '开始生成');
  await shows(page, '#siteConfirmDescription', '人物新版本会携带基础角色原图');
  await confirm(page, '开始生图');
  await press(page, `${DIALOG} button`, '确认是同一人物');
  await shows(page, DIALOG, '此图已确认，可以用于分镜。');
  // The latest order must carry the instruction for keeping the person the same and, after it, the
  // address of the uploaded base picture. The serialized body is a single line, because JSON
  // escapes line breaks, so the dot can reach from one to the other.
  assert.match(JSON.stringify(app.cloud.log.find(CREATE).at(-1)?.body), /人物一致性约束.*\/api\/uploaded-image\//);
  await press(page, `${DIALOG} footer button`, '完成');
}

async function uploadAndGoBack(page: Frame): Promise<void> {
  // Remembers the generated picture before the upload takes its place, to compare with it after
  // the way back.
  const made = (await catalog(page))['沈青梧']?.imageKey;
  await card(page, '沈青梧');
  await chooseFile(page, `${DIALOG} .dimensions + .row input`, PICTURE);
  await shows(page, DIALOG, '已上传 · 待存入资产库');
  await press(page, `${DIALOG} footer button`, '恢复上一张');
  await shows(page, DIALOG, '已保存本地 · 待存入资产库');
  await press(page, `${DIALOG} footer button`, '完成');
  // Going back swaps the two pictures: the generated one is current again and has no staged key,
  // while the upload is now the previous one and still has its staged key. So neither picture is
  // lost.
  const { imageKey, stagedImageKey, previousImage } = (await catalog(page))['沈青梧']!;
  assert.deepEqual([imageKey, stagedImageKey, Boolean(previousImage?.stagedImageKey)], [made, undefined, true]);
}

async function giveVoice(app: App, page: Frame): Promise<void> {
  await press(page, '#studioVoices');
  await shows(page, '#studioVoiceDialog footer', '按角色名匹配');
  // The file's name carries the character's name, and the dialog links voices by that name. The
  // content is only a sample sound.
  await chooseFile(page, '#studioVoiceDialog input[type="file"]', homeFile(app, '沈青梧音色.wav', voiceFile()));
  await shows(page, '#studioVoiceDialog footer', '已导入 1 份音色');
  await press(page, '#studioVoiceDialog button', '一键关联音色');
  await shows(page, '#studioVoiceDialog footer', '本次关联 1 位角色');
  await press(page, '#studioVoiceDialog footer button', '完成');
  await choose(page, '资产所属剧集', '第 1 集');
  await shows(page, '.asset .voice', '音色已绑定：沈青梧音色');
}

async function handOver(page: Frame): Promise<void> {
  await press(page, '.side button', '批量制作');
  await choose(page, '导入范围', '全部已切分的集');
  await press(page, '#studioBatchImport');
}

/**
 * The batch lives in the page's localStorage under a key made of user and project. Nothing stored
 * there gives null, which the callers handle with optional chaining.
 */
const storedBatch = (page: Frame): Promise<BatchRecord | null> =>
  page.evaluate(key => JSON.parse(localStorage.getItem(key) ?? 'null'), storedKeys.batch('demo', PROJECT));

export default {
  title: 'Assets are found, reviewed, given pictures and voices, and handed to the batch with their shots',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    // Creates the project before the page opens, because the answer names its folder, where the
    // pictures are counted at the end.
    const { body } = await app.request('POST', '/api/library/projects', { id: PROJECT, name: '长安夜行录' });
    await storeDraft(app, PROJECT, [described(FIRST), described(SECOND)], { studio: undefined });
    const page = await openScript(app, PROJECT);
    await chooseStyle(page);

    await findAssets(page);
    const found = Object.keys(await catalog(page));
    // The order is checked too: the first episode's characters, scene and prop, then what the
    // second one added. 沈青梧 appears once although both episodes have her.
    assert.deepEqual(found, ['沈青梧', '陆无声', '临江客栈', '灯笼', '陆无声负伤版', '裴少卿', '灯市长街']);
    await makeBasePictures(app, page);
    await makeStateVersion(app, page);
    await uploadAndGoBack(page);
    await giveVoice(app, page);

    // The whole series is chosen, so the counts cover both episodes. Five of seven can be saved:
    // the four base pictures and the new version.
    await choose(page, '资产所属剧集', '全剧资产');
    await press(page, '#studioSaveImages');
    await shows(page, '#studioSaveProgress', '已入库 5 / 7 项；裴少卿：尚无可用图片；灯市长街：尚无可用图片');
    await handOver(page);
    await shows(page, '#siteConfirmDescription', '2 项缺图资产：第 2 集 · 灯市长街、第 2 集 · 裴少卿');
    await confirm(page, '返回补充图片');
    await shows(page, '.main', '尚未导入');
    // Choosing to go back must leave nothing behind. No stored batch and a batch without shots
    // both pass.
    assert(!(await storedBatch(page))?.shots.length);

    await press(page, '.side button', '全部资产');
    await card(page, '裴少卿');
    // This asset gets an uploaded picture, so that only 灯市长街 is left to generate. That is why the
    // next confirmation speaks of one picture.
    await chooseFile(page, `${DIALOG} .dimensions + .row input`, PICTURE);
    await shows(page, DIALOG, '已上传 · 待存入资产库');
    await press(page, `${DIALOG} footer button`, '完成');
    await press(page, '#studioGenerateImages');
    await shows(page, '#siteConfirmTitle', '生成 1 项资产图片？');
    await confirm(page, '开始生图');
    await cardsShow(page, 'done', 1);
    await press(page, '#studioSaveImages');
    await shows(page, '#studioSaveProgress', '已入库 7 / 7 项，本次新增或重新入库 2 项。');
    // Waits for the saved state on all cards before the handover, which this time has no missing
    // picture to ask about.
    await cardsShow(page, 'saved', 7);
    await page.waitForSelector('#studioBatch.primary');
    await handOver(page);
    // The batch is written some time after the press, so its shots are polled until all four are
    // there.
    await app.until(async () => (await storedBatch(page))?.shots.length === EXPECTED_ASSETS.length);

    // A draft that fails this check could not be restored from its own backup.
    validateStudioState(await storedDraft(page, PROJECT), PROJECT);
    const assets = await catalog(page);
    // Turns an expected name into the id that the batch should hold. A name ending in 音色 stands
    // for the voice bound to 沈青梧, any other for the asset's entry in the library.
    const itemOf = (name: string) => (name.endsWith('音色') ? assets['沈青梧']?.voiceId : assets[name]?.libraryId);
    const batch = await storedBatch(page);
    // Ids are sorted within each shot, since their order there doesn't matter. The order of the
    // shots does: the first list must belong to the first shot.
    assert.deepEqual(
      batch?.shots.map(shot => shot.selection?.map(item => item.assetId).sort()),
      EXPECTED_ASSETS.map(names => names.map(itemOf).sort()),
    );
    assert.deepEqual(batch?.voiceRoles, { [itemOf('沈青梧音色') ?? '']: '沈青梧' });
    assert.deepEqual(batch?.shots[0]?.styleRef, { id: 'period', version: 1 });

    const made = await picturesMade(app);
    const inFolder = picturesIn(body.project.localFolder);
    // Four base pictures, one new version and one for 灯市长街 make six. The two uploads were not
    // generated and don't count.
    assert.equal(made.length, 6);
    assert(
      made.every(picture => inFolder.filter(file => file === picture).length === 1),
      'a picture is missing from the folder, or is there twice',
    );
    tell(
      `${found.length} assets, ${made.length} paid pictures, ${EXPECTED_ASSETS.length} shots handed over with their pictures and voices`,
    );
  },
} satisfies Journey;
