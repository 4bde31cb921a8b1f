// "资产库": the open project's pictures, sounds, clips, texts and Skills, a tab for each. The chosen tab and filters are kept in
// the page's elements, where other features read them too.
import './assets.css';
import { render, type VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose } from '../../kit/design/dialog.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Blank, Skeletons } from '../../kit/design/marks.tsx';
import { element } from '../elements.ts';
import { collectDataTransferFiles, markDragOver } from '../files/dropped.ts';
import { closeModal, Modal } from '../modals.tsx';
import { AssetCard, assetPreviewSrc, type CardActions } from './card.tsx';
import {
  type AssetMediaType,
  assetLibraryFilter,
  assetLibraryType,
  assetMediaType,
  automationAssetKey,
  fileStem,
  type LibraryTab,
} from './helpers.ts';
import { assetNameInitial } from './initials.ts';
import { columnsOf, LongGrid } from './long-grid.tsx';
import { isFiltered, removalWords } from './removal.ts';
import {
  beginRenameAsset,
  bindAssetRectangleSelection,
  clickEndsRectangleSelection,
  duplicateImageAsset,
  endRenameAsset,
  isDuplicating,
  isRenaming,
  openAssetPreview,
  setAssetSelected,
} from './selection.ts';
import { assetLibrary, type PageAsset } from './state.ts';
import { assetListState, assetMsg, captureScope, type Guard, libraryTypeAssets, libraryTypeCounts, SWITCHED } from './store.ts';
import { hydrateAssetLibraryThumbnails } from './thumbnails.ts';
import { LibraryView, TYPE_WORDS } from './view.tsx';

/** The operations behind the library's controls. */
interface LibraryServices {
  /** Runs a change unless another one is running. */
  mutate<T>(action: (guard: Guard) => Promise<T>): Promise<T | undefined>;
  /**
   * Also used for an asset that is already in the list, when the user tries a failed save again.
   */
  save(asset: PageAsset): Promise<void>;
  upload(files: readonly File[], options: { mediaType: string }): Promise<unknown>;
  remove(): Promise<void>;
  load(): Promise<unknown>;
}

/**
 * The query may match the name or the original file name; the initial is taken from the name, or
 * from the original's stem if the name is empty. Drawing, the arrow keys and "select all" share
 * this list, so they agree on which cards there are and in what order.
 */
export function filteredLibraryAssets(): PageAsset[] {
  const { mediaType, query, initial } = assetLibraryFilter();
  return libraryTypeAssets(mediaType).filter(
    ({ name, originalName = '' }) =>
      (!query || [name, originalName].some(text => automationAssetKey(text).includes(query))) &&
      (initial === 'all' || assetNameInitial(name || fileStem(originalName)) === initial),
  );
}

/**
 * `hasOwn` looks at the table's own keys, so an inherited name such as "constructor" doesn't pass
 * as a tab.
 */
const isMediaTab = (tab: LibraryTab): tab is AssetMediaType => Object.hasOwn(TYPE_WORDS, tab);

/**
 * The returned functions share `view`, `active` and the pending frame. placeLibrary has to come
 * first: until it has set `view`, drawing and binding return without doing anything.
 */
