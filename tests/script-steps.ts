// Steps of a user on the script workbench, shared by several journeys.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Frame } from 'puppeteer-core';
import { databases, recordKeys } from '../app/rules/databases.ts';
import type { AssetKind, NovelScriptDraft, StudioAsset, StudioEpisode } from '../app/ui/script/core/types.ts';
import type { App } from './harness.ts';

/**
 * Three headings of the form 第…章 divide the 15 lines, so an import that splits at headings gets
 * three episodes of different length.
 */
export const NOVEL = [
  '第一章 江上客栈',
  '暮色压江，临江客栈里只剩一盏灯。沈青梧踮脚摘下檐角的红灯笼，火光映着她的侧脸。',
  '门外传来三声叩响。陆无声立在阶下，摊开手，掌心是半枚青铜鱼符。',
  '陆无声说：“掌柜的，这盏灯，可还卖？”',
  '沈青梧问：“你从哪里得来的？”',
  '陆无声没有回答，转身走进雨里。沈青梧握紧鱼符，追了出去。',
  '第二章 灯市雨夜',
  '夜里，灯市长街下起骤雨，满街彩灯倒映在积水里。',
  '裴少卿从灯架后转出，横刀拦住去路。',
  '裴少卿说：“十年了，你还是走这条街。”',
  '沈青梧说：“让开，水门就要关了。”',
  '第三章 夜渡青峡',
  '清晨，小船驶入青峡。两半鱼符扣在一起，严丝合缝。',
  '沈青梧说：“我爹等的人，原来是你。”',
  '陆无声望着峡口的雾，慢慢摘下斗笠。',
].join('\n');

/** Opens the script workbench of a project. If a name is given, the project is made first. */
export async function openScript(app: App, id: string, name?: string): Promise<Frame> {
  if (name) await app.request('POST', '/api/library/projects', { id, name });
  // If the page has no host object, this call does nothing, and the missing navigation shows up as
  // a timeout of the wait below.
  await app.page.evaluate(url => window.RozudovuWorkspaceHost?.navigate(url), `/novel-script?project=${id}`);
  // The main frame is left out because the script is looked for in a frame inside it. Browsers
  // percent-encode other characters in the address, so an `id` must consist of characters that a
  // URL keeps as they are.
  const page = await app.page.waitForFrame(
    frame => frame !== app.page.mainFrame() && frame.url().endsWith(`/novel-script?project=${id}`),
  );
  await page.waitForSelector('.novel-shell');
  return page;
}

/** Clicks a control as soon as a user could: it is enabled, and no closing dialog covers it. */
export async function press(page: Frame, selector: string, text = ''): Promise<void> {
  const found = await page
    .waitForFunction(
      (selector, text) => {
        // A null result means "not yet": the search runs again 30 ms later, from the start, so it
        // also finds controls that were rendered anew.
        if (document.querySelector('dialog.is-closing')) return null;
        // While a modal dialog is open, a user can't reach what lies outside it. A click made by
        // code could, so only controls inside an open modal count then.
        const front = [...document.querySelectorAll('dialog:modal')];
        // Takes the first match in document order. The text needs only to be contained: "镜头 1"
        // also fits "镜头 10", and the default empty text fits every control.
        return [...document.querySelectorAll<HTMLElement>(selector)].find(
          control =>
            control.textContent?.includes(text) &&
            !control.matches(':disabled') &&
            control.checkVisibility() &&
            (!front.length || front.some(dialog => dialog.contains(control))),
        );
      },
      { polling: 30 },
      selector,
      text,
    )
    .catch(cause => {
      throw new Error(`${selector} "${text}" could never be pressed`, { cause });
    });
  // Calls the element's own `click`, so the control needn't be scrolled into view.
  await page.evaluate(control => control?.click(), found);
}

/** Waits until an element shows this text. */
export async function shows(page: Frame, selector: string, text: string): Promise<void> {
  // Runs in the page, so selector and text come in as parameters. One matching element is enough.
  const says = (selector: string, text: string) =>
    [...document.querySelectorAll(selector)].some(one => one.textContent?.includes(text));
  await page.waitForFunction(says, { polling: 30 }, selector, text).catch(async () => {
    // Read only after the wait has failed, to put the texts that were really there into the error,
    // each cut to 300 characters.
    const texts = await page.$$eval(selector, all => all.map(one => one.textContent?.slice(0, 300)));
    throw new Error(`${selector} never said "${text}", but ${JSON.stringify(texts)}`);
  });
}

/**
 * Looks at the present text only, so a notice that is already there satisfies it at once.
 */
export const saved = (page: Frame): Promise<void> => shows(page, '#novelSaved', '已');

/**
 * Returns when `#studioScript` is enabled, the control with which `importEpisodes` begins.
 */
export async function chooseStyle(page: Frame, name = '古风动画'): Promise<void> {
  await press(page, '#studioStylePanel button', name);
  await page.waitForSelector('#studioScript:enabled');
}

export async function confirmScreenplay(page: Frame): Promise<void> {
  await press(page, '#screenplayConfirm');
  await page.waitForSelector('#screenplaySplit:enabled');
}

export async function chooseFile(page: Frame, selector: string, file: string): Promise<void> {
  // The input may be hidden, since the wait asks only that it is enabled. Setting the file
  // directly avoids the system's file dialog, which puppeteer can't operate as part of the page.
  const input = (await page.waitForSelector(`${selector}:enabled`)) as ElementHandle<HTMLInputElement>;
  await input.uploadFile(file);
}

/**
 * Returns the full path, ready for `chooseFile`. An existing file of that name is overwritten.
 */
export function homeFile(app: App, name: string, content: string | Uint8Array): string {
  const file = join(app.home, name);
  writeFileSync(file, content);
  return file;
}

