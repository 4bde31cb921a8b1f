// Makes and repairs storyboards by hand, without an AI model.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import type { StudioEpisode } from '../../app/ui/script/core/types.ts';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { handSplit, openScript, press, saved, shows, storeDraft, storedDraft } from '../script-steps.ts';

const PROJECT = 'by-hand';
/**
 * Two shots are separated by "===", and the four fields of each by "|||". The last field of the
 * second shot, 跟拍, is later expected as its video field.
 */
const TEMPLATE = '雨夜的渡口|||空镜|||灯亮起|||缓慢推近\n===\n沈青梧回头|||背影|||侧脸|||跟拍';
/**
 * The third marker is left open on purpose, and the closing one is added later. The emoji takes
 * two UTF-16 units, so cutting by position could split it.
 */
const PASTED = '<远景，渡口起雾。>\n<近景，她回头。>\n<特写，鱼符😀';

/** One video segment whose two inner shots were stored one by one. */
function looseSegment(): Partial<StudioEpisode> {
  const episode = handSplit(['门开了。', '她走进来。\n']);
  // Only the first prompt has the heading with the full 10 seconds. The second goes on from second
  // 4 and makes sense only as part of the same segment.
  const prompts = ['## 片段1（时长：10秒）\nS1，0-4秒', 'S2，4-10秒'];
  const shots = episode.shots?.map((shot, index) => ({ ...shot, title: `片段1 · S${index + 1}`, prompt: prompts[index]! }));
  return { ...episode, shots };
}

const typedText = (page: Frame) => page.$eval('#studioManualText', area => (area as HTMLTextAreaElement).value);

/** Checks that the program asks before typed text is discarded, when the user closes the dialog or changes the episode. */
async function keepTyped(app: App, page: Frame): Promise<void> {
  // Tries one way of leaving, expects the question, gives the answer, and waits until the question
  // is gone so that the next attempt starts clean.
  const asked = async (leave: () => Promise<unknown>, answer: string) => {
    await leave();
    await shows(page, '#siteConfirmDialog[open] h2', '放弃尚未保存的修改？');
    await press(page, '#siteConfirmDialog button', answer);
    await page.waitForSelector('#siteConfirmDialog', { hidden: true });
  };
  await press(page, '#studioScript');
  await press(page, '#intakeTab-manual');
  await enter(page, '#studioManualText', PASTED);
  await asked(() => app.page.keyboard.press('Escape'), '继续编辑');
  // A click near the left edge of the window, outside the dialog, must ask just as the Escape key
  // does.
  await asked(() => app.page.mouse.click(4, 400), '继续编辑');
  await asked(() => press(page, '#studioManualCancel'), '继续编辑');
  await asked(() => press(page, '#studioAdd'), '继续编辑');
  assert.equal(await typedText(page), PASTED);
  // Typed text counts even while another tab hides it: closing the dialog from here has to ask as
  // well.
  await press(page, '#intakeTab-ai');
  await asked(() => press(page, '#studioIntake .close'), '继续编辑');
  await asked(async () => {
    await press(page, '#studioScriptEpisode');
    await press(page, '#studioOptionDialog button', '第 1 集');
  }, '继续编辑');
  // The refused change must leave the third episode selected.
  await shows(page, '#studioScriptEpisode', '第 3 集');

  // This button closes the dialog without a question, because the typed text is kept and shown
  // again when the dialog is opened.
  await press(page, '#studioContinue');
  await page.waitForSelector('#studioIntake', { hidden: true });
  // dispatchEvent returns false when a listener cancels the event, which is how a page asks the
  // browser to hold the user. The negation therefore gives true while unsaved text exists.
  const holdsPage = () => page.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })));
  assert(await holdsPage(), 'the text is still there, so leaving the page asks, too');
  await press(page, '#studioScript');
  await press(page, '#intakeTab-manual');
  assert.equal(await typedText(page), PASTED);
  // Only this answer gives the text up: the fourth episode is added, and its field starts empty.
  await asked(() => press(page, '#studioAdd'), '放弃修改');
  await shows(page, '.episodes', '第 4 集');
  assert.equal(await typedText(page), '');
  await press(page, '#studioIntake .close');
  await page.waitForSelector('#studioIntake', { hidden: true });
  await saved(page);
  assert.equal(await holdsPage(), false);
}

/** Types lines into the empty fourth episode, opens the second one, and presses the keys for undo and redo there. */
async function redoElsewhere(app: App, page: Frame): Promise<void> {
  // A DevTools session can send the browser's own editing commands, which act on the history of
  // the focused text field.
  const session = await app.page.createCDPSession();
  await press(page, '#studioScript');
  await page.focus('#novelSource');
  // Real key presses are needed here, since they fill the undo history that the next steps replay
  // in another episode.
  await app.page.keyboard.type('天亮了。\n船靠岸。\n');
  await saved(page);
  await press(page, '#studioScriptEpisode');
  await press(page, '#studioOptionDialog button', '第 2 集');
  await shows(page, '#studioScriptEpisode', '第 2 集');
  // Two steps back and two forward could bring the fourth episode's lines into the second, if both
  // shared one history. The run compares the stored scripts of both afterwards.
  for (const command of ['undo', 'undo', 'redo', 'redo'])
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  await saved(page);
}

