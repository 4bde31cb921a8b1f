// Imports a storyboard from the script workbench as the project's new batch. The storyboard is passed directly, or found in an
// inbox in the key-value store. The old batch is kept as a copy, and the new one doesn't start automatically.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isObject, objectOf, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { validateStyleRef } from '../../../rules/studio-styles.ts';
import { cut, isFilled } from '../../../rules/text.ts';
import type { StudioBatchPayload, StudioBatchShot } from '../../kit/contracts/batch.ts';
import { capture } from '../../kit/scope.ts';
import { siteAlert, siteConfirm } from '../../kit/site-dialogs.tsx';
import { stored } from '../../kit/stored.ts';
import { signedInName } from '../account/state.ts';
import type { PageAsset } from '../assets/state.ts';
import type { VoiceRoles } from '../planning/binding-plan.ts';
import { batchMediaType, hasSavedMedia } from '../planning/shot-plan.ts';
import { currentGenerationProjectId } from '../project.ts';
import { framesAreShown } from './on-screen.ts';
import { type BatchRecord, type BatchShot, emptyBatchDraft, hasContent } from './records/batch.ts';
import { archiveBatch, stopOtherBatches } from './records/store.ts';
import type { BatchSession } from './session.ts';
import { MAX_CHARACTERS } from './splitting/document.ts';

const MAX_SHOTS = 2_000;
const LONGEST_SHOT = 10_000;
const LONGEST_TITLE = 160;
const LONGEST_ROLE = 100;

type Library = ReadonlyMap<unknown, PageAsset>;

function checkPayload(value: unknown): asserts value is StudioBatchPayload {
  const { id, owner, projectId, shots } = objectOf(value);
  if (typeof id !== 'string' || !id || !owner || owner !== signedInName() || projectId !== currentGenerationProjectId()) {
    throw new Failure('分镜导入不属于当前账号或项目');
  }
  const isShot = (shot: unknown): shot is StudioBatchShot =>
    isObject(shot) && isFilled(shot.text, LONGEST_SHOT) && typeof shot.title === 'string' && Array.isArray(shot.selection);
  if (!Array.isArray(shots) || !shots.length || shots.length > MAX_SHOTS || !shots.every(isShot))
    throw new Failure('剧本分镜格式无效');
  if (shots.reduce((sum, { text }) => sum + text.length, 0) > MAX_CHARACTERS) throw new Failure('分镜超过 50 万字，请按集导入');
}

function shotOf({ title, text, styleRef, selection, automatic }: StudioBatchShot, library: Library): BatchShot {
  if (styleRef) validateStyleRef(styleRef);
  return {
    id: crypto.randomUUID(),
    title: cut(title, LONGEST_TITLE),
    text,
    ...(styleRef && { styleRef: { id: styleRef.id, version: styleRef.version } }),
    // An empty selection binds no assets. Without a selection, assets are matched by the shot's text.
    ...(automatic !== true && {
      selection: selection.map(objectOf).map(({ assetId, name }) => {
        const asset = library.get(assetId);
        if (!asset || asset.name !== name || !hasSavedMedia(asset)) throw new Failure(`素材已变化或未就绪：${stringOf(name)}`);
        return { assetId: asset.id, name: asset.name };
      }),
    }),
  };
}

function voiceRolesOf(roles: unknown, library: Library): VoiceRoles {
  const entries = Object.entries(objectOf(roles)).map(([id, role]) => {
    const voice = library.get(id);
    if (!voice || batchMediaType(voice) !== 'audio' || !isFilled(role, LONGEST_ROLE)) throw new Failure('音色角色关联无效');
    return [id, role];
  });
  return Object.fromEntries(entries);
}

function batchFromStudio(payload: StudioBatchPayload, previous: BatchRecord, assets: readonly PageAsset[]): BatchRecord {
  const library = new Map(assets.map(asset => [asset.id, asset]));
  const shots = payload.shots.map(shot => shotOf(shot, library));
  return {
    ...emptyBatchDraft(previous),
    voiceRoles: voiceRolesOf(payload.voiceRoles, library),
    studioTransferId: payload.id,
    ratio: stringOf(payload.ratio),
    source: JSON.stringify(shots.map(({ title, text }) => ({ title, text }))),
    fileLabel: stringOf(payload.name) || '剧本分镜',
    shots,
  };
}

/** Removes white space and the braces of references. The composer may change these although the user hasn't edited the text. */
const wording = (text: string) => text.replace(/[\s{}]/g, '');

