// The account changes while many pages are open, and a video, a picture and a reply are still being made.
import assert from 'node:assert/strict';
import { routes } from '../../app/rules/routes.ts';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { createClock } from '../../cloud/core/clock.ts';
import { DRAFT_FIELD, sentTurns, write } from '../chat-steps.ts';
import { customerSteps } from '../customer-steps.ts';
import type { App } from '../harness.ts';
import { CREATE, compose, openImages } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { filesBelow } from '../kills/index.ts';
import { press } from '../script-steps.ts';

const VIDEO = { method: 'POST', path: '/api/derodo/v1/videos' };
/** Part of every text and name that the first account enters. */
const SECRET = '青峡密卷';
/**
 * The id doesn't contain the secret text, so the checks after signing out look for both. An
 * address could give away the project by its id alone.
 */
const PROJECT = { id: 'secret-project', name: SECRET };
/** The customers' pages, except the video page, which `startWork` opens, and the rewards, which are a dialog. */
const PAGES = [
  'image',
  'chat',
  'canvas',
  'novelScript',
  'aiToolbox',
  'editing',
  'agent',
  'billing',
  'docs',
  'apiSettings',
] as const;

/**
 * Opens the pages one after another. Pages that belong to a project, and the image page, get the
 * project in their address, and the others are opened by their key. Both accounts use this, each
 * with its own project.
 */
async function openEveryPage(app: App, project: string): Promise<void> {
  for (const key of PAGES) {
    const { paths, frame } = routes[key];
    await app.open(frame === 'project' || key === 'image' ? `${paths[0]}?project=${project}` : key);
  }
}

/** All text of all pages, including fields and the addresses of pictures. */
async function allText(app: App): Promise<string> {
  const read = () => {
    // The HTML of a page doesn't hold what was typed into its fields, so the values are collected
    // separately. Otherwise a leftover draft would go unnoticed.
    const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea, select')].map(({ value }) => value);
    return [document.title, document.body.innerHTML, ...fields].join('\n');
  };
  // Reads every frame, also those behind the visible one. `read` runs inside each page and so
  // can't use variables of the test.
  return (await Promise.all(app.page.frames().map(frame => frame.evaluate(read)))).join('\n');
}

/**
 * Leaves three jobs unfinished and one text unsent. After each order it waits for the request in
 * the log of the cloud, because a job that never left the page would make the later checks
 * meaningless.
 */
async function startWork(app: App): Promise<void> {
  const video = await app.open(`/?project=${PROJECT.id}#generate`);
  await video.click('.model-trigger:enabled');
  await video.click('.model-picker:popover-open .models button:enabled');
  await video.click('#editor');
  await app.page.keyboard.sendCharacter(`${SECRET}，雨夜`);
  await video.click('#generateBtn:enabled');
  await app.until(() => app.cloud.log.find(VIDEO).length === 1);
  // This second text stays in the editor without being sent. Drafts have to vanish with the
  // account as well, not just ordered work.
  await video.click('#editor');
  await app.page.keyboard.sendCharacter(`${SECRET}，未写完`);

  const image = await openImages(app, PROJECT.id);
  await compose(image, `${SECRET}，山门`, 1);
  await image.click('#generateImageBtn');
  await app.until(() => app.cloud.log.find(CREATE).length === 1);

  // Armed before the message is sent, so that the reply is still coming when the account changes.
  app.cloud.arm('studio.slow');
  const chat = await app.open(`/chat?project=${PROJECT.id}`);
  // The label ends in 选择模型 as long as no model is chosen. Sending has to wait until there is one.
  await chat.waitForSelector('#chatModel:not([aria-label$="：选择模型"])');
  await write(chat, DRAFT_FIELD, `${SECRET}，讲什么？`);
  await press(chat, '#chatSend');
  await app.until(() => sentTurns(app).length === 1);
}