export default {
  title: 'Loose sub-shots are joined, template text is parsed, and pasted text is cut at the user’s markers',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await storeDraft(app, PROJECT, [looseSegment(), { script: TEMPLATE, inputKind: 'script' }]);
    const page = await openScript(app, PROJECT, '手动分镜');
    // Reads the draft again on each call. The index starts at 0, so stored(1) is the episode shown
    // as 第 2 集.
    const stored = async (index: number) => (await storedDraft(page, PROJECT)).episodes[index];

    await press(page, '.episode', '第 1 集');
    await press(page, '#studioRepairSegments');
    await press(page, 'dialog button', '合并修复');
    await shows(page, '.activity', '已修复为 1 个完整片段');
    // The joined text must be the two old texts in order, with the final line break kept.
    assert.equal((await stored(0))?.shots?.[0]?.text, '门开了。她走进来。\n');
    // With nothing left to join, the button must be gone.
    assert.equal(await page.$('#studioRepairSegments'), null);
    tell('two sub-shots became one segment');

    await press(page, '.episode', '第 2 集');
    await press(page, '#studioMore summary');
    await press(page, '#studioTemplateParse');
    // The template doesn't contain "##", so a whole shot counts as one field. The right separator
    // then has to replace this result.
    await enter(page, '#studioTemplateField', '##');
    await press(page, '#studioTemplateDetect');
    await shows(page, '#studioTemplateStatus', '第 1 镜解析出 1 个字段');
    await enter(page, '#studioTemplateField', '|||');
    await press(page, '#studioTemplateDetect');
    await press(page, '#studioTemplateSave');
    await shows(page, '.activity', '已手动切分并保存 2 镜');
    assert.equal((await stored(1))?.shots?.[1]?.fields?.video, '跟拍');
    tell('template text gave two shots with their fields');

    await press(page, '#studioScript');
    await press(page, '#intakeTab-manual');
    await shows(page, '#studioManualDestination', '替换当前分镜');
    await enter(page, '#studioManualText', PASTED);
    await enter(page, '#studioManualPrefix', '<');
    await enter(page, '#studioManualSuffix', '>');
    // The third piece has no closing marker yet. The dialog names the piece and blocks saving, so
    // no half-marked text gets into the draft.
    await shows(page, '#studioManualStatus', '第 3 段缺少后缀“>”');
    await page.waitForSelector('#studioManualSave:disabled');
    await enter(page, '#studioManualText', `${PASTED}>`);
    // The destination has changed from replacing to adding a new episode. The second episode must
    // therefore keep its script, which is checked after saving.
    await shows(page, '#studioManualDestination', '追加为新集');
    await press(page, '#studioManualSave');
    await page.waitForSelector('#studioIntake', { hidden: true });
    // The lookbehind cuts after each ">" without removing it. This gives three pieces, the second
    // and third of which begin with a line break, so no character of the pasted text may get lost.
    assert.deepEqual(
      (await stored(2))?.shots?.map(shot => shot.text),
      `${PASTED}>`.split(/(?<=>)/),
    );
    assert.equal((await stored(1))?.script, TEMPLATE);
    assert.equal(app.cloud.inside.studio.requests.records.size, 0);
    tell('pasted text became a new episode of three shots; no model was asked');

    await press(page, '#studioScript');
    // Changes the script without touching its shots. They no longer fit together, and the button
    // for dividing again becomes the main one.
    await enter(page, '#novelSource', `${PASTED}改>`);
    await press(page, '#studioIntake .close');
    await press(page, '#studioCutAgain.primary');
    await shows(page, '#studioManualDestination', '替换当前分镜');
    await press(page, '#studioManualSave');
    await page.waitForSelector('#studioIntake', { hidden: true });
    // Once the shots match the script again, the button is no longer offered.
    assert.equal(await page.$('#studioCutAgain'), null);
    assert.match((await stored(2))?.shots?.at(-1)?.text ?? '', /改>$/);
    tell('after a change of the script, it was divided into shots again');

    await keepTyped(app, page);
    tell('typed text was never discarded without a question, and was still there when the dialog was opened again');

    await redoElsewhere(app, page);
    // The second episode must still hold the template, and the fourth exactly the typed lines.
    assert.deepEqual([(await stored(1))?.script, (await stored(3))?.script], [TEMPLATE, '天亮了。\n船靠岸。\n']);
    tell('undo and redo in one episode’s text never changed another episode');
  },
} satisfies Journey;
