// The dialog in which the user decides which results of an extraction enter the project.
import './review.css';
import type { VNode } from 'preact';
import { ASSET_KINDS } from '../../../../rules/asset-kinds.ts';
import { Failure } from '../../../../rules/failure.ts';
import { united } from '../../../../rules/script/asset-identity.ts';
import { createActions } from '../../../kit/action.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { mergedStudioAssets, studioStale } from '../../core/batches.ts';
import { assetTransaction, EPISODE_ASSET_LIMIT } from '../../core/catalog.ts';
import type { AssetKind, AssetReview, NovelScriptDraft, StudioAsset, StudioBatch, StudioEpisode } from '../../core/types.ts';
import type { AssetFilter } from '../../studio/contract.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { assetBatches, assetBatchFor, extractionKind, extractionLabel } from '../extraction/core.ts';
import { type AssetHost, requireDraft } from '../host.ts';
import { DialogHead, failed, panelDialog, type Status, StatusLine } from '../parts.tsx';
import { CandidateRow } from './row.tsx';
import { prepareReviewedAssets, reviewAssetRows } from './rules.ts';

/**
 * Shown when a review opens, and again after each successful edit, where it replaces an earlier
 * error.
 */
const ADVICE: Status = {
  text: '同一资产复用已有版本；换装、受伤、破损等请新建命名版本，不覆盖旧图。同名不同身份请选择独立资产。每章最多关联 300 个版本。',
};
const CHANGED = '账号、剧本或提取结果已变化，请重新打开确认';

/** The extraction under review. The answers of a finished batch never change, so its candidates are merged only once. */
interface Snapshot {
  owner: string;
  /**
   * Compared by identity: if the host replaces the draft by another object, the review is refused
   * even if the content is equal.
   */
  draft: NovelScriptDraft;
  episode: StudioEpisode;
  batch: StudioBatch;
  candidates: StudioAsset[];
}

/**
 * The default is a new object that isn't stored in the batch. Changes must therefore be assigned
 * to the batch and not made on the returned value.
 */
const reviewOf = (batch: StudioBatch): AssetReview => batch.assetReview ?? { confirmed: false, selectedIds: [] };

/** Puts the selection into the catalog and the episode, or skips it. Returns the number of saved assets. */
function applyReview({ draft, episode, batch }: Snapshot, skip: boolean): number {
  // Runs before anything is written, so an undecided candidate or a missing version name stops the
  // save with the episode's list and the review untouched.
  const result = skip ? undefined : prepareReviewedAssets(episode, draft, batch);
  if (result) {
    if (!result.count) throw new Failure('请先选择需要添加的资产');
    episode.assets = result.assets;
    // Adds the new quotes to those the episode already had. A reference without new quotes is kept
    // as it is.
    episode.assetRefs = episode.assetRefs?.map(ref => {
      const quotes = result.evidence?.get(ref.assetId);
      return quotes ? { assetId: ref.assetId, evidence: united(ref.evidence, quotes) } : ref;
    });
  }
  const review = reviewOf(batch);
  // Makes the reviewed episode the current one. It may be another one, because the dialog can
  // switch between episodes.
  draft.selected = draft.episodes.indexOf(episode);
  // The resolved choices come last, so they win over the stored ones. Skipping adds none, but
  // still confirms the review. The selection is emptied in both cases, so a reopened review starts
  // with nothing selected.
  batch.assetReview = { ...review, choices: { ...review.choices, ...result?.resolved }, confirmed: true, selectedIds: [] };
  return result?.count ?? 0;
}

/**
 * Opening a review takes a snapshot of the owner, draft, episode and batch. Edits and saves first
 * check that the snapshot still holds, and the view runs the same check to disable its buttons.
 * Selections, choices and version names are stored in the batch, while the filter and the status
 * last only as long as the dialog shows that episode.
 */
