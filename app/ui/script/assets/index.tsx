// Creates the studio's panels for characters, scenes, props and the art style.
import type { ComponentChildren } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import type { StudioAsset } from '../core/types.ts';
import type { AssetPanels } from '../studio/contract.ts';
import { assetBatchFor, extractionKind } from './extraction/core.ts';
import { ExtractionPanel } from './extraction/panel.tsx';
import { createExtractionSettings } from './extraction/settings.ts';
import { type AssetHost, catalogOf } from './host.ts';
import { createImageBatchSettings } from './images/batch-settings.tsx';
import { AssetCard, AssetPicture } from './images/card.tsx';
import { createStudioMedia } from './images/media.ts';
import { createPictureDialog } from './images/picture-dialog.tsx';
import { ImageProgress, MediaBar, SaveProgressLine } from './images/tools.tsx';
import { createStudioAssetManager } from './manager/manager.tsx';
import { createStudioAssetReview } from './review/review.tsx';
import { createStudioSkillPicker } from './skills/picker.tsx';
import { StylePanel } from './style/panel.tsx';
import { createStudioStyleSettings } from './style/settings.ts';
import { createStudioVoices } from './voices/voices.tsx';

/**
 * Creates each panel once and connects them, so their state outlives a redraw. The components
 * defined inside read this shared state each time they are drawn.
 */
export function createAssetPanels(host: AssetHost): AssetPanels {
  const style = createStudioStyleSettings(host);
  const extraction = createExtractionSettings(host, kind => style.templateName(`extraction_${kind}`));
  const manager = createStudioAssetManager(host);
  const review = createStudioAssetReview(host);
  const voices = createStudioVoices(host);
  const affixes = createImageBatchSettings(host);
  // `media` and `pictures` need each other. The functions passed here mention `pictures` before it
  // is declared, which works only because they are called later. Calling one while
  // `createStudioMedia` is still running would throw a ReferenceError.
  const media = createStudioMedia(host, {
    libraryLoaded: voices.setLibrary,
    dialogOpen: (): boolean => pictures.isOpen(),
    tell: (status): void => pictures.tell(status),
  });
  const pictures = createPictureDialog(host, media, manager.openVersion);

  // The picker is created once, but each opening brings its own callback. This variable holds the
  // latest one, and the picker's `apply` looks it up when the user confirms.
  let applyShotSkill: Parameters<AssetPanels['openShotSkills']>[1] | undefined;
  const shotSkills = createStudioSkillPicker(host, {
    dialogId: 'studioNovelShotPicker',
    title: '选择分镜提示词',
    apply: async (_stage, text, selected) => applyShotSkill?.(text, selected),
  });

  /** Whether the pictures are the next step. For a single kind, its extraction has to be finished and reviewed first. */
  function picturesAreDue(): boolean {
    // With all kinds shown, a single asset in the episode is enough.
    if (host.view.filter === 'all') return !!host.episode()?.assets?.length;
    const batch = assetBatchFor(host.episode(), extractionKind(host.draft()?.studio));
    // Only an explicit false holds the pictures back. A complete batch that has no review at all
    // counts as reviewed.
    return !!batch?.complete && batch.assetReview?.confirmed !== false;
  }

  // The actions apply to the manager's targets, while the progress covers the whole catalog. Jobs
  // of assets outside the current filter or selection are therefore counted as well.
  function Tools({ filters }: { filters: ComponentChildren }) {
    const opens = { kind: 'quiet', size: 's', 'aria-haspopup': 'dialog', disabled: media.locked() } as const;
    return (
      <>
        <MediaBar
          media={media}
          targets={manager.targets()}
          targetLabel={manager.label()}
          due={picturesAreDue()}
          onSettings={() => host.attempt(() => pictures.open())}
        >
          <Button {...opens} id="studioVoices" onClick={() => host.attempt(() => voices.open())}>
            角色音色
          </Button>
          <Button {...opens} id="studioImageBatchConfig" onClick={() => host.attempt(() => affixes.open(host.view.filter))}>
            批量提示词
          </Button>
        </MediaBar>
        <ImageProgress media={media} assets={catalogOf(host)} />
        <SaveProgressLine media={media} />
        <manager.ManagerRow filters={filters}>
          <review.ReviewButton />
        </manager.ManagerRow>
      </>
    );
  }

  // A press on a card depends on the mode: it toggles the card while assets are being selected,
  // and opens the picture dialog otherwise. `pressed` is undefined outside the selection mode, so
  // the card isn't presented as a toggle then.
  function Card({ asset, appearances }: { asset: StudioAsset; appearances?: string }) {
    const selected = manager.isSelected(asset);
    const selecting = manager.selecting();
    return (
      <AssetCard
        media={media}
        asset={asset}
        appearances={appearances}
        selected={selected}
        pressed={selecting ? selected : undefined}
        onPress={() => (selecting ? manager.toggle(asset) : host.attempt(() => pictures.open(asset)))}
      >
        <voices.VoiceLabel asset={asset} />
      </AssetCard>
    );
  }

  // The panels that are updated and closed together. A new panel with `update` and `close` belongs
  // in this list; `media` and the shot picker are handled separately below.
  const withDialogs = [style, extraction, manager, review, voices, affixes, pictures];
  return {
    style,
    StylePanel: slots => <StylePanel {...slots} style={style} initial={host.view.stylePending} />,
    ExtractionSettings: ({ modelChoice }) => <ExtractionPanel host={host} panel={extraction} modelChoice={modelChoice} />,
    Tools,
    AssetCard: Card,
    AssetPicture: ({ asset }) => <AssetPicture media={media} asset={asset} />,
    selectKind: extraction.selectKind,
    openReview: review.open,
    openAsset: pictures.open,
    openLibrary: media.openLibrary,
    openShotSkills(current, apply) {
      // Set before the picker opens, so that a choice can't reach the callback of an earlier
      // opening.
      applyShotSkill = apply;
      host.attempt(() => shotSkills.open('shots', current.text, current.selected));
    },
    closeShotSkills: shotSkills.close,
    // Does nothing until a draft is loaded. The panels come last, after the styles have been
    // requested and the media state has been shown.
    update() {
      if (!host.draft()) return;
      style.ensureLoaded();
      media.show();
      for (const panel of withDialogs) panel.update();
    },
    // This list is separate from `withDialogs`, so a panel that holds unsaved input has to be
    // added here too.
    unsaved: () => [style, extraction, manager, voices, affixes].some(panel => panel.unsaved()),
    // The shot picker isn't in the list and has its own way to end. `media` is closed last, after
    // the dialogs that use it.
    close() {
      shotSkills.destroy();
      for (const panel of [...withDialogs, media]) panel.close();
    },
  };
}
