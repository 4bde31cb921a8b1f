// The extraction of a script's assets, batch by batch. The id of each request is saved before the request is sent. If the answer
// is lost, it can be read by that id, without paying again. A request is sent again only when the user clicks.
import { isAssetKind } from '../../../rules/asset-kinds.ts';
import { Failure } from '../../../rules/failure.ts';
import { objectOf } from '../../../rules/records.ts';
import { extractionFailure } from '../../../rules/script/extraction-failure.ts';
import { type IncomingAsset, mergeAssets, type ScriptChunk, splitScript } from '../../../rules/script/script-chunks.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { EXTRACT_PATH, RESUBMIT_LABEL, readStudioRequest } from '../../kit/durable-request.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import {
  currentRequest,
  type ExtractionBatchRequest,
  type ExtractionWork,
  isPending,
  isResumable,
  newWork,
  onlyReadsBack,
} from './draft.ts';
import { type ExtractionModels, requestFor } from './models.ts';
import type { Ticket, Workspace } from './workspace.ts';

/**
 * Each run splits work.text again with these numbers and continues at the saved work.index. If
 * either number changes while an extraction is unfinished, the same index points at different
 * text, so parts of the script can be skipped or read twice.
 */
const BATCH = { characters: 3500, overlap: 400 };
/**
 * Only the newest candidates go along with a request. With 450 candidates, slice(-300) sends
 * numbers 151 to 450.
 */
const KNOWN_ASSETS = 300;

/**
 * Checks one entry of the answer before it is merged. A single entry that fails makes extract
 * refuse the whole answer.
 */
function isFoundAsset(value: unknown): value is IncomingAsset {
  const { kind, name, evidence } = objectOf(value);
  return isAssetKind(kind) && typeof name === 'string' && Array.isArray(evidence);
}

/**
 * Progress lives in the draft's work, not in this object. All methods change that same work in
 * place, because workspace.save writes whatever the draft holds at that moment. A failed batch
 * ends the run through an exception, which start turns into a status message by way of
 * workspace.attempt.
 */
export class ExtractionRuns {
  constructor(
    private readonly workspace: Workspace,
    private readonly models: ExtractionModels,
  ) {}

  /** The text of the main button. */
  get label(): string {
    const { draft, busy } = this.workspace;
    const request = isResumable(draft) ? currentRequest(draft) : undefined;
    if (busy) return '正在处理…';
    // This is tested before the models, so that a request still waiting for its answer can be
    // looked up even when the model service is outdated.
    if (request && !request.retryable && !request.resubmit) return '查询原任务';
    if (this.models.isOutdated) return '检查解析服务更新';
    if (request?.resubmit) return RESUBMIT_LABEL;
    // Only a retryable request gets this far: the two earlier tests have returned for one without
    // either flag and for one marked resubmit.
    if (request) return request.failure ? '重试本批' : '查询原任务';
    if (isResumable(draft)) return '继续提取';
    return draft.assets.length ? '重新提取资产' : '推理提取资产';
  }

  get canStart(): boolean {
    const { workspace, models } = this;
    const { draft } = workspace;
    if (workspace.locked) return false;
    // A pending batch is enough by itself. Models, text and kinds matter only when there is
    // something new to send.
    return isPending(draft) || (!models.state.loading && models.isUsable && draft.text.trim() !== '' && draft.kinds.length > 0);
  }

  /**
   * Only sets a flag, which run reads before each batch. The batch under way still finishes, and
   * its assets are kept.
   */
  stop(): void {
    this.workspace.stopAsked = true;
    this.workspace.say('本批完成后停止，提取进度会保留。');
  }

  async start(): Promise<void> {
    const { workspace, models } = this;
    if (workspace.busy || workspace.editingBlocked) return;
    await workspace.attempt(async ticket => {
      ticket.guard();
      // Decided once and handed down, because openRequest later resets the flags of the request.
      const readBack = onlyReadsBack(workspace.draft);
      if (!readBack && !(models.isUsable && workspace.draft.kinds.length))
        throw new Failure('请选择推理模型并至少选择一种资产类型');
      // Nothing has been awaited since the click, so a second click already finds busy set and
      // returns.
      workspace.busy = true;
      // Leaving a draft or a conflict sets this flag too. Without the reset, run would stop before
      // its first batch.
      workspace.stopAsked = false;
      workspace.redraw();
      try {
        if (!readBack && !(await models.confirmSettings(ticket))) return;
        const work = readBack || isResumable(workspace.draft) ? workspace.draft.work : await this.startExtraction(ticket);
        if (work) await this.run(ticket, work, readBack);
      } finally {
        // No redraw is needed here, since attempt redraws after the action has ended.
        workspace.busy = false;
      }
    });
  }

