// Selecting the library's cards one by one or with a rectangle (the "band"), viewing a picture, copying it and renaming it.
import { dataUrlOf } from '../../kit/data-url.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { serial } from '../../../rules/queue.ts';
import { capture } from '../../kit/scope.ts';
import { signedInName } from '../account/state.ts';
import { element } from '../elements.ts';
import { uid } from '../ids.ts';
import { openModal } from '../modals.tsx';
import { projectWorkspaceEnabled } from '../project.ts';
import { assetToFile } from './asset-file.ts';
import { assetMediaType, makeUniqueAssetName } from './helpers.ts';
import { bindImageFallback } from './pictures.ts';
import { assetLibrary, assetNames, type PageAsset } from './state.ts';
import { assetDbPut, assetMsg, assetProjectId, loadAssets } from './store.ts';

// ---- Choosing

export function setAssetSelected(id: string, selected: boolean, additive = false): void {
  if (!additive) assetLibrary.selectedAssetIds.clear();
  if (selected) assetLibrary.selectedAssetIds.add(id);
  else assetLibrary.selectedAssetIds.delete(id);
  assetLibrary.changed();
}

const BAND_BEGINS_PX = 4;
/** Elements that handle clicks themselves. */
const CONTROLS = 'button, input, a, audio, video';

const bound = new WeakSet<HTMLElement>();
let endsBand = false;
/** True while the page handles the click that follows the drawing of a band. */
export const clickEndsRectangleSelection = (): boolean => endsBand;

/** Draws a band over the cards from an empty place or from a card; every card that it touches is chosen. */
export function bindAssetRectangleSelection(grid: HTMLElement): void {
  if (bound.has(grid)) return;
  bound.add(grid);
  grid.addEventListener('pointerdown', press => {
    const pressed = press.target instanceof Element ? press.target : null;
    if (press.button !== 0 || !assetLibrary.assets.length || pressed?.closest(CONTROLS)) return;
    const view = grid.getBoundingClientRect();
    // The press is on the scroll bar.
    if (press.clientX > view.left + grid.clientLeft + grid.clientWidth) return;
    const ended = new AbortController();
    const { signal } = ended;
    let band: DOMRect | null = null;

    const move = ({ clientX, clientY }: PointerEvent) => {
      const [dx, dy] = [clientX - press.clientX, clientY - press.clientY];
      if (!band && Math.max(Math.abs(dx), Math.abs(dy)) < BAND_BEGINS_PX) return;
      const within = (value: number, from: number, to: number) => Math.min(to, Math.max(from, value));
      const [left, right] = [press.clientX, clientX].map(x => within(x, view.left, view.right)).sort((a, b) => a - b);
      const [top, bottom] = [press.clientY, clientY].map(y => within(y, view.top, view.bottom)).sort((a, b) => a - b);
      if (left === undefined || right === undefined || top === undefined || bottom === undefined) return;
      band = new DOMRect(left, top, right - left, bottom - top);
      showBand(grid, band);
    };
    const end = (event?: PointerEvent) => {
      ended.abort();
      showBand(grid, null);
      if (event && band) choose(grid, band, event.ctrlKey || event.metaKey);
    };
    window.addEventListener('pointermove', move, { signal });
    window.addEventListener('pointerup', end, { signal });
    window.addEventListener('pointercancel', () => end(), { signal });
  });
}

function showBand(grid: HTMLElement, band: DOMRect | null): void {
  const box = element('assetSelectionBox');
  if (!box) return;
  box.hidden = !band;
  if (!band) return;
  const view = grid.getBoundingClientRect();
  Object.assign(box.style, {
    left: `${band.left - view.left + grid.scrollLeft}px`,
    top: `${band.top - view.top + grid.scrollTop}px`,
    width: `${band.width}px`,
    height: `${band.height}px`,
  });
}

