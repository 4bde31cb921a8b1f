// The panel for the project's art style, which is the first thing that a new project asks for.
import './style.css';
import type { ComponentChildren, VNode } from 'preact';
import { PUBLISHED_STYLES } from '../../../../rules/release-validation.ts';
import type { StyleEntry } from '../../../../rules/studio-styles.ts';
import { Button } from '../../../kit/design/button.tsx';
import { openMenu, OPENS_MENU } from '../../../kit/design/menu.tsx';
import { StatusLine } from '../parts.tsx';
import type { StyleSettings } from './settings.ts';

/**
 * A click on the card saves at once, without the detail dialog. The mark compares the id alone, so
 * a project with version 1 of a style still shows it as chosen when the catalog has version 2;
 * clicking the card again then saves version 2.
 */
function PresetCard({ style, entry }: { style: StyleSettings; entry: StyleEntry }): VNode {
  const { id, version, name, description, preview } = entry;
  const choice = style.choice();
  const chosen = choice?.type === 'preset' && choice.id === id;
  // Saving locks the whole panel, so a second card can't be pressed while the first choice is
  // still being stored.
  const disabled = style.locked();
  return (
    <li>
      <button
        type="button"
        class="style"
        data-style={id}
        aria-pressed={chosen}
        disabled={disabled}
        onClick={() => style.save({ type: 'preset', id, version })}
      >
        <span class={preview ? 'picture frame' : 'viewfinder frame'}>
          {preview ? <img src={preview} alt={`${name}预览`} decoding="async" /> : name}
          {chosen && <span class="tag">已选</span>}
        </span>
        <b class="one-line">{name}</b>
        <span class="hint one-line">{description}</span>
      </button>
      <Button kind="quiet" size="s" aria-label={`查看${name}详情`} disabled={disabled} onClick={() => style.openDetail(entry)}>
        查看详情
      </Button>
    </li>
  );
}

/** Loads a style from the prompt templates that were installed with an update. */
function LoadPublished({ style }: { style: StyleSettings }): VNode | null {
  // Read on every draw. The button appears by itself once prompts are installed, because the
  // settings redraw the page on that event.
  const release = style.published();
  if (!release) return null;
  // Choosing an item doesn't save the style. It opens the detail dialog with the loaded prompts,
  // and the user saves from there.
  const items = PUBLISHED_STYLES.map(([id, label]) => ({ label, choose: () => style.openPublished(release, id) }));
  return (
    <Button
      {...OPENS_MENU}
      kind="quiet"
      icon="sparkles"
      title={`提示词 v${release.version}`}
      disabled={style.locked()}
      onClick={event => openMenu(event.currentTarget, items)}
    >
      载入新版提示词
    </Button>
  );
}

interface PanelProps {
  style: StyleSettings;
  /** True while the page waits for the first choice of a style. */
  initial: boolean;
  /**
   * Drawn above the heading, inside the same scrolling area.
   */
  welcome?: ComponentChildren;
  /**
   * Drawn as the last item of the heading bar, after the refresh button.
   */
  ratio: ComponentChildren;
}

/**
 * The panel keeps no state. It reads everything from `style` while drawing, so a change there
 * becomes visible with the next render of the host.
 */
export function StylePanel({ style, initial, welcome, ratio }: PanelProps): VNode {
  // Two different questions: `custom` tells whether the own style is in use and marks its card,
  // while `own` also exists when a public style is chosen. The card can therefore still show the
  // name of a style that the user can return to.
  const custom = style.choice()?.type === 'custom';
  const own = style.ownStyle();
  // `none` stays in the catalog, where `templateName` looks it up for projects without a public
  // style, but it can't be offered here because `save` refuses it.
  const entries = style.catalog.entries().filter(entry => entry.id !== 'none');
  return (
    <div class="scroll" id="studioStylePanel" data-initial-style={initial || undefined}>
      {welcome}
      <header class="bar">
        <h2>作品画风</h2>
        <p class="hint one-line">选择全项目画风，人物、场景、道具与分镜保持一致。</p>
        <LoadPublished style={style} />
        <Button kind="quiet" icon="refresh-cw" busy={style.catalog.loading()} disabled={style.locked()} onClick={style.refresh}>
          刷新画风库
        </Button>
        {ratio}
      </header>
      <StatusLine status={style.status()} />
      <ul class="styles">
        {entries.map(entry => (
          <PresetCard key={entry.id} style={style} entry={entry} />
        ))}
        <li>
          <button
            type="button"
            class="style custom"
            aria-pressed={custom}
            aria-haspopup="dialog"
            disabled={style.locked()}
            onClick={style.openCustom}
          >
            <span class="viewfinder frame">＋{custom && <span class="tag">已选</span>}</span>
            <b>自定义画风</b>
            <span class="hint one-line">{own?.type === 'custom' ? `我的「${own.name}」` : '填写自己的风格与分类要求'}</span>
          </button>
        </li>
      </ul>
      <p class="current-style">
        当前画风：<b>{style.chosenName() ?? '尚未选择'}</b>
      </p>
    </div>
  );
}
