// The assets that were found, each with its prompt and the lines of the script that it is based on.
import type { ComponentChildren, VNode } from 'preact';
import { ASSET_KINDS, ASSET_KIND_LABELS } from '../../../rules/asset-kinds.ts';
import { MAX_PROMPT } from '../../../rules/script/asset-prompts.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { Pager } from '../../kit/design/table.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { type ExtractedAsset, isExtracted } from './draft.ts';
import { assetPromptBody, imageAssetPrompt } from './prompts.ts';
import type { Workspace } from './workspace.ts';

/**
 * Sets both the number of pages and the slice of assets shown below, so the two always agree.
 */
const PAGE_SIZE = 8;

const Fold = ({ summary, children }: { summary: ComponentChildren; children: ComponentChildren }): VNode => (
  <details class="fold">
    <summary>
      <Icon name="chevron-right" />
      {summary}
    </summary>
    {children}
  </details>
);

function AssetCard({ workspace, asset }: { workspace: Workspace; asset: ExtractedAsset }): VNode {
  const { draft, locked } = workspace;
  // The prompt as sendSelected will build it: the asset's own text combined with the draft's style
  // and category prompts. It changes when any of these is edited.
  const full = imageAssetPrompt(asset, draft.style, draft.imagePrompts);
  // Writes the fields into the asset object of the draft, inside `workspace.edit`. Typing also
  // sets `promptEdited`, while ticking the box changes only `selected`.
  const change = (fields: Partial<ExtractedAsset>) => void workspace.edit(() => Object.assign(asset, fields));
  // The text field limits only the asset's own part. Together with the style and category prompts
  // the whole can still exceed MAX_PROMPT; the count then turns into an error, and sendSelected
  // refuses the asset.
  const length = (
    <span class={full.length > MAX_PROMPT ? 'hint number error' : 'hint number'}>
      {full.length} / {MAX_PROMPT} 字
    </span>
  );
  return (
    <li class="card">
      <div class="row">
        <Checkbox checked={asset.selected} disabled={locked} onChange={selected => change({ selected })}>
          <b>{asset.name}</b>
        </Checkbox>
        <span class="hint end">{ASSET_KIND_LABELS[asset.kind]}</span>
      </div>
      <p class="muted">{asset.description}</p>
      <Field label="单项提示词">
        <textarea
          class="input"
          rows={4}
          maxLength={MAX_PROMPT}
          disabled={locked}
          value={assetPromptBody(asset)}
          onInput={event => change({ prompt: event.currentTarget.value, promptEdited: true })}
        />
      </Field>
      <div>
        <Fold summary={<>查看完整生图提示词{length}</>}>
          <p class="hint">{full}</p>
        </Fold>
        <Fold summary={`剧本原文依据（${asset.evidence.length}）`}>
          {asset.evidence.map(({ quote, offset, line }) => (
            <p key={`${offset}:${quote}`} class="hint">
              第 {line} 行：{quote}
            </p>
          ))}
        </Fold>
      </div>
    </li>
  );
}

interface ListProps {
  workspace: Workspace;
  onEditPrompts(): void;
  onSend(): void;
}

/**
 * Keeps no state of its own: filter, page and selection come from the workspace, and everything
 * else is worked out anew at each drawing.
 */
export function AssetList({ workspace, onEditPrompts, onSend }: ListProps): VNode {
  const { draft, filter, locked } = workspace;
  // Serves both the list and the counts in the filter's labels, so a label's number matches what
  // its category shows.
  const of = (value: typeof filter) => draft.assets.filter(({ kind }) => value === 'all' || kind === value);
  const shown = of(filter);
  // Counts the whole draft, not just the current category, because the send button sends the whole
  // selection.
  const selected = draft.assets.filter(asset => asset.selected).length;
  // 17 assets make 3 pages, and an empty category makes 0.
  const pages = Math.ceil(shown.length / PAGE_SIZE);
  // The stored page can lie beyond the end once the list gets shorter: page 5 of 3 becomes 3. The
  // lower limit is applied last, so a category with 0 pages still gives page 1.
  const page = Math.max(1, Math.min(workspace.page, pages));
  const choices = (['all', ...ASSET_KINDS] as const).map(value => {
    const text = `${value === 'all' ? '全部' : ASSET_KIND_LABELS[value]} ${of(value).length}`;
    return {
      value,
      label: (
        <span role="img" aria-label={value === 'all' ? '全部资产' : `${text} 项`}>
          {text}
        </span>
      ),
    };
  });
  // Covers the whole category, including assets on its other pages. With 20 assets shown over
  // three pages, one tick selects all 20, and assets of other categories keep their state.
  const selectShown = (ticked: boolean) =>
    workspace.edit(() => {
      for (const asset of shown) asset.selected = ticked;
    });
  // The category's checkbox is clear if none of its assets is selected, ticked if all are, and
  // `mixed` in between, as with 3 of 8. There are two empty states: one for a draft without assets
  // and one for a category without any. The list's key contains filter and page, so a change of
  // either builds a new list instead of reusing the old elements.
  return (
    <section class="script-assets" aria-label="资产清单">
      <header class="head">
        <h2>资产清单</h2>
        <span class="muted number one-line">
          共 {draft.assets.length} 项 · 已选 {selected} 项
        </span>
        <Button class="end" disabled={locked} onClick={onEditPrompts}>
          生图提示词
        </Button>
        <Button
          id="imageScriptSend"
          kind="primary"
          title="每次最多送入 30 项"
          disabled={locked || !selected || !isExtracted(draft)}
          onClick={onSend}
        >
          {selected ? `所选用于生图（${selected}）` : '所选用于生图'}
        </Button>
      </header>
      <div class="row">
        <Filter label="资产分类" value={filter} choices={choices} onChange={value => workspace.show(value)} />
        <Checkbox
          class="end"
          checked={shown.some(asset => asset.selected) && (shown.every(asset => asset.selected) || 'mixed')}
          disabled={locked || !shown.length}
          onChange={ticked => void selectShown(ticked)}
        >
          全选当前分类
        </Checkbox>
      </div>
      {!draft.assets.length ? (
        <Blank title="让文字里的世界，有自己的模样">左侧上传剧本，提取后在这里核对人物、场景和道具。</Blank>
      ) : !shown.length ? (
        <Blank title="这个分类还没有资产">切换其他分类查看提取结果。</Blank>
      ) : (
        <ul key={`${filter}:${page}`}>
          {shown.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE).map(asset => (
            <AssetCard key={asset.id} workspace={workspace} asset={asset} />
          ))}
        </ul>
      )}
      <Pager page={page} pages={pages} onChange={next => workspace.show(filter, next)}>
        {pages ? `${page} / ${pages}` : ''}
      </Pager>
    </section>
  );
}
