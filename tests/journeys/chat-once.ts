// If a chat reply or its image is lost, the same request is sent again with its old id, and is paid for only once.
import assert from 'node:assert/strict';
import { databases } from '../../app/rules/databases.ts';
import { ask, DRAFT_FIELD, openChat, ready, replies, replyTo, sentTurns, TURN, write } from '../chat-steps.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { atRequest, atStoreWrite, startKills } from '../kills/index.ts';
import { press, shows } from '../script-steps.ts';

/**
 * Each round asks a question in a new conversation, kills the program around the next request,
 * reopens the chat and finishes what was cut off. Two simpler cases run first without a kill: a
 * dropped answer and a double click. The rounds share one running cloud, so its log and image jobs
 * keep growing, and the round number in each question tells the turns apart. `resume` replaces
 * `page`, which the other hooks then use.
 */
const REPLY = { ...TURN, holds: (_: Request, body: string) => body.includes('"action":"creative"') };
const IMAGE = { method: 'POST', path: '/api/image-generation/jobs' };

/**
 * The keys also steer the hooks, which look for "image" and "nothing is sent" in them, so
 * rewording a key can change what its round does.
 */
const MOMENTS = {
  'the request is stored, nothing is sent': atStoreWrite('after', { database: databases.chatRequests, store: 'requests' }),
  'the request was sent, but has not arrived': atRequest('before', REPLY),
  'the cloud has answered': atRequest('after', REPLY),
  'half of the answer has arrived': atRequest('during', REPLY),
  'the image was ordered': atRequest('after', IMAGE),
};

/**
 * The turn may arrive more than once, but with one request id, one body hash and one ledger entry
 * in total. A question that was never sent fails too, since its set of ids has size 0.
 */
function assertPaidOnce(app: App, question: string): void {
  const sent = sentTurns(app).filter(({ body }) => JSON.parse(body.text).question === question);
  assert.equal(new Set(sent.map(({ body }) => body.requestId)).size, 1);
  assert.equal(new Set(sent.map(({ bodyHash }) => bodyHash)).size, 1);
  assert.equal(sent.flatMap(({ ledger }) => ledger).length, 1);
}

export default {
  title: 'After a lost connection or a kill, "继续回复" sends the same request, and the reply is paid for once',
  async run(tools) {
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    let page = await openChat(app, 'inn', '临江客栈');
    const questionOf = (number: number) => `画一张第 ${number} 夜的长街`;
    const nextOf = (number: number) => `第 ${number} 夜之后呢？`;

    app.cloud.arm('drop-after', { match: TURN });
    await write(page, DRAFT_FIELD, '线路断了');
    await press(page, '#chatSend');
    await replyTo(page, '.unfinished button', '继续回复');
    assert.equal(sentTurns(app).length, 2);
    assertPaidOnce(app, '线路断了');

    await write(page, DRAFT_FIELD, '点了两下');
    await page.click('#chatSend', { count: 2 });
    await shows(page, '.log .status', '回复已保存');
    assertPaidOnce(app, '点了两下');

    let images = 0;
    await kills.run({
      moments: MOMENTS,
      async prepare({ number, moment, turn }) {
        // In every other round, the kill also loses what was written to localStorage, as if it hadn't reached the disk yet.
        if ((number + turn) % 2) {
          // Writes go to a map that dies with the page. Reads try the map first, so until the kill
          // the page sees its own writes as if they were stored.
          await page.evaluate(() => {
            const written = new Map<string, string>();
            const read = Storage.prototype.getItem;
            Storage.prototype.setItem = (key, text) => void written.set(key, text);
            // This can't be an arrow function: `this` must be the storage object that was asked.
            Storage.prototype.getItem = function (key) {
              return written.get(key) ?? read.call(this, key);
            };
          });
        }
        await press(page, '.starts button', '新对话');
        await page.waitForSelector('.welcome');
        await ready(page);
        await ask(page, questionOf(number));
        if (!moment.includes('image')) return write(page, DRAFT_FIELD, nextOf(number));
        await press(page, '.reply button', '生成图片');
      },
      work: ({ moment }) => press(page, moment.includes('image') ? '.editor button' : '#chatSend'),
      whileDead({ moment, number }) {
        if (moment.includes('nothing is sent')) assert.ok(!sentTurns(app).some(({ body }) => body.text.includes(nextOf(number))));
      },
      async resume() {
        page = await openChat(app, 'inn');
      },
      async check({ moment, number }) {
        await press(page, '.thread button', questionOf(number));
        await shows(page, '.mine', questionOf(number));
        if (moment.includes('image')) {
          await kills.until(() => page.$('.made img'));
          // Jobs add up over the rounds, so the second image round expects 2. An image ordered
          // twice would make it 3.
          assert.equal(app.cloud.inside.images.jobs.size, ++images);
        } else {
          await replyTo(page, '.unfinished button', '继续回复');
          assertPaidOnce(app, nextOf(number));
        }
        assert.equal((await replies(page)).length, moment.includes('image') ? 1 : 2);
        assertPaidOnce(app, questionOf(number));
      },
    });
  },
} satisfies Journey;
