// A long batch for journeys that disturb the program. Each round runs the next few shots; `check` says what must hold after it.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { storedKeys } from '../app/rules/stored-keys.ts';
import {
  chooseModel,
  chooseRange,
  enterProject,
  openPanel,
  orders,
  PROJECT,
  press,
  says,
  storedBatch,
  textOf,
  uploadDocument,
} from './batch-page.ts';
import { filesBelow, type Kills } from './kills/index.ts';

const PER_ROUND = 2;
export const BACKUP_MODEL = 'rozudovu-1-5';
const KEY = storedKeys.batch('demo', PROJECT.id);

export class Runs {
  page!: Frame;
  /** How many shots had no task id in the stored batch although the cloud had their orders. */
  forgotten = 0;
  private first = 1 - PER_ROUND;

  constructor(private readonly kills: Kills) {}

  async import(rounds: number): Promise<void> {
    const { app } = this.kills;
    await this.enter();
    const shots = Array.from({ length: rounds * PER_ROUND }, (_, index) => `@红灯笼 在第〔${index + 1}〕个夜里亮起`);
    await uploadDocument(app, this.page, '分镜.json', JSON.stringify(shots));
    await says(this.page, '#batchNotice', `导入 ${shots.length} 个分镜`);
    await this.page.select('#batchFallback', `${BACKUP_MODEL} 480p`);
    // Wait until the browser has written the new batch to the disk. A user would not press start sooner than that.
    const onDisk = () => filesBelow(join(app.userData, 'browser')).filter(file => /Local ?Storage/.test(file));
    await app.until(() => onDisk().some(file => readFileSync(file).includes(Buffer.from(BACKUP_MODEL, 'utf16le'))));
  }

  async enter(): Promise<void> {
    this.page = await enterProject(this.kills.app);
    await openPanel(this.page);
  }

  async chooseNext(): Promise<void> {
    this.first += PER_ROUND;
    await chooseRange(this.page, this.first, PER_ROUND);
  }

  async start(): Promise<void> {
    await press(this.page, '#batchStart');
    await chooseModel(this.page, 'yunjing-2-lite', '720p', 5);
  }

  /** Lets enough of the program's time pass for a shot to be shown and sent. */
  idle(): Promise<void> {
    const end = this.kills.now() + 15_000;
    return this.kills.until(() => this.kills.now() > end);
  }

  private get numbers(): number[] {
    return Array.from({ length: PER_ROUND }, (_, index) => this.first + index);
  }

  private tasksOf(number: number) {
    return [...this.kills.app.cloud.inside.tasks.tasks.values()].filter(task => task.prompt.includes(`〔${number}〕`));
  }

  /** Opens the batch again after the page has closed. `record` replaces the batch that the browser has stored. */
  async comeBack(record?: string): Promise<void> {
    const { app } = this.kills;
    const sent = orders(app).length;
    if (record) await app.page.evaluate((key, text) => localStorage.setItem(key, text), KEY, record);
    const { shots } = await storedBatch(app.page.mainFrame());
    this.forgotten += this.numbers.filter(number => this.tasksOf(number).length && !shots[number - 1]?.taskId).length;
    await this.enter();
    await this.idle();
    assert.equal(orders(app).length, sent, 'something was sent before the user continued');
  }

  /** Presses what the panel offers until every shot of the round has its video. */
  async finish(): Promise<void> {
    const { page } = this;
    const offered = () => page.$eval('#batchStart', button => (button.matches(':enabled') ? (button.textContent ?? '') : ''));
    const isDone = async () => new RegExp(`· ${this.first + PER_ROUND - 1} 个完成$`).test(await textOf(page, '#batchSummary'));
    // A power cut may have undone the choice of the range.
    if (await page.$('#batchCount:enabled')) await chooseRange(page, this.first, PER_ROUND);
    await this.kills
      .until(async () => {
        const label = await offered();
        if (await page.$('#batchModelDialog[open]:not([inert])')) await chooseModel(page, 'yunjing-2-lite', '720p', 5);
        else if (label && !label.startsWith('继续剩余'))
          // By now the button may offer the shots of the next round instead.
          await page.$eval(
            '#batchStart',
            (button, text) => button.textContent === text && (button as HTMLElement).click(),
            label,
          );
        else return isDone();
        return false;
      })
      .catch(async cause => {
        throw new Error(`The round doesn't end: ${await textOf(page, '#batchRunnerDialog > footer')}`, { cause });
      });
  }

  /** Checks that every shot so far has exactly one video, and that no failed task was repeated twice with the backup model. */
  check(when: string): void {
    const { app } = this.kills;
    for (let number = 1; number < this.first + PER_ROUND; number++) {
      const tasks = this.tasksOf(number);
      const details = `${when}, shot ${number}: ${JSON.stringify(tasks.map(({ modelId, failure, key }) => ({ modelId, failure, key })))}`;
      assert.equal(tasks.filter(task => !task.failure).length, 1, details);
      assert(!tasks.at(-1)?.failure, details);
    }
    const backups = orders(app).filter(({ model }) => model === BACKUP_MODEL);
    assert.equal(new Set(backups.map(order => order.sourceTaskId)).size, backups.length, `${when}: two backups for one failure`);
  }

  /** Checks that the account has paid for exactly its videos. Returns their number, and how many used the backup model. */
  async checkBalance(): Promise<{ paid: number; backups: number }> {
    const { app } = this.kills;
    const paid = [...app.cloud.inside.tasks.tasks.values()].filter(task => !task.failure);
    const { body } = await app.request('GET', '/api/credits');
    assert.equal(body.credits, Math.round((500 - paid.reduce((sum, task) => sum + task.amount, 0)) * 1e6) / 1e6);
    return { paid: paid.length, backups: paid.filter(task => task.modelId === BACKUP_MODEL).length };
  }
}