  private async startExtraction({ guard }: Ticket): Promise<ExtractionWork | null> {
    const { draft } = this.workspace;
    const question = '重新推理完成后将替换当前资产清单和已编辑提示词，已生成图片不受影响。是否继续？';
    if (draft.assets.length && !(await siteConfirm(question))) return null;
    // The user may have changed the project while the question was open. The captured draft must
    // not be changed then.
    guard();
    if (draft.work) {
      // The earlier extraction goes into the history without its copy of the script, so the stored
      // draft doesn't grow by a whole script each time.
      const { text: _, ...earlier } = draft.work;
      draft.history = [...(draft.history ?? []), earlier];
    }
    // Not saved yet: run saves it together with the number of batches.
    draft.work = newWork(draft);
    return draft.work;
  }

  private async run(ticket: Ticket, work: ExtractionWork, readBack: boolean): Promise<void> {
    const { workspace } = this;
    const batches = splitScript(work.text, BATCH.characters, BATCH.overlap, { maxCharacters: Infinity });
    work.total = batches.length;
    workspace.save();
    // With index 4 of 7, a normal run takes batches 4, 5 and 6, and a read-back only batch 4. The
    // slice is made once, so the index that extract raises doesn't shift the loop.
    for (const batch of batches.slice(work.index, readBack ? work.index + 1 : undefined)) {
      if (workspace.stopAsked) break;
      await this.extract(ticket, work, batch, readBack);
    }
    // Leaving the draft also ends the loop. The guard then throws, so the closed draft's result
    // isn't written over the one now open.
    ticket.guard();
    if (work.index < work.total) return workspace.say('已停止后续批次，可点击继续提取。');
    // The assets are a copy, so later edits to them don't reach the candidates. If saving fails,
    // replace puts back the draft in which the work isn't done.
    workspace.replace({ ...workspace.draft, work: { ...work, done: true }, assets: structuredClone(work.candidates) });
    workspace.show(workspace.filter);
    workspace.say(`提取完成，共 ${work.candidates.length} 项。请核对原文和提示词，选好后用于生图。`);
  }

  /**
   * Marks the current batch as pending and returns its request. The batch keeps its request id, because a new id could be charged
   * again. It gets a new id only if its last request has certainly failed.
   */
  private openRequest(work: ExtractionWork, readBack: boolean): ExtractionBatchRequest {
    const last = work.requests[work.index];
    const isReplaced = last?.retryable && !readBack;
    if (isReplaced) work.history = [...(work.history ?? []), { ...last, batch: work.index }];
    // A request that is kept also keeps its model and known assets, so a repeat under the same id
    // has the same contents, even if another model has been chosen since.
    const identity = (!isReplaced && last) || {
      modelId: this.models.settings?.modelId,
      requestId: crypto.randomUUID(),
      knownAssets: work.candidates.slice(-KNOWN_ASSETS).map(({ name, kind }) => ({ name, kind })),
    };
    // Both flags false mean that the answer is still awaited, and the label reads them that way.
    const request = { ...identity, retryable: false, resubmit: false };
    work.requests = [...work.requests.slice(0, work.index), request];
    work.error = '';
    return request;
  }

  private async extract(ticket: Ticket, work: ExtractionWork, batch: ScriptChunk, readBack: boolean): Promise<void> {
    const { workspace } = this;
    const save = () => workspace.save();
    ticket.guard();
    // The named fields are the ones that openRequest assigns. Keep the two in step.
    const record = await changeDraft(
      [remember(work, 'requests', 'history', 'error')],
      () => this.openRequest(work, readBack),
      save,
    );
    workspace.say(`正在推理第 ${work.index + 1} / ${work.total} 批，已发现 ${work.candidates.length} 项资产…`);
    const request = requestFor(workspace, ticket);
    const { modelId, requestId, knownAssets } = record;
    try {
      const { assets } = await (readBack
        ? readStudioRequest({ request, requestId })
        : request(EXTRACT_PATH, { modelId, requestId, text: batch.text, knownAssets, ...work.options }));
      // Thrown inside the try, so a malformed answer is recorded on the request just like a failed
      // connection.
      if (!Array.isArray(assets) || !assets.every(isFoundAsset)) throw new Failure('推理请求失败');
      // Merges into a copy, so that candidates and index change in one step. An index that moved
      // alone would lose the batch's assets, and candidates that changed alone would be merged
      // again on the next run.
      const candidates = mergeAssets(structuredClone(work.candidates), assets, batch, work.text);
      await changeDraft(
        [remember(work, 'candidates', 'index')],
        () => Object.assign(work, { candidates, index: work.index + 1 }),
        save,
      );
    } catch (error) {
      // If the draft was closed or changed elsewhere, this throws and the batch stays pending.
      ticket.guard();
      const { code, retryable, resubmit, message } = extractionFailure(error, work, record);
      Object.assign(record, { retryable, resubmit, failure: code });
      work.error = message;
      save();
      throw new Failure(message);
    }
  }
}