export function createReferenceLibraryCore({ mutate, save, upload, remove, load }: LibraryServices) {
  let view: HTMLElement | null = null;
  /** The id of the card that Tab stops at. */
  let active = '';

  const grid = () => element('assetGrid');
  // Makes a handler for a rejected promise; `otherwise` is the fallback text handed to messageOf.
  const tell = (otherwise: string) => (error: unknown) => assetMsg(messageOf(error, otherwise), true);
  const toTop = () => grid()?.scrollTo({ top: 0 });

  // ---- What the user does

  const setInitial = (initial: string) => {
    const letters = element('assetInitialFilters');
    if (letters) letters.dataset.initial = initial;
  };
  // Changes just the elements that hold the filters. The caller has to redraw, or the old cards
  // stay on the page.
  const clearFilters = () => {
    const search = element('assetSearchInput');
    if (search) search.value = '';
    setInitial('all');
  };

  // Files are ignored on a tab that isn't for media. Upload errors are shown here, so callers
  // needn't wait for the result or catch its failure.
  async function take(files: readonly File[]): Promise<void> {
    const mediaType = assetLibraryType();
    if (isMediaTab(mediaType)) await upload(files, { mediaType }).catch(tell('保存失败，请重试'));
  }

  const pick = (folder = false) => element(folder ? 'assetFolderInput' : 'assetFileInput')?.click();

  const viewActions = {
    open(tab: LibraryTab) {
      const tabs = element('assetTypeTabs');
      // Without this check, a click on the tab that is already open would clear its filters and
      // selection.
      if (!tabs || tab === assetLibraryType()) return;
      // Filters, tab and selection are changed before the redraw, because drawing reads them.
      // Scrolling comes last, when the new tab's cards are in place.
      clearFilters();
      tabs.dataset.type = tab;
      assetLibrary.selectedAssetIds.clear();
      assetMsg('');
      renderAssetLibrary();
      toTop();
    },
    pick,
    take(input: HTMLInputElement) {
      // The files are copied first, because emptying the input also empties its own list.
      const files = [...(input.files ?? [])];
      // Without this, the same files couldn't be picked again.
      input.value = '';
      if (files.length) void take(files);
    },
    search() {
      renderAssetLibrary();
      toTop();
    },
    choose(initial: string) {
      setInitial(initial);
      renderAssetLibrary();
      toTop();
    },
    clear() {
      clearFilters();
      renderAssetLibrary();
      element('assetSearchInput')?.focus();
    },
    async remove() {
      // The error is handled within this line, so the focus is put right after a failed deletion
      // too.
      await remove().catch(tell('删除失败'));
      // The button was disabled while the question was open, so it didn't get the focus back.
      if (document.activeElement === document.body) element('deleteAssetsBtn')?.focus();
    },
  };

  async function copy(asset: PageAsset): Promise<void> {
    const made = await duplicateImageAsset(asset);
    if (!made) return;
    // The copy may not match the current search or initial. It would then not be drawn, and there
    // would be no card to scroll to or rename.
    clearFilters();
    // The active card is always drawn, even out of view, so that the new card can be scrolled to.
    active = made.id;
    setAssetSelected(made.id, true);
    cardOf(made.id)?.scrollIntoView({ block: 'nearest' });
    beginRenameAsset(made);
  }

  let hydration = 0;
  const cardActions: CardActions = {
    rename: beginRenameAsset,
    endRename: (asset, text) => void endRenameAsset(asset.id, text),
    copy: asset => void copy(asset).catch(tell('复制图片失败')),
    retry(asset) {
      // The same object is saved again under its old id, so a retry adds no second card. If
      // another change is running, the action isn't started and no success message appears.
      const again = mutate(async guard => {
        await save(asset);
        guard();
        assetMsg('已保存并完成回读校验');
      });
      again.catch(tell('保存失败，请重试'));
    },
    /** Many cards come into view at the same time, so their pictures are requested once per frame. */
    filled() {
      cancelAnimationFrame(hydration);
      hydration = requestAnimationFrame(() => {
        // The grid is looked up when the frame runs, as it may have been replaced or removed since
        // the request.
        const cards = grid();
        if (cards) hydrateAssetLibraryThumbnails(cards);
      });
    },
  };

  // ---- The cards

  const cardOf = (id: string) => grid()?.querySelector<HTMLElement>(`[data-asset="${CSS.escape(id)}"]`);

  function cards(shown: readonly PageAsset[]): VNode {
    // One card has to be reachable with Tab. When the active one has been deleted or filtered out,
    // the first card shown takes its place.
    if (!shown.some(({ id }) => id === active)) active = shown[0]?.id ?? '';
    const busy = assetLibrary.assetMutationBusy === true;
    const duplicating = isDuplicating();
    const card = (asset: PageAsset) => (
      <AssetCard
        key={asset.id}
        asset={asset}
        selected={assetLibrary.selectedAssetIds.has(asset.id)}
        reachable={asset.id === active}
        renaming={isRenaming(asset.id)}
        busy={busy}
        duplicating={duplicating}
        actions={cardActions}
      />
    );
    return <LongGrid grid={grid} assets={shown} active={active} card={card} />;
  }

  function noCards(type: AssetMediaType): VNode {
    const { label, icon, look } = TYPE_WORDS[type];
    const reading = assetListState();
    if (reading === 'reading')
      return (
        <Skeletons count={12} label={`正在读取${label}资产`}>
          <div class="asset skeleton" />
        </Skeletons>
      );
    if (reading === 'failed')
      return <Blank kind="fail" title="资产库读取失败" action={<Button onClick={() => void load()}>重新读取</Button>} />;
    // Here the list has been read and is empty. The button calls `pick` through a function of its
    // own, since the click event would otherwise arrive as `folder` and open the folder input.
    return (
      <section class="blank">
        <Icon name={icon} />
        <h3>还没有{label}资产</h3>
        <p>点击这里选择{label}，也可以拖入文件或文件夹</p>
        <p>上传后可重命名、{look}，并在提示词中按名称引用</p>
        <Button onClick={() => pick()}>选择{label} ↗</Button>
      </section>
    );
  }

  const noMatch = (
    <section class="blank">
      <h3>没有找到匹配素材</h3>
      <p>试试其他名称、原始文件名，或清空筛选查看全部素材</p>
      <Button onClick={viewActions.clear}>清空筛选</Button>
    </section>
  );

  function content(type: AssetMediaType, total: number, shown: readonly PageAsset[]): VNode | null {
    // A hidden library draws no cards, so that it holds no pictures and players in memory.
    const isHidden = view?.closest('[hidden]') || window.RozudovuWorkspace?.isActive() === false;
    // `isActive()` has to return false for this; a page without the workspace object counts as
    // visible.
    if (isHidden) return null;
    // `total` is the tab's count and `shown` is what the filters leave. With 12 pictures and none
    // matching, the user is offered to clear the filters; with 0 pictures, to add some.
    return shown.length ? cards(shown) : total ? noMatch : noCards(type);
  }

  function renderAssetLibrary(): void {
    // The library's change listener may call this before the library has a place on the page.
    if (!view) return;
    const tab = assetLibraryType();
    const { initial, query } = assetLibraryFilter();
    const shown = isMediaTab(tab) ? filteredLibraryAssets() : [];
    const ids = new Set(shown.map(({ id }) => id));
    // A selected card that is no longer shown loses its selection, so that a deletion can't reach
    // cards out of sight. If a search leaves 2 of 5 selected cards, 2 stay selected even after the
    // search is cleared. On the text and Skills tabs `shown` is empty, which clears the whole
    // selection.
    for (const id of assetLibrary.selectedAssetIds) if (!ids.has(id)) assetLibrary.selectedAssetIds.delete(id);
    // Counted after the loop above, because the number decides the state of the controls and the
    // wording for removal.
    const selected = assetLibrary.selectedAssetIds.size;
    const counts = libraryTypeCounts();
    render(
      <LibraryView
        tab={tab}
        counts={counts}
        shown={shown.length}
        selected={selected}
        initial={initial}
        isFiltered={isFiltered()}
        isSearching={Boolean(query || element('assetSearchInput')?.value)}
        busy={assetLibrary.assetMutationBusy === true}
        duplicating={isDuplicating()}
        isLocal={window.rozudovuLibrary?.isLocal() === true}
        removal={removalWords(selected > 0)}
        actions={viewActions}
      >
        {isMediaTab(tab) && content(tab, counts[tab], shown)}
      </LibraryView>,
      view,
    );
    // Both branches need the elements that `render` has just put in place, so they come after it.
    if (isMediaTab(tab)) cardActions.filled();
    else void (tab === 'text' ? window.DaveduProjectTexts : window.DaveduProjectSkills)?.show();
  }

  // ---- Pointer and keyboard on the cards

  const assetOf = (target: EventTarget | null): PageAsset | undefined => {
    // A target outside the cards gives undefined, which callers take as "no asset".
    const card = target instanceof Element ? target.closest<HTMLElement>('[data-asset]') : null;
    return assetLibrary.assets.find(({ id }) => id === card?.dataset.asset);
  };
  // Buttons, the rename field and players handle their own clicks and keys. Without this test,
  // typing a space in a name would also toggle the card.
  const isControl = (target: EventTarget | null) => target instanceof Element && target.closest('button, input, a, audio, video');

  function look(target: EventTarget | null): void {
    const asset = assetOf(target);
    if (asset && assetMediaType(asset) === 'image' && !asset.mediaMissing) openAssetPreview([assetPreviewSrc(asset), asset]);
  }

  /** How many cards a key moves the focus. The up and down arrows move it by one row. */
  function step(key: string, count: number, at: number): number {
    // With 5 columns, 12 cards and the focus at index 7, Up gives -5 and leads to 2, End gives 4
    // and leads to 11. Down gives 5, which leads to 12, past the end, so onKey leaves the focus
    // where it is.
    const row = columnsOf(element('assetGrid') ?? document.body);
    const steps: Record<string, number> = {
      ArrowLeft: -1,
      ArrowRight: 1,
      ArrowUp: -row,
      ArrowDown: row,
      Home: -at,
      End: count - 1 - at,
    };
    // Other keys give 0. onKey then finds the same card and returns before `preventDefault`, so
    // Tab and browser shortcuts keep working.
    return steps[key] ?? 0;
  }

  function onKey(event: KeyboardEvent): void {
    const asset = assetOf(event.target);
    const { key } = event;
    if (!asset || isControl(event.target)) return;
    // The last argument keeps the other selected cards, as with a Ctrl click.
    if (key === ' ') setAssetSelected(asset.id, !assetLibrary.selectedAssetIds.has(asset.id), true);
    else if (key === 'Enter') look(event.target);
    else if (key.toLowerCase() === 'a' && (event.ctrlKey || event.metaKey)) {
      // Adds the cards that pass the filters, including those in rows that LongGrid hasn't drawn.
      for (const { id } of filteredLibraryAssets()) assetLibrary.selectedAssetIds.add(id);
      renderAssetLibrary();
    } else {
      const all = filteredLibraryAssets();
      // `indexOf` compares objects, not ids, so assetOf and filteredLibraryAssets must hand out
      // the same asset objects.
      const at = all.indexOf(asset);
      const next = all[at + step(key, all.length, at)];
      if (!next || next === asset) return;
      // The order matters: the grid draws the row of the active card even when it is out of view,
      // so after the redraw there is an element to focus. The `focusin` handler then finds the
      // card already active and doesn't draw again.
      active = next.id;
      renderAssetLibrary();
      cardOf(next.id)?.focus();
    }
    event.preventDefault();
  }

  function bindAssetLibraryUi(): void {
    const cards = grid();
    if (!view || !cards) return;
    bindAssetRectangleSelection(cards);
    cards.addEventListener('click', event => {
      // The click that ends a rectangle selection must not count as a click on a card, or it would
      // replace the selection just made.
      if (clickEndsRectangleSelection() || isControl(event.target)) return;
      const asset = assetOf(event.target);
      const additive = event.ctrlKey || event.metaKey;
      // A plain click selects the card even if it was selected already; with Ctrl or Cmd it
      // toggles the card and keeps the others. A click beside the cards opens the file picker, but
      // only when the list has been read, is empty and no change is running.
      if (asset) setAssetSelected(asset.id, !additive || !assetLibrary.selectedAssetIds.has(asset.id), additive);
      else if (!libraryTypeAssets().length && !assetLibrary.assetMutationBusy && assetListState() === 'read') pick();
    });
    cards.addEventListener('dblclick', event => {
      if (!isControl(event.target)) look(event.target);
    });
    cards.addEventListener('keydown', onKey);
    cards.addEventListener('focusin', event => {
      const asset = assetOf(event.target);
      // Skipping the active card avoids a redraw when the focus moves between controls of the same
      // card.
      if (!asset || asset.id === active) return;
      active = asset.id;
      renderAssetLibrary();
    });
    markDragOver(view);
    view.addEventListener('drop', event => {
      // Done before the checks, so that the browser doesn't open a dropped file itself when the
      // tab takes none.
      event.preventDefault();
      view?.classList.remove('over');
      if (!event.dataTransfer || !isMediaTab(assetLibraryType())) return;
      // Reading a large folder takes long. The files aren't saved if the project has been switched by then.
      const scope = captureScope();
      // Called within the event, because the browser gives access to the dropped items only while
      // the event is being handled.
      collectDataTransferFiles(event.dataTransfer)
        .then(files => {
          // If this throws, `take` is skipped and the message is shown by the `catch`. `take`
          // looks at the tab again, so the tab open at that moment decides the media type.
          scope.guard(SWITCHED);
          return take(files);
        })
        .catch(tell('保存失败，请重试'));
    });
  }

  /** Gives the library its element and draws it there. */
  const placeLibrary = (place: HTMLElement | null): void => {
    // With null, later redraws and bindings do nothing until the library gets a new element.
    view = place;
    renderAssetLibrary();
  };

  return { bindAssetLibraryUi, renderAssetLibrary, placeLibrary };
}

/** A click anywhere closes the dialog, so its close button needs no handler of its own. */
export function AssetPreviewDialog(): VNode {
  const id = 'assetPreviewModal';
  return (
    <Modal id={id} class="picture-preview" unsaved={false} aria-label="图片预览" onClick={() => closeModal(id)}>
      <DialogClose label="关闭图片预览" onPress={() => undefined} />
      <img id="assetPreviewImage" alt="素材图片" />
    </Modal>
  );
}