/** The shots' texts as they came from the script workbench. None if a document was uploaded after that. */
function deliveredTexts({ studioTransferId, source }: BatchRecord): string[] {
  try {
    const shots: unknown = studioTransferId && JSON.parse(source);
    return Array.isArray(shots) ? shots.map(shot => stringOf(objectOf(shot).text)) : [];
  } catch {
    return [];
  }
}

/** The numbers of the shots that the user has reworded in the batch and that would lose the new wording in the import. */
function rewordedShots(batch: BatchRecord, payload: StudioBatchPayload): number[] {
  const delivered = deliveredTexts(batch);
  const coming = new Set(payload.shots.map(({ text }) => wording(text)));
  return batch.shots.flatMap(({ text, original }, index) => {
    const before = original?.text ?? delivered[index];
    return before && wording(before) !== wording(text) && !coming.has(wording(text)) ? [index + 1] : [];
  });
}

interface ImportHost {
  open(): Promise<void>;
  isOpen(): boolean;
  isRunning(batch: BatchRecord): boolean;
}

export class StudioImport {
  /** True while a storyboard from the store is being imported. */
  receiving = false;

  constructor(
    private readonly session: BatchSession,
    private readonly host: ImportHost,
  ) {}

  async importStudio(payload: unknown): Promise<void> {
    const { session, host } = this;
    const scope = capture(signedInName, currentGenerationProjectId);
    checkPayload(payload);
    await host.open();
    if (!scope.current() || session.busy || !session.current) throw new Failure('批量工作台正在处理或项目已变化');
    const batch = session.newest();
    if (batch.studioTransferId === payload.id) return;
    if (host.isRunning(batch)) throw new Failure('请先暂停当前批次，再接收剧本分镜');
    const reworded = rewordedShots(batch, payload).join('、');
    const loss = reworded && `第 ${reworded} 镜的文字在批量制作中改过，导入后换成剧本工作台的内容，需要保留的请先复制。`;
    const question = {
      variant: 'notice',
      title: '接收剧本分镜？',
      description: `当前批次将保留为备份，已提交任务保持原状态；新批次不会自动开始。${loss}`,
      confirmText: '保存原批次并导入',
    } as const;
    if (hasContent(batch) && !(await siteConfirm(question))) throw new Failure('已取消导入，原批次保持');
    if (session.busy || session.current !== batch) throw new Failure('项目或批次状态已变化');

    await session.whileBusy(async () => {
      await session.reloadAssets(scope.current);
      scope.guard('项目已变化');
      const next = batchFromStudio(payload, batch, session.plans.library);
      session.sync();
      if (hasContent(batch)) archiveBatch(batch);
      stopOtherBatches(next);
      session.replace(next);
      session.say(`已导入 ${next.shots.length} 镜及对应资产。点击运行选择模型并开始批量。`);
    });
  }

  // ---- The inbox

  private readonly inbox = () => stored(storedKeys.studioBatchTransfer(signedInName(), currentGenerationProjectId()));
  private readonly retryCopy = () => stored(storedKeys.studioBatchRetry(signedInName(), currentGenerationProjectId()));

  get hasRetryCopy(): boolean {
    return this.retryCopy().get() !== '';
  }

  private async receive(text: string, after: { success(): void; failure(error: unknown): unknown }): Promise<void> {
    this.receiving = true;
    this.session.changed();
    try {
      await this.importStudio(JSON.parse(text));
      after.success();
    } catch (error) {
      await after.failure(error);
    } finally {
      this.receiving = false;
      this.session.changed();
    }
  }

  /**
   * Imports the storyboard from the inbox if the page is visible. A storyboard that the workbench writes during the import stays
   * for the next call.
   */
  async pollInbox(): Promise<void> {
    if (this.receiving || this.session.busy || !signedInName() || !currentGenerationProjectId()) return;
    const [inbox, retryCopy] = [this.inbox(), this.retryCopy()];
    const text = inbox.get();
    if (!text || !framesAreShown()) return;
    await this.receive(text, {
      success: () => inbox.get() === text && inbox.remove(),
      failure: async error => {
        if (this.host.isOpen()) this.session.fail(error);
        else await siteAlert(messageOf(error));
        if (inbox.get() !== text) return;
        // Empty the inbox first: the store may not have room for two copies.
        inbox.remove();
        if (!retryCopy.set(text)) inbox.set(text);
      },
    });
  }

  /** Called by the button "重新接收剧本分镜". */
  async receiveAgain(): Promise<void> {
    const copy = this.retryCopy();
    const text = copy.get();
    if (!text || this.receiving) return;
    await this.receive(text, { success: () => copy.get() === text && copy.remove(), failure: error => this.session.fail(error) });
  }
}