/** Imports a file, and confirms the episodes that its headings make. */
export async function importEpisodes(page: Frame, file: string): Promise<void> {
  await press(page, '#studioScript');
  await chooseFile(page, '#novelFile', file);
  // The episodes are made from the imported text, so the import must have been reported before the
  // next press.
  await shows(page, '#novelStatus', '网文已导入');
  await press(page, '#studioManualEpisodes');
  await press(page, '#studioSaveEpisodes');
  await saved(page);
}

/** The draft as it is stored, not as the page holds it. */
export function storedDraft(page: Frame, project: string, owner = 'demo'): Promise<NovelScriptDraft> {
  return page.evaluate(
    (name, key) =>
      new Promise<NovelScriptDraft>((resolve, reject) => {
        // Without a version, this opens the database as it is. The page must already have made its
        // `drafts` store.
        const opening = indexedDB.open(name);
        opening.onerror = () => reject(opening.error);
        opening.onsuccess = () => {
          const reading = opening.result.transaction('drafts').objectStore('drafts').get(key);
          // The row wraps the draft in `value`, as `draftRow` builds it. A project without a row
          // gives undefined, despite the type.
          reading.onsuccess = () => resolve(reading.result?.value);
          // Closing lets the running read finish first. An open connection could block a later
          // upgrade or deletion of the database.
          opening.result.close();
        };
      }),
    databases.novelDrafts.name,
    recordKeys.novelDraft(owner, project),
  );
}

/** The fields of an episode that was split by hand into these texts. */
export function handSplit(texts: string[]): Partial<StudioEpisode> {
  // Joined without a separator, so the script is exactly its shots in order: "夜。" and "雨。" give
  // "夜。雨。", with the titles 镜头 1 and 镜头 2. The batch names the same text as its source.
  const script = texts.join('');
  const signature = JSON.stringify({ pattern: 'numbered', prefix: '镜头', suffix: '：' });
  return {
    script,
    inputKind: 'script',
    shots: texts.map((text, index) => ({ id: crypto.randomUUID(), title: `镜头 ${index + 1}`, text, prompt: text })),
    shotBatch: { kind: 'shots', method: 'manual', source: script, signature, createdAt: 1, jobs: [], complete: true },
  };
}

/** The arguments of `putDraft` for a draft with a style and these episodes. */
export function draftRow(project: string, episodes: Partial<StudioEpisode>[], more: Partial<NovelScriptDraft> = {}) {
  // Defaults that any episode may override, because its own fields are spread last. Ids count from
  // 0 and titles from 1: the first is `episode-0`, 第 1 集. `more` replaces whole top-level fields;
  // a `studio` given there isn't merged with this one.
  const blank = { source: '', start: 0, end: 0, summary: '', notes: '', versions: [], imported: true, assetRefs: [] };
  const value = {
    id: project,
    assetCatalogVersion: 1,
    projectAssets: [],
    studio: { style: 'ink', styleChoice: { type: 'preset', id: 'ink', version: 1 } },
    episodes: episodes.map((episode, index) => ({ id: `episode-${index}`, title: `第 ${index + 1} 集`, ...blank, ...episode })),
    ...more,
  };
  // The order is that of `putDraft`'s parameters, and `as const` keeps it a tuple that can be
  // spread into the call. The owner is the one that `storedDraft` reads by default.
  return [databases.novelDrafts.name, recordKeys.novelDraft('demo', project), { revision: 1, legacyRaw: null, value }] as const;
}

/** Makes a project whose script has these assets, without pictures, and opens the script at its assets. */
export async function openAssets(
  app: App,
  project: { id: string; [field: string]: unknown },
  cast: readonly (readonly [kind: AssetKind, name: string])[],
): Promise<Frame> {
  // The name also serves as id, so names in `cast` must differ from each other.
  const projectAssets = cast.map(
    ([kind, name]): StudioAsset => ({
      id: name,
      identityId: name,
      versionName: '基础版',
      kind,
      name,
      description: '',
      prompt: `${name}，出自《${project.id}》`,
      evidence: [],
      manual: true,
    }),
  );
  const assetRefs = projectAssets.map(({ id }) => ({ assetId: id, evidence: [], manual: true }));
  await app.request('POST', '/api/library/projects', { name: project.id, ...project });
  // The draft is stored before the script is opened, so the workbench finds it when it loads. Its
  // single episode refers to every asset.
  await storeDraft(app, project.id, [{ script: '夜。', inputKind: 'script', assetRefs }], { projectAssets });
  return showAssets(app, project.id);
}

export async function showAssets(app: App, project: string): Promise<Frame> {
  const page = await openScript(app, project);
  await press(page, '.side button', '全部资产');
  return page;
}

/** Stores a draft. This function runs in a page. */
export function putDraft(name: string, key: string, row: object): Promise<unknown> {
  return new Promise(done => {
    const opening = indexedDB.open(name);
    // Fires only if the database doesn't exist yet, so a draft can be stored before any page has
    // opened the script.
    opening.addEventListener('upgradeneeded', () => opening.result.createObjectStore('drafts'));
    opening.addEventListener('success', () => {
      // With strict durability, `complete` comes only after the browser has asked for the data to
      // be flushed to disk.
      const writing = opening.result.transaction('drafts', 'readwrite', { durability: 'strict' });
      writing.objectStore('drafts').put(row, key);
      // Waits for the whole transaction, since a successful `put` alone could still be rolled
      // back.
      writing.addEventListener('complete', () => done(opening.result.close()));
    });
  });
}

/** Stores a draft for a project that isn't open, as if the user had worked on it before. */
export const storeDraft = (app: App, ...draft: Parameters<typeof draftRow>): Promise<unknown> =>
  app.page.evaluate(putDraft, ...draftRow(...draft));
