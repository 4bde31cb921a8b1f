// Backup, restore and clearing of the whole draft. None of them may lose the id of a paid request.
import { Failure } from '../../../rules/failure.ts';
import { checkProject } from '../../kit/assets/project-exchange.tsx';
import { downloadSkillText } from '../../kit/media/save-text.ts';
import type { NovelScriptDraft } from '../core/types.ts';
import { BACKUP_LIMIT, type Backup, parseNovelBackup, writeNovelBackup } from '../draft/backup.ts';
import type { RestorePoint } from '../draft/document.ts';
import { clearedDraft, emptyDraft, hasPending } from '../draft/draft.ts';
import type { Models } from './models.ts';
import type { ScriptPage } from './page.ts';

const NOT_RESTORABLE = '备份已导出，但超过恢复上限，此文件无法再导入。请保留本机恢复点。';

export function createWholeDraft(page: ScriptPage, models: Models) {
  const backupOf = (draft: NovelScriptDraft) => writeNovelBackup(draft, page.owner, page.projectId);

  // The file is downloaded in either case. If it is too large to be restored, the user sees an
  // error in place of `started`.
  function download(name: string, { text, restorable }: Backup, started: string): void {
    downloadSkillText({ name, content: text });
    page.status(restorable ? started : NOT_RESTORABLE, !restorable);
  }

  // Fields that the stored draft lacks are filled from an empty one, and stored values win. The
  // result is in backup form, so that downloading and restoring a point share it.
  async function readPoint(point: RestorePoint): Promise<Backup> {
    const value = await page.guard().doc.readRestorePoint(point.key);
    page.guard();
    return backupOf({ ...emptyDraft(), ...value });
  }

  async function readFile(file: File): Promise<NovelScriptDraft> {
    // The size is checked before the file is loaded into memory. The ending may be in capitals.
    if (file.size > BACKUP_LIMIT || !/\.(?:md|json)$/i.test(file.name))
      throw new Failure('请选择不超过 64 MB 的完整草稿 JSON / Markdown 备份');
    const bytes = await file.arrayBuffer();
    let text: string;
    try {
      // With `fatal`, bytes that aren't UTF-8 throw. By default the decoder would put replacement
      // characters in their place, and damaged text could get into the draft.
      text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    } catch {
      throw new Failure('备份文件不是 UTF-8 文本，请选择导出的原文件');
    }
    return parseNovelBackup(text, page.owner, page.projectId);
  }

  // Shared by files and restore points, which differ only in `read`. The order matters: open
  // changes are saved and pending requests ruled out before the backup is read, and the user is
  // asked only once it has been parsed. Up to that question the draft is not replaced, so a bad
  // backup costs nothing.
  async function restoreFrom(read: () => Promise<NovelScriptDraft>): Promise<void> {
    if (models.loading()) return;
    const before = page.draft;
    await page.exclusive(async () => {
      page.status('正在读取并核对草稿备份…');
      const { draft } = page.guard();
      await page.flush();
      if (hasPending(draft)) throw new Failure('当前草稿还有待确认请求，请先查询原请求后再恢复备份');
      const restored = await read();
      page.guard();
      const agreed = await window.siteConfirm?.({
        variant: 'notice',
        title: '恢复这份完整草稿？',
        description:
          '将恢复原文、提示词、大纲、剧本及请求记录。当前版本会先保存在草稿管理的恢复列表中；不会覆盖项目素材，也不会自动提交生成。',
        confirmText: '保留当前版本并恢复',
      });
      // Without `siteConfirm` on the window, `agreed` is undefined and counts as a no.
      if (!agreed) return page.status('');
      restored.splitMode ??= 'length';
      // The old draft is passed along as a separate copy, made before the replacement starts, so
      // later changes to the object can't reach it.
      await page.replace(restored, structuredClone(draft));
      page.saveIndicator = '草稿已保存到本机';
      page.status(
        hasPending(restored)
          ? '完整草稿已恢复，待确认请求及原编号保留，请主动查询。'
          : '完整草稿已恢复；恢复前版本已保留，没有提交生成。',
      );
    });
    // Compares identity. After a refusal the page still holds the same object, and the models
    // needn't be loaded again.
    if (page.draft !== before) void models.load();
  }

  async function clear(): Promise<void> {
    if (models.loading()) return;
    await page.exclusive(async () => {
      const { draft } = page.guard();
      await page.flush();
      const agreed = await window.siteConfirm?.({
        title: '清空整个项目的剧本？',
        description:
          '将清空当前项目的原文、作品名称、全部剧集、分镜和剧本内资产记录，不只是当前一集。制作设置、已存入资产库的素材和本地文件保留。请先导出仍需要的剧本或分镜；如有待确认请求，会连同旧稿保留在本机恢复备份中。',
        confirmText: '清空项目剧本',
      });
      if (!agreed) return;
      // Unlike a restore, clearing is allowed while requests are pending. The old draft with their
      // ids is then handed over as a copy. Without pending requests no copy is kept.
      const kept = hasPending(draft) ? structuredClone(draft) : undefined;
      await page.replace(clearedDraft(draft), kept);
      page.status(kept ? '本次制作已清空，可以导入下一份；旧请求已保留在本机恢复备份中。' : '本次制作已清空，可以导入下一份。');
    });
  }

  return {
    clear,
    // A draft that has only a name or settings still counts as empty.
    isEmpty: ({ source, episodes, outline, outlineBatch }: NovelScriptDraft) =>
      !source && !episodes.length && !outline && !outlineBatch,
    /** Also works after a conflict or a failed save, when a backup is needed most. */
    exportBackup: () =>
      page.attempt(() => {
        if (page.dead || !page.draft) throw new Failure('请先登录');
        checkProject(page.owner, page.projectId);
        const started = '已发起完整草稿备份下载，包含原文、结果、历史稿与原请求编号。';
        download(`${page.draft.name || '网文'}-完整草稿备份`, backupOf(page.draft), started);
      }),
    restoreFile: (file: File) => restoreFrom(() => readFile(file)),
    // The point takes the same way as a file, through backup text and the parser, which is told by
    // its last argument where the text comes from.
    restorePoint: (point: RestorePoint) =>
      restoreFrom(async () => parseNovelBackup((await readPoint(point)).text, page.owner, page.projectId, 'restore-point')),
    downloadPoint: (point: RestorePoint) =>
      page.attempt(async () =>
        download(`${point.name}-恢复前备份`, await readPoint(point), '已发起下载，完成情况以下载提示为准。'),
      ),
  };
}
