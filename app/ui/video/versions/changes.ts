// Chooses the main video and deletes versions, one change at a time. A deletion first moves the file to the recycle bin and then
// removes the record. If only the first step worked, the user is told so, and the next try does the second.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { stringOf } from '../../../rules/records.ts';
import { announceLibraryChange } from '../../kit/assets/library-signal.ts';
import { desktop } from '../../kit/desktop.ts';
import { request } from '../../kit/request.ts';
import { owner as currentOwner, project as currentProject } from '../../kit/scope.ts';
import { checkTrash, type FileAction, quoted, SAVED_FILES, trash, type TrashCheck, unreachableNote } from '../../kit/trash.ts';
import { batchIdOf } from '../tasks/batch-references.ts';
import { persistTaskList } from '../tasks/entries.ts';
import { hasEnded, type LocalResult, type VideoTaskRecord } from '../tasks/record.ts';
import { removeSingleProjectTask } from '../tasks/removal.ts';
import { readShotsOfOtherPages } from '../tasks/restore.ts';
import { taskList } from '../tasks/state.ts';
import { hasFailed, versionId } from './groups.ts';
import { actOnFiles, pollSavedVideos, READ_MS, RESULTS } from './save-state.ts';

const WITH_FILE = new Set(['saved', 'missing']);
const WITHOUT_FILE = new Set(['discarded', 'expired', 'generation_failed']);

/** `moving` is the version whose file is being moved to the recycle bin. No player may have this file open. */
export const deletion: { busy: boolean; moving: VideoTaskRecord | null } = { busy: false, moving: null };

const isLeftBehind = (task: VideoTaskRecord): boolean =>
  task.status === 'queued' && batchIdOf(task) !== '' && window.DaveduBatchRunner?.waitingStatus(task).isLeftBehind === true;

/**
 * A video that is only in the cloud's history can't be deleted: the desktop program doesn't know it and can't confirm the
 * deletion.
 */
export const isDeletable = (task: VideoTaskRecord): boolean =>
  desktop.files()?.runtimeReady === true &&
  (isLeftBehind(task) || (hasEnded(task) && (hasFailed(task) || Boolean(task.localId || task.localResult))));

export function chooseMainVersion(chosen: VideoTaskRecord, versions: readonly VideoTaskRecord[]): void {
  if (deletion.busy) return;
  for (const task of versions) task.selectedVersionId = versionId(chosen);
  const isStored = persistTaskList();
  taskList.changed();
  if (!isStored) throw new Failure('主视频选择未能保存到本机，请重试');
}

/**
 * Returns what the desktop program has saved of the version. The result is empty for a failed or waiting task that the desktop
 * program doesn't know.
 */
async function readRow(task: VideoTaskRecord, owner: string): Promise<LocalResult> {
  const isWaiting = () => task.status === 'queued';
  if (isWaiting()) {
    await readShotsOfOtherPages();
    // Another page has sent the task. The user wanted to delete a waiting card, not a paid video.
    if (!isWaiting()) throw new Failure('任务状态已变化，请重新确认删除');
  }
  const path = `${RESULTS}?projectId=${encodeURIComponent(task.projectId)}`;
  type Reply = { ok?: boolean; owner?: string; results?: LocalResult[] };
  const reply = await request<Reply>(path, { owner, timeoutMs: READ_MS }).catch(() => null);
  if (!reply?.ok || reply.owner !== owner) throw new Failure('无法核对本地视频，请稍后重试');
  const row = reply.results?.find(
    ({ taskId, projectId }) => taskId && taskId === task.parentTaskId && projectId === task.projectId,
  );
  if (!row && !hasFailed(task) && !isWaiting()) throw new Failure('尚未取得本地保存状态，请稍后重试');
  if (row && !WITH_FILE.has(row.state ?? '') && !WITHOUT_FILE.has(row.state ?? ''))
    throw new Failure('视频仍在生成或保存中，完成后再删除');
  return row ?? {};
}

const signatureOf = ({ id, assetId, state }: LocalResult) => [id, assetId, state].map(stringOf).join('\n');

async function confirmDeletion(number: unknown, check: TrashCheck | undefined): Promise<boolean> {
  const users = check?.projects ?? [];
  const hasFile = check?.unreachable === 0;
  const agreed = await window.siteConfirm?.({
    variant: 'danger',
    title: `删除${number ? `视频 ${number}` : '当前视频'}？`,
    description: hasFile
      ? '本地视频将移入系统回收站，并从“任务与作品”移除此版本。同组其他版本及其提示词、账务记录保留。'
      : '从“任务与作品”移除此版本的记录，其他版本和账务记录保留。',
    note:
      (check ? unreachableNote(check) : '') +
      (users.length ? `该视频被${quoted(users)}引用，删除后相关素材可能无法使用。` : '') +
      (hasFile ? '剪映等外部工程若使用了这个文件，将无法继续读取它。' : ''),
    confirmText: users.length ? '仍然删除' : '确认删除',
  });
  return agreed === true;
}

/** Returns false if there was no file. */
async function recycle(task: VideoTaskRecord, assetId: string, send: FileAction, check: TrashCheck): Promise<boolean> {
  deletion.moving = task;
  taskList.changed();
  const { deleted, withoutFile, failed } = await trash(send, [assetId], check);
  if (!deleted.includes(assetId)) throw new Failure(failed.find(({ id }) => id === assetId)?.error || '文件未删除，请重试');
  task.localResult = { ...task.localResult, state: 'discarded', assetId: '', localVideoUrl: '' };
  if (task.videoUrl === task.localVideoUrl) task.videoUrl = '';
  task.localVideoUrl = '';
  announceLibraryChange();
  return !withoutFile.length;
}

export async function deleteVersion(task: VideoTaskRecord): Promise<void> {
  if (deletion.busy) return;
  deletion.busy = true;
  taskList.changed();
  const owner = stringOf(currentOwner());
  const guard = () => {
    if (!owner || owner !== currentOwner() || currentProject() !== task.projectId || !taskList.tasks.includes(task))
      throw new Failure('账号、项目或视频已变化，请重新选择');
  };
  const send: FileAction = body => {
    guard();
    return actOnFiles(SAVED_FILES, body);
  };
  let isRecycled = false;
  try {
    guard();
    const row = await readRow(task, owner);
    const assetId = WITH_FILE.has(row.state ?? '') ? stringOf(row.assetId) : '';
    const check = assetId ? await checkTrash(send, [assetId]) : undefined;
    guard();
    if (!(await confirmDeletion(row.workNo || task.taskNoLabel || task.taskNo, check))) return;
    guard();
    if (signatureOf(await readRow(task, owner)) !== signatureOf(row)) throw new Failure('视频保存状态已变化，请重新确认删除');
    if (check) isRecycled = await recycle(task, assetId, send, check);
    guard();
    await removeSingleProjectTask(task);
  } catch (error) {
    if (owner !== currentOwner()) return;
    await pollSavedVideos(true);
    void window.siteConfirm?.({
      variant: 'notice',
      alertOnly: true,
      confirmText: '知道了',
      title: isRecycled ? '视频已移入回收站，记录未移除' : '删除未完成',
      description: messageOf(error),
      note: isRecycled
        ? '任务记录暂时保留，可再次点击“删除”重试。该视频不会自动保存回来。'
        : '文件或记录未完成删除，请核对后重试。',
    });
  } finally {
    deletion.busy = false;
    deletion.moving = null;
    taskList.changed();
  }
}
