// @vitest-environment node
import { expect, test } from 'vitest';
import type { ScenarioName, ScenarioOptions } from '../../../../cloud/core/scenarios.ts';
import { createWorld, generate, type Page, type World } from '../../../../tests/boxed-page.ts';

const MINUTE = 60_000;
const POST = { method: 'POST', path: '/api/derodo/v1/videos' };

/** A page that has read the account's tasks and models. */
async function openPage(world: World): Promise<Page> {
  const page = await world.open();
  await page.passTime(100);
  return page;
}

/** Expects at most one task and one charge, repeated requests only while the service was full, and a card with the true state. */
function expectOneTask(world: World, page: Page, key: string) {
  const posts = world.cloud.log.find({ ...POST, key });
  const made = [...world.cloud.inside.tasks.tasks.values()].filter(task => task.key === key);
  const charges = [...world.cloud.inside.accounts.entries.values()].filter(entry => entry.kind === 'consume');
  const cards = page.list.taskList.tasks.filter(task => task.idempotencyKey === key);
  const details = `${posts.map(post => `${post.status} ${post.code ?? ''}`)} → ${cards.map(card => `${card.status} ${card.error}`)}`;

  expect(made.length, details).toBeLessThanOrEqual(1);
  expect(charges.length, details).toBe(made.length);
  expect(
    posts.slice(0, -1).every(post => post.code === 'submission_capacity'),
    details,
  ).toBe(true);
  if (made[0])
    expect(
      cards.map(card => [card.parentTaskId, card.status]),
      details,
    ).toEqual([[made[0].id, 'succeed']]);
  else if (posts.length || cards.length)
    expect(
      cards.map(card => card.status),
      details,
    ).toEqual(['submit_failed']);
}

test.each<[trouble: string, scenario?: ScenarioName, options?: ScenarioOptions]>([
  ['nothing else happens'],
  ['the answer is lost', 'drop-after'],
  ['the request is lost', 'drop-before'],
  ['the answer is cut off', 'cut-body'],
  ['the service is full', 'video.capacity', { times: 2 }],
  ['the answer doesn’t say whether there is a task, and there is one', 'video.uncertain'],
  ['the answer doesn’t say whether there is a task, and there is none', 'video.uncertain', { created: false }],
  ['the cloud has to confirm the task', 'video.reconcile', { ms: 40_000 }],
  ['the cloud has to confirm the task but doesn’t send its id', 'video.reconcile', { ms: 40_000, noId: true }],
  ['the session has expired', 'signed-out'],
])('when %s, one click makes at most one task, even if the page dies at any moment', async (_trouble, scenario, options) => {
  // Kill the page at its first contact with the cloud or the disk, then at its second, and so on. If there is other trouble too,
  // every third contact is enough, because most contacts are the same as without the trouble.
  for (let contacts = 1, survived = false; !survived; contacts += scenario ? 3 : 1) {
    const world = await createWorld();
    const first = await openPage(world);
    if (scenario) world.cloud.arm(scenario, { match: POST, ...options });
    const [task] = generate(first);
    first.killAtContact(contacts, { loseWrites: contacts % 2 === 0 });
    await first.passTime(MINUTE);
    survived = !first.dead;

    // The next page dies too, at some moment.
    await world.signIn();
    const second = await world.open();
    second.killAtContact(1 + ((contacts * 7) % 23), { loseWrites: contacts % 3 === 0 });
    await second.passTime(20_000);

    const last = await world.open();
    await last.passTime(2 * MINUTE);
    expectOneTask(world, last, task!.idempotencyKey);
  }
});

test('if the user clicks while the stored list is still being read, the task is sent as soon as the list is there', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  void page.accountChange.switchTaskStateForAuth();
  const [task] = generate(page);
  await page.passTime(MINUTE);
  expect(page.list.taskList.tasks.map(({ status }) => status)).toEqual(['succeed']);
  expectOneTask(world, page, task!.idempotencyKey);
});
