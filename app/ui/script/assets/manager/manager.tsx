// The row above the cards. It selects assets, removes them from the episode, deletes them from the series, and adds new ones. The
// script and the files of pictures and voices stay as they are.
import './manager.css';
import type { ComponentChildren, VNode } from 'preact';
import { Button } from '../../../kit/design/button.tsx';
import { changeDraft } from '../../../kit/draft-change.ts';
import type { Scope } from '../../../kit/scope.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { extractionLabel } from '../extraction/core.ts';
import { type AssetHost, assetsInView, requireDraft } from '../host.ts';
import { createAddDialog } from './add-dialog.tsx';
import { type AssetDeletionPlan, assetDeletionPlan, deleteProjectAssets } from './deletion.ts';
import { createCatalogWork } from './work.ts';

/**
 * With 15 assets, the note names the first 12 and ends with 等. The counts in the text still cover
 * all 15.
 */
const MAX_NAMED = 12;

/**
 * The versions that come along are found by subtraction: one selected base with one version gives
 * 2 - 1 = 1. If both were selected, the result is 0 and the sentence is left out. This needs every
 * selected id to exist in the catalog, or the number comes out too low.
 */
function confirmDeletion({ assets, chapters, shots }: AssetDeletionPlan, selected: number): Promise<boolean> {
  const dependents = assets.length - selected;
  const names = assets.slice(0, MAX_NAMED).map(assetLabel).join('、');
  return siteConfirm({
    variant: 'danger',
    title: `删除 ${assets.length} 项全剧资产？`,
    description: [
      `将从全剧删除所选资产记录，并移除 ${chapters.length} 个章节中的出场关联。`,
      dependents > 0 ? `包含依赖基础资产的 ${dependents} 个换装／状态版本。` : '',
      '剧本、分镜正文、已生成任务、素材库和本地文件保留。',
    ].join(''),
    note: [
      `${names}${assets.length > MAX_NAMED ? ' 等' : ''}。`,
      shots.length ? `${shots.length} 个手动绑定的分镜需重新选择资产。` : '',
      '删除后可点击“提取资产”重新提取，同名新资产不会自动沿用此次删除的图片和音色。',
    ].join(''),
    confirmText: '删除全剧资产',
  });
}

/**
 * The selection lives in this closure and is shared by the row, the cards and the picture actions.
 * Changes to it go through select, which redraws the host, while visible prunes it. Deleting and
 * removing run through the shared work object, so they can't overlap with a change from the add
 * dialog.
 */
