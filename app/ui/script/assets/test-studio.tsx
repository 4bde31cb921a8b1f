// A studio for the tests of the asset panels, with a real draft and with saves that can be made to fail.
import { render } from 'preact';
import { expect, onTestFinished, vi } from 'vitest';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { makeStudioBatch } from '../core/batches.ts';
import { bindSharedAssets } from '../core/catalog.ts';
import { newEpisode } from '../core/episodes.ts';
import type { AssetKind, NovelScriptDraft, StudioAsset, StudioBatch, StudioEpisode } from '../core/types.ts';
import type { StudioView } from '../studio/contract.ts';
import { type AssetHost, assetsInView } from './host.ts';
import { createAssetPanels } from './index.tsx';

/**
 * The name doubles as the id, so two assets with the same name in one test need an explicit `id`.
 */
export const asset = (name: string, more: Partial<StudioAsset> = {}): StudioAsset => ({
  id: name,
  kind: 'character',
  name,
  description: '',
  evidence: [],
  prompt: `${name}的样子`,
  manual: true,
  ...more,
});

/**
 * The id is the base id plus the version name, and `identityId` points back to the base. For a
 * base `Lin` and the version `old`, the id is `Linold` and the name stays `Lin`.
 */
export const versionOf = (base: StudioAsset, versionName: string, more: Partial<StudioAsset> = {}): StudioAsset =>
  asset(base.name, { id: base.id + versionName, kind: base.kind, identityId: base.id, versionName, ...more });

/**
 * The content address is built from the `id` argument, so overriding `id` through `more` would
 * leave the address behind.
 */
export const item = (id: string, more: Partial<LibraryAsset> = {}): LibraryAsset => ({
  id,
  name: id,
  projectId: 'inn',
  mimeType: 'image/png',
  dataUrl: `/api/library/assets/${id}/content`,
  ...more,
});

/** A draft with one episode for each list of assets. */
export function draftWith(...casts: StudioAsset[][]): NovelScriptDraft {
  // `draftWith([])` gives one episode without assets, whereas `draftWith()` gives no episode at
  // all.
  const episodes = casts.map((_, index) => newEpisode({ title: `第${index + 1}集`, script: '夜', inputKind: 'script' }));
  const studio = { style: 'ink', styleChoice: { type: 'preset', id: 'ink', version: 1 }, extractionKind: 'character' };
  const draft = { id: 'draft', name: '夜行', selected: 0, episodes, studio } as NovelScriptDraft;
  // Runs before the assets are set, so that they are assigned to episodes that are already bound.
  bindSharedAssets(draft);
  for (const [index, assets] of casts.entries()) Object.assign(episodes[index]!, { assets });
  return draft;
}

/** Gives the episode a finished extraction with these results. */
export function extracted(draft: NovelScriptDraft, episode: StudioEpisode, found: StudioAsset[]): StudioBatch {
  // Made from the draft as it is now, so the batch starts out current. A test that wants it
  // outdated changes the draft afterwards.
  const batch = makeStudioBatch('assets', episode, draft);
  // The results are copies marked as not manual and without a prompt, whatever the given assets
  // say, so the same objects can also serve as the episode's assets.
  batch.jobs = [{ text: episode.script, result: { assets: found.map(one => ({ ...one, manual: false, prompt: '' })) } }];
  episode.assetBatch = Object.assign(batch, { complete: true, assetKind: 'character' as AssetKind });
  return batch;
}

/**
 * Keeps one real piece of behaviour, the busy flag: what the panels report through `busy` comes
 * back through `locked` and `blocked` and disables their buttons. Most other members do nothing or
 * answer with fixed values.
 */
export function testHost(draft: NovelScriptDraft, redraw = () => {}) {
  const view: StudioView = { step: 'assets', stylePending: false, filter: 'all', assetScope: 'current', aiOpen: false };
  let busy = false;
  const host = {
    projectId: 'inn',
    view,
    owner: () => 'demo',
    draft: () => draft,
    episode: () => draft.episodes[draft.selected],
    guard() {},
    locked: () => busy,
    blocked: () => busy,
    hasWork: () => false,
    busy(value) {
      busy = value;
    },
    edit(change) {
      change();
      host.render();
    },
    type: change => host.edit(change),
    save: vi.fn(async () => {}),
    flush: async () => {},
    // Delayed on purpose. `showPanels` needs the host before it has the panels, and a draw at once
    // would use `panels` before it is assigned.
    render: () => queueMicrotask(redraw),
    message: vi.fn(),
    attempt: work => void work(),
    observeOptions() {},
  } satisfies AssetHost;
  return host;
}

