/*
 * Kills the program at chosen moments between the click on a canvas card and its result, and
 * checks that each order is charged once and each result lands on its board once. A table of
 * moments names the store writes and requests at which to kill, and the kill runner takes each one
 * through prepare, work, whileDead, resume and check. The rounds share the open page, the id of
 * the current board and the scenario that drops an answer, so prepare must set these before work
 * clicks. The cloud's books are compared with all stored boards after each round, so an error from
 * an earlier round would still show.
 */
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { databases } from '../../app/rules/databases.ts';
import type { CanvasBoard } from '../../app/ui/canvas/board/document.ts';
import type { Armed } from '../../cloud/core/scenarios.ts';
import { chooseVideoModel, ORDER_VIDEO, openCanvas, saved, storedBoard, storedBoards } from '../canvas-page.ts';
import type { App } from '../harness.ts';
import { CREATE } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, type StoreMatch, startKills } from '../kills/index.ts';

/**
 * The closing $ keeps this to questions about the job itself; requests for its pictures, which
 * have a longer path, don't match.
 */
const QUERY = { method: 'GET', path: /^\/api\/image-generation\/jobs\/[^/]+$/ };
const LOOKUP = { method: 'GET', path: '/api/user/video-submission' };
/**
 * Matches a write to the boards store by the content of the record, so a kill can wait for the
 * write that first holds a job, a status or a result, and pass over the saves made while the card
 * is filled in.
 */
const board = (holds: (record: { document: CanvasBoard }) => unknown) =>
  ({ database: databases.creativeCanvas, store: 'boards', holds }) as StoreMatch;
const IMAGE_JOB = board(({ document }) => document.imageJobs);
const VIDEO_JOB = board(({ document }) => document.videoJobs);
const SUBMITTING = board(({ document }) => document.videoJobs?.[0]?.items[0]?.status === 'submitting');
const RESULT = board(({ document }) => document.nodes[0]?.resultUrl);

/**
 * The titles are also read by the code below: the first word chooses the kind of card, "lost" arms
 * a dropped answer, "job is" and "submitting" demand that nothing was sent yet, and one whole
 * title expects a failed job. Rewording one can change what its round tests. A list means one kill
 * after another in the same round.
 */
const MOMENTS = {
  'image: the job is being stored': atStoreWrite('before', IMAGE_JOB),
  'image: the order was sent, but has not arrived': atRequest('before', CREATE),
  'image: the cloud has taken the order; killed again while asking for its state': [
    atRequest('after', CREATE),
    atRequest('after', QUERY),
  ],
  'image: the answer was lost, and the cards are being stored': atStoreWrite('before', RESULT),
  'video: the job is stored, nothing is sent': atStoreWrite('after', VIDEO_JOB),
  'video: "submitting" is being stored': atStoreWrite('before', SUBMITTING),
  'video: the order was sent, but has not arrived': atRequest('before', ORDER_VIDEO),
  'video: the cloud has taken the order; killed again while asking for it': [
    atRequest('after', ORDER_VIDEO),
    atRequest('after', LOOKUP),
  ],
  'video: the answer was lost, and the card is being stored': atStoreWrite('before', RESULT),
  'video: the first card is stored': atStoreWrite('after', RESULT),
};

/** Clicks without the mouse. A mouse click waits for several frames, which would take most of a round's preparation. */
const press = (page: Frame, action: string) =>
  page.waitForFunction(
    selector => {
      // The test runs again at each change of the page until the button exists and is enabled. It
      // returns true in the same run that clicks, so there is only one click.
      const button = document.querySelector<HTMLElement>(selector);
      button?.click();
      return button !== null;
    },
    { polling: 'mutation' },
    `[data-action="${action}"]:enabled`,
  );

/**
 * Bodies are kept as JSON text, so a round's prompt can be found wherever an order carries it.
 */
const promptsSent = ({ cloud }: App) =>
  [...cloud.log.find(CREATE), ...cloud.log.find(ORDER_VIDEO)].map(entry => JSON.stringify(entry.body));