export default {
  title: 'With many pages open and work under way, the next account sees, sends and receives nothing of the previous one',
  async run({ start, tell }) {
    // The slow clock keeps the jobs from finishing during the many steps before signing out. Later
    // the test moves the clock forward itself.
    const app = await start({ as: 'demo', cloud: { clock: createClock({ speed: 0.1 }), pace: 'staged' } });
    const { log } = app.cloud;
    const steps = customerSteps(app);
    await app.request('POST', '/api/library/projects', PROJECT);
    await openEveryPage(app, PROJECT.id);
    await startWork(app);
    // Proves that `allText` does find the secret while it is there. Without this, the later checks
    // for its absence could pass with a reader that sees nothing.
    assert.match(await allText(app), new RegExp(SECRET));
    tell(`${PAGES.length + 1} pages were open; a video, a picture and a reply were still being made`);

    await steps.press(app.page.mainFrame(), '账户与服务');
    const video = await app.frame('video');
    await steps.press(video, '个人账户');
    await steps.press(video, '退出登录');
    // The video page may be replaced while the account signs out, and a look into it then throws.
    // The `catch` below counts that as not ready yet, and the question is asked again.
    const isAsked = async () => Boolean(await (await app.frame('video')).$('#authUsernameInput:focus'));
    await app.until(() => isAsked().catch(() => false));
    assert.doesNotMatch(await allText(app), new RegExp(`${SECRET}|${PROJECT.id}`));
    // Marks the end of the log after signing out and before the next sign-in. Requests before this
    // point rightly belong to the first account.
    const since = log.entries.length;
    // The focus is already in the field for the user name, so the whole sign-in goes through the
    // keyboard.
    await steps.type('studio', 'Tab', SAMPLE_PASSWORD, 'Enter');
    await (await app.frame('video')).waitForSelector('#configModal:not([open])');

    // Let the cloud finish everything that the first account ordered.
    app.cloud.clock.advance(600_000);
    await app.request('POST', '/api/library/projects', { id: 'own-project', name: '工作室的项目' });
    await openEveryPage(app, 'own-project');
    // Gives late requests time to appear. The log must have come to rest before it is searched for
    // traces of the first account.
    await log.quiet(2000);
    assert.doesNotMatch(await allText(app), new RegExp(`${SECRET}|${PROJECT.id}`));
    // An entry counts as a trace if it was sent as the first account or mentions its project
    // anywhere, even when sent as the second. The comparison with an empty list below prints the
    // offending requests if there are any.
    const late = log.entries.slice(since).filter(entry => entry.account === 'demo' || JSON.stringify(entry).includes(PROJECT.id));
    assert.deepEqual(
      late.map(({ method, path, account }) => [account, method, path]),
      [],
    );
    // A function, because the files are listed anew at each call: first none for the second
    // account, then two after the first has returned.
    const media = () => filesBelow(app.library).filter(file => /\.(?:mp4|png|jpe?g|webp)$/.test(file));
    assert.deepEqual(media(), []);
    tell('after signing out, nothing of the first account was on the screen, in a request or in a folder of the next account');

    await app.signIn('demo');
    await openEveryPage(app, PROJECT.id);
    // The video and the picture finished while their owner was away and are fetched now. The
    // secret is the project's name, so finding it in the path shows that they went to the right
    // project.
    await app.until(() => media().filter(file => file.includes(SECRET)).length === 2);
    // One order each for the video and the picture, and no media file besides the two: coming back
    // fetched the results instead of ordering again.
    assert.deepEqual([log.find(VIDEO).length, log.find(CREATE).length, media().length], [1, 1, 2]);
    // The chat may send its turn more than once to get the reply, but with the same `requestId`,
    // so it remains a single order.
    assert.equal(new Set(sentTurns(app).map(({ body }) => body.requestId)).size, 1);
    tell('back in the first account, the video and the picture were saved in their own project, and nothing was ordered twice');
  },
} satisfies Journey;
