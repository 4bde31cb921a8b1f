// Steps of an operator in the console and on the phone, shared by several journeys.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { SAMPLE_PASSWORD, unitsOf } from '../cloud/account/accounts.ts';
import type { SimulatedCloud } from '../cloud/index.ts';
import { openCloudServer } from '../cloud/serve.ts';
import { buildFolder } from '../scripts/build-folder.mjs';
import { enter } from './fields.ts';
import { type App, MAX_WAIT_MS } from './harness.ts';
import { press, shows } from './script-steps.ts';
import { launchBrowser } from './shown-page.ts';

export { enter, press, shows };

/** If a page showed this as markup instead of text, the page would contain an element `#injected`. */
export const MARKUP = '<img id=injected src=x><b>加粗</b>';

async function assertNoMarkup(page: Frame): Promise<void> {
  assert.equal(await page.$('#injected'), null, 'an outside text became an element');
}

/** Waits until the element shows the text with its markup as plain characters. */
export async function showsAsText(page: Frame, selector: string): Promise<void> {
  await shows(page, selector, MARKUP);
  await assertNoMarkup(page);
}

export async function openConsole(app: App): Promise<Frame> {
  const page = await app.open('admin');
  await page.waitForSelector('#adminView');
  return page;
}

const FINANCE_TABS = ['ledger', 'payments', 'rechargeAudit', 'business'];

export async function chooseTab(page: Frame, tab: string): Promise<void> {
  if (FINANCE_TABS.includes(tab) && !(await page.$('#adminFinanceTabs'))) await press(page, '#financeAdminEntry');
  await press(page, `[data-admin-tab="${tab}"]`);
  await page.waitForSelector(`#page-${tab}.active`);
}

export const onUser = (page: Frame, username: string, action: string): Promise<void> =>
  press(page, `[data-user="${username}"] button`, action);

export const accept = (page: Frame): Promise<void> => press(page, '[data-answer="accept"]');

export const gone = (page: Frame, selector: string): Promise<unknown> =>
  page.waitForFunction(selector => !document.querySelector(selector), { polling: 30 }, selector);

/** Changes a field and takes the change back. Nothing may be unsaved then. */
export async function takeBack(page: Frame, form: string, field: string): Promise<void> {
  const before = await page.$eval(`${form} ${field}`, element => (element as HTMLInputElement).value);
  await enter(page, `${form} ${field}`, `${before}1`);
  await page.waitForSelector(`${form}[data-unsaved="true"]`);
  await enter(page, `${form} ${field}`, before);
  await page.waitForSelector(`${form}[data-unsaved="false"]`);
}

export async function closeDialog(page: Frame, id: string): Promise<void> {
  await press(page, `#${id} .close`);
  await gone(page, `#${id}`);
}

export function assertBalancesAreSums({ inside: { accounts } }: SimulatedCloud): void {
  const sums = new Map<string, number>();
  for (const { wallet, units } of accounts.entries.values()) sums.set(wallet, (sums.get(wallet) ?? 0) + units);
  for (const [wallet, units] of sums) assert.equal(unitsOf(accounts.balanceOf(wallet)), units, wallet);
}

interface Phone {
  cloud: SimulatedCloud;
  /** Opens another tab in the same browser. */
  openTab(query?: string): Promise<Frame>;
  /** Errors that the pages threw, and everything that their content policy refused. */
  faults: string[];
  close(): Promise<void>;
}

/** An ordinary browser of a phone's size, and the cloud's own web server. */
export async function openPhone(): Promise<Phone> {
  const server = await openCloudServer({ pages: join(buildFolder, 'ui'), sampleWorks: true });
  const browser = await launchBrowser();
  const faults: string[] = [];
  return {
    cloud: server.cloud,
    faults,
    async openTab(query = '') {
      const tab = await browser.newPage();
      tab.setDefaultTimeout(MAX_WAIT_MS);
      tab.on('pageerror', error => faults.push(String(error)));
      tab.on('console', line => line.text().includes('Content Security Policy') && faults.push(line.text()));
      await tab.evaluateOnNewDocument('globalThis.__name ??= value => value');
      await tab.setViewport({ width: 390, height: 844, isMobile: true, hasTouch: true });
      await tab.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
      await tab.goto(`${server.origin}/mobile-admin${query}`);
      return tab.mainFrame();
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}

export async function signInOnPhone(page: Frame, username: string): Promise<void> {
  await enter(page, '[name="username"]', username);
  await enter(page, '[name="password"]', SAMPLE_PASSWORD);
  await press(page, 'button', '登录后台');
}