function check({ cloud }: App, boards: CanvasBoard[], when: string): string {
  const { images, tasks, accounts } = cloud.inside;
  const jobs = [...images.jobs.values()];
  const videos = [...tasks.tasks.values()].filter(task => task.key.startsWith('canvas:'));
  const charges = [...accounts.entries.values()].filter(entry => entry.kind === 'consume');
  // A job is charged once however many pictures it has, so an image job with two pictures adds one
  // charge here but two results below.
  assert.equal(charges.length, jobs.length + videos.length, `${when}: charges`);
  assert.equal(cloud.log.find(ORDER_VIDEO).length, videos.length, `${when}: a video was ordered twice`);
  assert.deepEqual(
    jobs.map(({ jobId }) => jobId).sort(),
    boards
      .flatMap(one => one.imageJobs ?? [])
      .map(({ id }) => id)
      .sort(),
    when,
  );
  // Lists every address the cloud can deliver: a job with two pictures gives /images/0 and
  // /images/1. Sorting keeps duplicates, so a result shown twice fails just as a missing one does.
  const made = [
    ...jobs.flatMap(job => job.endsAt.map((_, index) => `/api/image-generation/jobs/${job.jobId}/images/${index}`)),
    ...videos.map(task => `/api/user/tasks/${task.id}/content`),
  ];
  const shown = boards.flatMap(({ nodes }) => nodes.flatMap(node => node.resultUrl ?? []));
  assert.deepEqual(shown.sort(), made.sort(), `${when}: the boards are not what the cloud has made`);
  return `${jobs.length} image jobs and ${videos.length} videos, ${charges.length} charges; ${made.length} results, each on its board once`;
}

export default {
  title: 'A canvas job is paid once and its results arrive once, although the program is killed between the click and the card',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    let page = await openCanvas(app, 'inn');
    let boardId = '';
    let lost: Armed | undefined;
    const kindOf = (moment: string) => (moment.startsWith('image') ? 'image' : 'video');

    await kills.run({
      moments: MOMENTS,
      // Each round has a board of its own, with one card.
      async prepare({ number, moment, turn }) {
        const kind = kindOf(moment);
        if (boardId) await saved(page).then(() => press(page, 'boards'));
        await page.waitForSelector('#canvasApp.library-open');
        await press(page, 'new');
        await page.waitForSelector('#canvasApp:not(.library-open)');
        await saved(page);
        await press(page, kind);
        if (kind === 'video') await chooseVideoModel(page);
        // Alternates between one and two results: round 3 in turn 0 asks for 2, round 4 for 1.
        await page.select('#nodeCount', String(1 + ((number + turn) % 2)));
        await page.focus('#nodePrompt');
        // The round's number in the prompt lets whileDead tell this order from earlier ones. The
        // spaces around it keep round 1 from matching round 11.
        await app.page.keyboard.sendCharacter(`第 ${number} 夜的长街`);
        boardId = (await storedBoard(page)).id;
        lost = moment.includes('lost')
          ? app.cloud.arm('drop-after', { match: kind === 'image' ? CREATE : ORDER_VIDEO })
          : undefined;
      },
      work: ({ moment }) => press(page, `generate-${kindOf(moment)}`),
      whileDead({ number, moment }) {
        lost?.disarm();
        const isSent = promptsSent(app).some(body => body.includes(`第 ${number} 夜`));
        // While the program is dead, the cloud's log is final for this kill. An order found there
        // although its record was still being stored could not be recognised after a restart, and
        // might be paid again.
        assert.ok(!(/job is|"submitting"/.test(moment) && isSent), `${moment}: the order overtook its record`);
      },
      async resume() {
        page = await openCanvas(app, 'inn', boardId);
      },
      async check({ moment }) {
        // A video order that never arrived isn't sent again: the program asks the cloud to refuse it from now on. The job fails.
        const end = moment === 'video: the order was sent, but has not arrived' ? 'failed' : 'completed';
        await kills.until(async () => {
          // A kill before the job was stored leaves a board without any job. Nothing is to be
          // awaited then, so a missing job counts as settled.
          const open = (await storedBoards(page)).find(({ id }) => id === boardId);
          const job = open?.imageJobs?.[0] ?? open?.videoJobs?.[0];
          return !job || job.status === end;
        });
        check(app, await storedBoards(page), moment);
      },
    });
    tools.tell(check(app, await storedBoards(page), 'at the end'));
  },
} satisfies Journey;