export function createStudioAssetManager(host: AssetHost) {
  // The callback refers to adding before that constant exists. This works because it is called
  // only when a change fails, and by then the next line has run.
  const work = createCatalogWork(host, status => adding.tell(status));
  const adding = createAddDialog(host, work);
  let selected = new Set<string>();
  let selecting = false;
  /** The account, draft, episode and filter in which the selection was made. */
  let selectionScope = '';

  const wholeSeries = () => host.view.assetScope === 'all';
  const filterName = () => (host.view.filter === 'all' ? '全部资产' : extractionLabel(host.view.filter));

  /** Returns the assets that are shown, and deselects all others. */
  function visible(): StudioAsset[] {
    const { filter } = host.view;
    const assets = assetsInView(host).filter(asset => filter === 'all' || asset.kind === filter);
    // In the series view the episode is left out of the scope, so switching episodes there keeps
    // the selection. In the episode view the same switch clears it.
    const scope = JSON.stringify([host.owner(), host.draft()?.id, wholeSeries() ? 'all' : host.episode()?.id, filter]);
    // Without this reset, an asset that is shown in both the old and the new view would stay
    // selected and could be removed in a place where the user never picked it.
    if (scope !== selectionScope) {
      selectionScope = scope;
      selecting = false;
      selected.clear();
    }
    selected = new Set(assets.map(asset => asset.id).filter(id => selected.has(id)));
    return assets;
  }

  // The ids are copied, so the current set can be passed in to change only the mode. Calls are
  // ignored while a change is running or the host is blocked.
  function select(ids: Iterable<string>, mode = selecting): void {
    if (work.locked()) return;
    selected = new Set(ids);
    selecting = mode;
    host.render();
  }

  // The plan for the dialog is only a preview. The deletion builds its own plan from the draft as
  // it is after the user has confirmed.
  async function deleteFromSeries(snapshot: Scope, ids: Set<string>): Promise<void> {
    const plan = assetDeletionPlan(requireDraft(host), ids);
    if (!plan.assets.length || !(await confirmDeletion(plan, ids.size))) return;
    // The user may have switched draft, episode or view while the dialog was open, so the check
    // made before it is repeated.
    work.check(snapshot);
    const deleted = deleteProjectAssets(requireDraft(host), ids);
    // The draft has already been changed by the line above. That is why the change passed here is
    // empty and only the rollback and the save matter.
    await changeDraft([deleted.rollback], () => undefined, host.save);
    // Reached only after a successful save. After a failure the selection stays, so the user can
    // try again.
    selected.clear();
    selecting = false;
    host.message(`已删除 ${deleted.assets.length} 项全剧资产。剧本和分镜保留，可点击“提取资产”重新提取。`);
  }

  async function removeFromEpisode(snapshot: Scope, ids: Set<string>): Promise<void> {
    // A function, because the list must be read again after the dialog instead of being kept from
    // before it.
    const shown = () => work.episode().assets ?? [];
    const count = shown().filter(asset => ids.has(asset.id)).length;
    if (!count) return;
    const confirmed = await siteConfirm({
      variant: 'danger',
      title: `移除本章出场 ${count} 项资产？`,
      description:
        '仅移除本章出场关系，全剧资产及其他章节不受影响。图片、音色、本地文件和历史任务保留；本章已手动绑定这些资产的分镜需重新选择。',
      confirmText: '移除本章出场',
    });
    if (!confirmed) return;
    work.check(snapshot);
    // Passes the assets that remain, not the ones to remove. The catalog keeps all of them.
    await work.setAssets(shown().filter(asset => !ids.has(asset.id)));
    selected.clear();
    host.message(`已从当前集移除 ${count} 项资产，已有图片文件保留。`);
  }

  async function remove(): Promise<void> {
    if (!selected.size) return host.message('请先勾选要删除的资产。');
    // The ids are copied because visible can clear or replace the selection on any redraw while
    // the save or the dialog is pending.
    const [snapshot, ids] = [work.snapshot(), new Set(selected)];
    await work.run(snapshot, () => (wholeSeries() ? deleteFromSeries : removeFromEpisode)(snapshot, ids));
  }

  function ManagerRow({ filters, children }: { filters: ComponentChildren; children: ComponentChildren }): VNode {
    // Must come first: it prunes the selection that the count and the buttons below read.
    const assets = visible();
    const quiet = { kind: 'quiet', size: 's', disabled: work.locked() } as const;
    return (
      <div class="row manager">
        {filters}
        <p class="hint one-line number" role="status">
          {`${wholeSeries() ? '全剧 · ' : ''}${filterName()} ${assets.length} 项 · 已选 ${selected.size} 项`}
        </p>
        <Button {...quiet} aria-pressed={selecting} onClick={() => select(selected, !selecting)}>
          {selecting ? '完成选择' : '选择资产'}
        </Button>
        {selecting && (
          <Button {...quiet} onClick={() => select(assets.map(asset => asset.id))}>
            全选当前分类
          </Button>
        )}
        {selected.size > 0 && (
          <>
            <Button {...quiet} onClick={() => select([])}>
              取消选择
            </Button>
            <Button {...quiet} class="removes" onClick={remove}>
              {wholeSeries() ? '删除全剧资产' : '移除本章出场'}
            </Button>
          </>
        )}
        {!wholeSeries() && (
          <Button {...quiet} aria-haspopup="dialog" onClick={() => host.attempt(() => adding.open())}>
            ＋ 关联／新建资产
          </Button>
        )}
        {children}
      </div>
    );
  }

  return {
    ManagerRow,
    /** The assets that the picture actions apply to: the selected ones, or all that are shown if none is selected. */
    targets: (): StudioAsset[] => visible().filter(asset => !selected.size || selected.has(asset.id)),
    // Reads the selection as it was last pruned and doesn't prune it itself, unlike targets.
    label(): string {
      if (selected.size) return `所选 ${selected.size} 项`;
      return wholeSeries() ? '全剧当前分类' : filterName();
    },
    selecting: () => selecting,
    isSelected: (asset: StudioAsset) => selected.has(asset.id),
    toggle: ({ id }: StudioAsset) => select(selected.has(id) ? [...selected].filter(other => other !== id) : [...selected, id]),
    openVersion: (base: StudioAsset) => host.attempt(() => adding.open(base)),
    // Lets a changed scope clear the selection without waiting for the row to be drawn. With
    // nothing selected and the mode off, there is nothing to reset.
    update(): void {
      if (selecting || selected.size) visible();
      adding.update();
    },
    unsaved: adding.unsaved,
    close: adding.close,
  };
}
