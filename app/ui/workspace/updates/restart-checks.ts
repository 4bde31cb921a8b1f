// The pages' part of a restart for an update. It locks the whole workspace and asks every page whether a restart would lose
// anything. After the last files are saved it asks again, and stops the restart if a page refuses or has changed.
import type { RestartCheck, RestartOptions, UpdateRestartGate } from '../../kit/contracts/page.ts';
import { eachFrame } from '../../kit/frames.ts';

/** One page as it was when it was asked. */
interface PageSnapshot {
  window: Window;
  document: Document;
  body: HTMLElement;
  address: string;
  hook: Window['DaveduUpdateRestartPage'];
  checks: readonly RestartCheck[];
}

/** Dialogs of the updates themselves. They stay open during a restart and contain nothing that the user could lose. */
const UPDATE_DIALOGS = '#clientUpdateDialog, #desktopPageUpdateDialog, [data-update-dialog]';
const FIELDS = 'input, textarea, select, [contenteditable="true"]';
const EDITORS =
  'textarea, [contenteditable="true"], input:not([type]), input:is([type="text"], [type="password"], [type="email"], [type="file"])';
const SEARCH = '[type="search"], [role="searchbox"]';
/** Pages set this attribute on their filters, and on forms in which everything is saved. */
const SAVED = '[data-unsaved="false"]';

const TEXTS = {
  loading: '页面仍在加载，请稍后重试更新。',
  unreachable: '有页面尚未就绪，请完成当前操作后重试。',
  cancelled: '重启准备已取消。',
  changed: '页面刚发生变化，请稍后重试更新。',
  unlocked: '工作区状态已变化，请重新尝试更新。',
  dialog: '有尚未关闭的编辑弹窗。可以返回保存，或选择放弃未保存内容并更新。',
  component: '请先完成当前操作并保存内容，再重启更新。',
  page: '当前页面仍有未保存的内容，请保存后再重启更新。',
  busy: '有操作正在进行，请完成后再重启更新。',
  edited: '还有编辑过的表单。可以返回保存，或选择放弃未保存内容并更新。',
  filled: '还有未确认保存的编辑内容。可以返回保存，或选择放弃未保存内容并更新。',
} as const;

const refuse = (reason: keyof typeof TEXTS): never => {
  throw new Error(TEXTS[reason]);
};

/** The matching elements outside the update dialogs. `instanceof` doesn't work for them, because they may belong to a frame. */
const outsideUpdates = (document: Document, selector: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(selector)].filter(element => !element.closest(UPDATE_DIALOGS));
const isReadOnly = (element: HTMLElement) => (element as HTMLInputElement).readOnly === true;
const isShown = (element: Element) => element.getClientRects().length > 0;

function isFilled(element: HTMLElement): boolean {
  const { files, value } = element as HTMLInputElement;
  return Boolean(files?.length) || (value ?? element.textContent ?? '').trim() !== '';
}

const editsInDialog = (document: Document): boolean =>
  outsideUpdates(document, 'dialog[open], [aria-modal="true"]').some(
    dialog => isShown(dialog) && dialog.querySelector(FIELDS) !== null,
  );