/**
 * Replaces the two globals for the library and the current project. The owner and project id match
 * those of `testHost`; if they differed, code that compares them would see a change of account or
 * project.
 */
export function stubLibrary(items: LibraryAsset[]) {
  const library = {
    list: vi.fn(async () => [...items]),
    save: vi.fn(async (saved: LibraryAsset) => saved),
    fileData: async () => 'data:',
    isLocal: () => false,
    lastWarning: '',
  };
  vi.stubGlobal('rozudovuLibrary', library);
  vi.stubGlobal('DaveduProjects', { owner: () => 'demo', id: () => 'inn', requireCurrent: () => ({ id: 'inn' }) });
  return library;
}

/** Draws the panels of the asset step or the style step. `styles` answers the request for the public styles. */
export function showPanels(
  draft: NovelScriptDraft,
  items: LibraryAsset[] = [],
  styles = async (_init?: RequestInit) => Response.json({}),
) {
  // Only paths that end in `/styles` reach the answer of the test, and other requests get an empty
  // record. The default answer is empty too, which the catalog treats as a server without public
  // styles.
  vi.stubGlobal('fetch', (path: string, init?: RequestInit) =>
    path.endsWith('/styles') ? styles(init) : Promise.resolve(Response.json({})),
  );
  vi.stubGlobal(
    'ResizeObserver',
    class {
      disconnect() {}
    },
  );
  const library = stubLibrary(items);
  const root = document.body.appendChild(document.createElement('main'));
  const host = testHost(draft, () => {
    // A draw that was queued before the end of a test can still run after it, and must not fill
    // the removed page again.
    if (!root.isConnected) return;
    // Brings the dialogs up to date, which are redrawn separately from the step below.
    panels.update();
    const cards = assetsInView(host).map(shown => <panels.AssetCard key={shown.id} asset={shown} />);
    const step = [
      <panels.ExtractionSettings key="settings" modelChoice={null} />,
      <panels.Tools key="tools" filters={null} />,
      cards,
    ];
    render(host.view.step === 'style' ? <panels.StylePanel ratio={null} /> : step, root);
  });
  const panels = createAssetPanels(host);
  host.render();
  onTestFinished(() => {
    // The page is removed first, so a render caused by closing the panels draws nothing.
    root.remove();
    panels.close();
  });
  return { host, panels, library };
}

/** Presses the last enabled button whose label or text begins with `name`. */
export async function press(name: string): Promise<void> {
  const button = await vi.waitFor(() => {
    // Takes the last match, because dialogs and a second visit add their buttons after the earlier
    // ones. Disabled buttons are passed over and the search is repeated, so pressing also waits
    // until a running save has unlocked the panel. Buttons in closed or closing dialogs don't
    // count, though they may still be in the document.
    const found = [...document.querySelectorAll('button')].findLast(
      one =>
        [one.getAttribute('aria-label'), one.textContent].some(text => text?.startsWith(name)) &&
        !one.disabled &&
        !one.closest('.is-closing, dialog:not([open])'),
    );
    if (!found) throw new Error(`No button "${name}"`);
    return found;
  });
  button.click();
  // One turn of the timer lets the queued draws and resolved promises run, so the caller sees the
  // page after the click. Longer work needs `shows` or `vi.waitFor`.
  await new Promise(resolve => setTimeout(resolve));
}

/**
 * Searches the text of the whole document, dialogs included, and tries again until it appears or
 * the wait runs out.
 */
export const shows = (text: string): Promise<void> => vi.waitFor(() => expect(document.body.textContent).toContain(text));

export function type(selector: string, text: string): void {
  // The last match belongs to the newest visit, as in `press`. Nothing is waited for here, so the
  // field must already be drawn.
  const field = [...document.querySelectorAll<HTMLInputElement>(selector)].at(-1)!;
  field.value = text;
  // Setting `value` from code fires no event, so the handlers would never see the text without
  // this one.
  field.dispatchEvent(new Event('input', { bubbles: true }));
}