function choose(grid: HTMLElement, band: DOMRect, additive: boolean): void {
  // Releasing the pointer also causes a click, which must not change the selection.
  endsBand = true;
  setTimeout(() => (endsBand = false));
  if (!additive) assetLibrary.selectedAssetIds.clear();
  for (const card of grid.querySelectorAll<HTMLElement>('[data-asset]')) {
    const { left, right, top, bottom } = card.getBoundingClientRect();
    const touches = left <= band.right && right >= band.left && top <= band.bottom && bottom >= band.top;
    if (touches) assetLibrary.selectedAssetIds.add(card.dataset.asset ?? '');
  }
  assetLibrary.changed();
}

// ---- Viewing

export function openAssetPreview(source: unknown): void {
  const image = element('assetPreviewImage');
  if (!image) return;
  image.removeAttribute('src');
  bindImageFallback(image, source);
  openModal('assetPreviewModal');
}

// ---- Copying

let duplicating = false;
export const isDuplicating = (): boolean => duplicating;

const LONGEST_COPIED_NAME = 100;
const listed = (id: string) => assetLibrary.assets.find(asset => asset.id === id);

/** Makes an independent copy of a picture, or returns undefined, for example if the account has changed. */
export async function duplicateImageAsset(source: PageAsset): Promise<PageAsset | undefined> {
  if (assetMediaType(source) !== 'image' || source.pendingUpload || duplicating) return undefined;
  if (projectWorkspaceEnabled() && source.projectId !== window.DaveduProjects?.requireCurrent().id)
    throw new Failure('请打开素材所属项目后复制');
  const scope = capture(signedInName, assetProjectId);
  const isCurrent = () => scope.current() && Boolean(listed(source.id));
  duplicating = true;
  assetLibrary.changed();
  try {
    const file = await assetToFile(source);
    const dataUrl = await dataUrlOf(file);
    if (!isCurrent()) return undefined;
    const now = Date.now();
    const copy: PageAsset = {
      id: uid(),
      projectId: source.projectId,
      kind: source.kind || 'image',
      mediaType: 'image',
      name: makeUniqueAssetName(`${[...(source.name || '图片')].slice(0, LONGEST_COPIED_NAME).join('')}_副本`),
      originalName: source.originalName || file.name,
      prompt: source.prompt,
      dataUrl,
      mimeType: file.type,
      createdAt: now,
      updatedAt: now,
      allowDuplicate: true,
    };
    await assetDbPut(copy);
    if (!isCurrent()) return undefined;
    await loadAssets();
    if (!isCurrent()) return undefined;
    assetMsg(`已复制图片“${source.name}”，可为副本填写不同名称。`);
    return copy;
  } finally {
    duplicating = false;
    assetLibrary.changed();
  }
}

// ---- Renaming

/** The asset whose name is being edited. */
let renaming = '';
export const isRenaming = (id: string): boolean => renaming === id;

export function beginRenameAsset(asset: PageAsset): void {
  if (asset.projectAlias) {
    assetMsg(`请在“${asset.projectName || '自动运行项目'}”的资产库中修改这个名称`);
    return;
  }
  renaming = asset.id;
  assetLibrary.changed();
}

/** Runs the saves one after another, because each must start from the record that the previous save wrote. */
const oneAfterAnother = serial();

/** Closes the name field. Without a text, the name stays as it was. */
export async function endRenameAsset(id: string, text?: string): Promise<void> {
  if (renaming !== id) return;
  renaming = '';
  const asset = listed(id);
  const name = asset && text !== undefined ? makeUniqueAssetName(text.trim() || asset.name, id, assetMediaType(asset)) : '';
  if (!asset || !name || name === asset.name) return assetLibrary.changed();
  asset.name = name;
  assetLibrary.changed();
  const user = signedInName();
  try {
    await oneAfterAnother(async () => {
      if (signedInName() !== user) return;
      const current = Object.assign(listed(id) ?? asset, { name, updatedAt: Date.now() });
      await assetDbPut(current);
      // The list may have been reloaded during the save, with the old name.
      assetLibrary.set({ assets: assetLibrary.assets.map(one => (one.id === id ? current : one)) });
    });
    assetNames.changed();
  } catch (error) {
    assetMsg(messageOf(error, '名称修改失败'), true);
  }
  assetLibrary.changed();
}