export function createRestartChecks(host: Window): UpdateRestartGate {
  const watched = new WeakSet<Document>();
  const edited = new WeakSet<EventTarget>();
  const locks = new Map<HTMLElement, boolean>();
  let epoch = 0;
  let attempt: Promise<true> | null = null;
  let prepared: { pages: readonly PageSnapshot[]; options: RestartOptions } | null = null;

  function watch(document: Document): void {
    if (watched.has(document)) return;
    watched.add(document);
    const note = ({ target }: Event) => {
      if (target && (target as Element).matches?.(FIELDS)) edited.add(target);
    };
    document.addEventListener('input', note, true);
    document.addEventListener('change', note, true);
    document.addEventListener('load', look, true);
  }

  /** Every page that is open, from the outermost on. */
  function pages(): PageSnapshot[] {
    const found: PageSnapshot[] = [];
    const visit = (window: Window) => {
      const { document } = window;
      if (document.readyState !== 'complete' || !document.body) refuse('loading');
      watch(document);
      const { DaveduUpdateRestartPage: hook, DaveduUpdateRestartChecks: checks = [] } = window;
      found.push({ window, document, body: document.body, address: window.location.href, hook, checks: [...checks] });
    };
    eachFrame(host, visit, () => refuse('unreachable'));
    return found;
  }

  /** Watches new pages as soon as they have loaded, to know what the user types into them. */
  function look(): void {
    try {
      pages();
    } catch {}
  }

  /** Called after every wait. An answer is valid only while the same pages are open and still locked. */
  function assertSame(asked: readonly PageSnapshot[], ticket: number): void {
    if (ticket !== epoch) refuse('cancelled');
    const now = pages();
    const same = (one: PageSnapshot, other: PageSnapshot | undefined) =>
      one.window === other?.window &&
      one.document === other.document &&
      one.body === other.body &&
      one.address === other.address &&
      one.hook === other.hook &&
      one.checks.length === other.checks.length &&
      one.checks.every((check, at) => check === other.checks[at]);
    if (now.length !== asked.length || !asked.every((page, at) => same(page, now[at]))) refuse('changed');
    if (asked.some(({ body }) => !locks.has(body) || !body.inert)) refuse('unlocked');
  }

  /** For pages without a `hook`: looks for running work, and for unsaved input in forms. */
  function checkForms({ document }: PageSnapshot, { discardUnsaved }: RestartOptions): void {
    if (outsideUpdates(document, '[aria-busy="true"]').length) refuse('busy');
    if (discardUnsaved) return;
    const open = (selector: string) =>
      outsideUpdates(document, selector).filter(element => !isReadOnly(element) && !element.closest(SAVED));
    if (open(FIELDS).some(element => edited.has(element) && !element.matches(SEARCH))) refuse('edited');
    if (open(EDITORS).some(isFilled)) refuse('filled');
  }

  async function check(asked: readonly PageSnapshot[], ticket: number, options: RestartOptions): Promise<void> {
    for (const page of asked) {
      assertSame(asked, ticket);
      if (!options.discardUnsaved && editsInDialog(page.document)) refuse('dialog');
      for (const component of page.checks) {
        const answer = await component(options);
        assertSame(asked, ticket);
        if (answer !== true) refuse('component');
      }
      if (typeof page.hook === 'function') {
        const answer = await page.hook(options);
        assertSame(asked, ticket);
        if (answer !== true) refuse('page');
      } else if (page.window !== host) checkForms(page, options);
    }
    assertSame(asked, ticket);
  }

  function release(): void {
    epoch++;
    prepared = attempt = null;
    for (const [body, inert] of locks) body.inert = inert;
    locks.clear();
  }

  async function prepareOnce(options: RestartOptions, ticket: number): Promise<true> {
    const asked = pages();
    for (const { body } of asked) {
      locks.set(body, body.inert);
      body.inert = true;
    }
    try {
      await check(asked, ticket, options);
    } catch (error) {
      if (ticket === epoch) release();
      throw error;
    }
    prepared = { pages: asked, options };
    return true;
  }

  async function verify(): Promise<boolean> {
    if (!prepared) return false;
    const ticket = epoch;
    try {
      await check(prepared.pages, ticket, prepared.options);
    } catch (error) {
      if (ticket === epoch) release();
      throw error;
    }
    return prepared !== null && ticket === epoch;
  }

  look();
  new MutationObserver(look).observe(host.document, { childList: true, subtree: true });

  return Object.freeze({
    async prepare(given?: Partial<RestartOptions>) {
      if (attempt) return attempt;
      if (prepared) return verify();
      const mine = prepareOnce({ discardUnsaved: given?.discardUnsaved === true }, ++epoch);
      attempt = mine;
      const done = () => {
        if (attempt === mine) attempt = null;
      };
      mine.then(done, done);
      return mine;
    },
    verify,
    release,
    isDiscarding: () => prepared?.options.discardUnsaved === true,
  });
}