export function createStudioAssetReview(host: AssetHost) {
  let snapshot: Snapshot | undefined;
  /** The kind that the dialog was opened for. If undefined, it shows the kind that is selected in the extraction settings. */
  let reviewKind: AssetKind | undefined;
  let filter: AssetFilter = 'all';
  let status = ADVICE;
  // Never reset. Once closed, this review can't be opened again, and its check fails.
  let disposed = false;

  const commits = createActions({
    onChange(busy) {
      host.busy(busy);
      host.render();
    },
    // The error is shown twice: as a message of the host and in the status line of the dialog.
    report(error) {
      status = failed(error);
      host.message(status.text, true);
    },
  });
  const locked = () => commits.busy || host.blocked();
  // The view is called on each drawing with the current snapshot, so switching episodes only needs
  // a new snapshot and a redraw.
  const dialog = panelDialog(() => snapshot && view(snapshot), {
    id: 'studioAssetReview',
    label: '资产提取 · 确认结果',
    class: 'wide asset-review',
    // Choices are stored with each edit, so leaving the dialog loses none of them. Only a running
    // save has to be reported.
    busy: () => commits.busy,
    unsaved: false,
    onClose() {
      reviewKind = undefined;
      host.render();
    },
  });

  // Depends on the kind that the dialog was opened for, so reviewable and pending can change their
  // results when that kind is set or cleared.
  const batchOf = (episode: StudioEpisode) => assetBatchFor(episode, reviewKind ?? extractionKind(host.draft()?.studio));
  // An extraction that is still running has no complete batch and isn't offered yet.
  const isReviewable = (episode: StudioEpisode) => !!batchOf(episode)?.complete && !!batchOf(episode)?.assetReview;
  const reviewable = () => host.draft()?.episodes.filter(isReviewable) ?? [];
  const pending = () => reviewable().filter(episode => !batchOf(episode)?.assetReview?.confirmed);

  // Throws if the snapshot no longer holds, and otherwise returns it. Identity is checked before
  // staleness, because a batch that has left the draft can't be compared with it in a meaningful
  // way.
  function check(): Snapshot {
    host.guard();
    if (disposed || !snapshot) throw new Failure(CHANGED);
    const { owner, draft, episode, batch } = snapshot;
    // A new extraction can replace the batch while the episode stays, so both memberships are
    // checked.
    const inDraft = draft.episodes.includes(episode) && assetBatches(episode).includes(batch);
    if (owner !== host.owner() || draft !== host.draft() || !inDraft) throw new Failure(CHANGED);
    if (!batch.complete || studioStale(batch, episode, draft)) throw new Failure('剧本或画风设置已变化，请重新提取后确认');
    return snapshot;
  }

  // Also switches the episode inside the open dialog, where opening only redraws. Without a batch
  // nothing happens, and the previous snapshot stays.
  function show(episode: StudioEpisode | undefined): void {
    const batch = episode && batchOf(episode);
    if (!batch) return;
    snapshot = { owner: host.owner(), draft: requireDraft(host), episode, batch, candidates: mergedStudioAssets(batch) };
    filter = 'all';
    status = ADVICE;
    dialog.open();
  }

  // Prefers the given episode if it is pending, then the first pending one, and looks at confirmed
  // reviews only when none is pending. With episodes 2 and 3 pending, a call from 5 opens 2 and a
  // call from 3 opens 3. Returns false if the dialog is already open, the host is locked or there
  // is nothing to review.
  function open(episode = host.episode(), kind?: AssetKind): boolean {
    if (disposed || locked() || dialog.isOpen) return false;
    host.guard();
    // Must be set before the lists below are built, because they look up batches by this kind.
    reviewKind = kind;
    const preferred = (episodes: StudioEpisode[]) => episodes.find(known => known === episode) ?? episodes[0];
    show(preferred(pending()) ?? preferred(reviewable()));
    // If no dialog appeared, its close handler won't run, so the kind is cleared here.
    if (!dialog.isOpen) reviewKind = undefined;
    return dialog.isOpen;
  }

  // The new review is built and checked first and assigned only inside the save callback. A
  // refused edit therefore leaves the batch unchanged and shows its error in the dialog instead of
  // throwing.
  function edit(change: (review: AssetReview) => Partial<AssetReview>, save = host.edit): void {
    if (locked()) return;
    try {
      const { batch } = check();
      const next = { ...reviewOf(batch), ...change(reviewOf(batch)) };
      // Refuses the whole edit instead of cutting it short: with 299 selected, adding 2 more
      // leaves the 299.
      if (next.selectedIds.length > EPISODE_ASSET_LIMIT) throw new Failure('一次最多选择 300 项');
      status = ADVICE;
      save(() => {
        batch.assetReview = next;
      });
    } catch (error) {
      status = failed(error);
    }
    dialog.redraw();
  }

  const select = (ids: string[], selected: boolean) =>
    edit(({ selectedIds }) => ({
      selectedIds: selected ? united(selectedIds, ids) : selectedIds.filter(id => !ids.includes(id)),
    }));
  // Making a choice also selects the candidate. At the limit, a choice for an unselected candidate
  // is refused together with the selection.
  const choose = (id: string, choice: string) =>
    edit(({ choices, selectedIds }) => ({ choices: { ...choices, [id]: choice }, selectedIds: united(selectedIds, [id]) }));
  // Typing goes through another host method than the other edits, and doesn't select the
  // candidate.
  const nameVersion = (id: string, name: string) =>
    edit(({ versionNames }) => ({ versionNames: { ...versionNames, [id]: name } }), host.type);

  async function commit(skip: boolean): Promise<void> {
    if (locked()) return;
    await commits.run(async () => {
      // Comes before the check, because the draft or the account can change while waiting for it.
      await host.flush();
      const reviewed = check();
      const { draft, episode, batch } = reviewed;
      // Covers everything that applying the review writes: the catalog and the episode, the review
      // itself, and the current episode of the draft.
      const undos = [assetTransaction(draft, episode), remember(batch, 'assetReview'), remember(draft, 'selected')];
      const count = await changeDraft(undos, () => applyReview(reviewed, skip), host.save);
      // The user may have moved on during the save. The saved change then stays, but the dialog
      // isn't finished and no success message appears.
      check();
      dialog.finish();
      host.message(skip ? '已跳过本次添加，可从“查看提取结果”重新选择。' : `已保存 ${count} 项资产，可在下方生图或上传本地图。`);
    });
  }

  // Turns the exception into a status, because the view must be drawn even when the review can no
  // longer be saved.
  function obstacle(): Status | undefined {
    try {
      check();
      return undefined;
    } catch (error) {
      return failed(error);
    }
  }

  function view({ draft, episode, batch, candidates }: Snapshot): VNode {
    const review = reviewOf(batch);
    const selected = new Set(review.selectedIds);
    // Passing the candidates from the snapshot avoids merging the answers again on each redraw.
    const rows = reviewAssetRows(episode, batch, draft, candidates);
    const rowsOf = (kind: AssetFilter) => rows.filter(row => kind === 'all' || row.asset.kind === kind);
    // Rows that were already added are left out, so selecting all can't pick them a second time.
    const selectable = rowsOf(filter)
      .filter(row => !row.added)
      .map(row => row.asset.id);
    // The length check is needed because every returns true for an empty list, and the button
    // would then offer to deselect nothing.
    const allSelected = selectable.length > 0 && selectable.every(id => selected.has(id));
    // Counts across all kinds, because saving ignores the filter. With 3 selected in one kind and
    // 2 in another, the button says 5 under either filter.
    const count = rows.filter(row => !row.added && selected.has(row.asset.id)).length;
    const episodes = reviewable();
    const refusal = obstacle();
    const disabled = locked();
    // Blocks selecting all, skipping and saving. The filter and the choice of episode depend only
    // on the lock, so the user can still move to an episode that isn't refused.
    const refused = disabled || !!refusal;
    return (
      <>
        <DialogHead
          title={`${extractionLabel(batch.assetKind)}提取 · 确认结果`}
          hint="全剧共用资产；本章记录出场。复用版本保留已有图片和音色。"
          closeLabel="关闭确认结果"
          disabled={commits.busy}
          onClose={dialog.close}
        />
        <div class="row review-tools">
          {episodes.length > 1 && (
            <span class="scope">
              <span class="label">分集</span>
              <Choice
                label="确认哪一集资产"
                value={episode.id}
                options={episodes.map(known => ({
                  value: known.id,
                  label: `${known.title} · ${batchOf(known)?.assetReview?.confirmed ? '已确认' : '待确认'}`,
                }))}
                disabled={disabled}
                onChange={id => show(episodes.find(known => known.id === id))}
              />
            </span>
          )}
          <Filter
            label="提取资产类型"
            value={filter}
            choices={(['all', ...ASSET_KINDS] as const).map(value => ({
              value,
              label: `${value === 'all' ? '全部' : extractionLabel(value)} ${rowsOf(value).length}`,
              disabled,
            }))}
            onChange={value => {
              // The filter isn't part of the draft, so a redraw of the dialog is enough and
              // nothing is saved.
              filter = value;
              dialog.redraw();
            }}
          />
          <p class="hint one-line number end">
            {`共提取 ${rows.length} 项 · 已添加 ${rows.filter(row => row.added).length} 项 · 本次选中 ${count} 项`}
          </p>
          <Button kind="quiet" size="s" disabled={refused || !selectable.length} onClick={() => select(selectable, !allSelected)}>
            {allSelected ? '取消当前分类全选' : '全选当前分类'}
          </Button>
        </div>
        <ul class="review-rows">
          {rowsOf(filter).map(row => (
            <CandidateRow
              key={row.asset.id}
              row={row}
              selected={selected.has(row.asset.id)}
              versionName={review.versionNames?.[row.asset.id] ?? ''}
              disabled={disabled}
              onSelect={value => select([row.asset.id], value)}
              onChoose={choice => choose(row.asset.id, choice)}
              onName={name => nameVersion(row.asset.id, name)}
            />
          ))}
          {!rowsOf(filter).length && <li class="list-empty">此分类没有提取结果。</li>}
        </ul>
        <footer>
          <StatusLine status={refusal ?? status} />
          <Button disabled={refused} onClick={() => commit(true)}>
            跳过本次
          </Button>
          <Button kind="primary" disabled={refused || !count} onClick={() => commit(false)}>
            {`保存 ${count} 项，去生图`}
          </Button>
        </footer>
      </>
    );
  }

  // Absent until an extraction can be reviewed. The click calls open without arguments, so the
  // event isn't taken for an episode.
  function ReviewButton(): VNode | null {
    if (!reviewable().length) return null;
    const waiting = pending().length;
    return (
      <Button id="studioReviewAssets" kind="quiet" size="s" disabled={locked()} onClick={() => host.attempt(() => open())}>
        {waiting ? `确认提取结果（${waiting} 集）` : '查看提取结果'}
      </Button>
    );
  }

  return {
    ReviewButton,
    open,
    pending,
    update: dialog.redraw,
    // The flag is set first. A save that is still running then stops at its second check and shows
    // no success message.
    close() {
      disposed = true;
      dialog.finish();
    },
  };
}
