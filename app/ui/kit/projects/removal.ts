/**
 * Removes a project from the list. Its files stay, and tasks that were already sent continue. Running work doesn't prevent the
 * removal, but the question to the user then contains a warning.
 */
import { databases } from '../../../rules/databases.ts';
import { pageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { database } from '../database.ts';
import { localMode } from '../desktop.ts';
import { forgetImagesOfProject } from '../ordered-images.ts';
import { workspace } from '../page/frame-client.ts';
import { siteConfirm } from '../site-dialogs.tsx';
import { stored } from '../stored.ts';
import type { ProjectContext } from './context.ts';

/** A task with any other status counts as running, and the question before a removal warns about it. */
const FINISHED_TASK = new Set(['succeed', 'succeeded', 'completed', 'failed', 'submit_failed', 'cancelled', 'canceled']);
/**
 * Opposite default to `FINISHED_TASK`: a job state that isn't listed here counts as idle. The
 * state 'blocked' is judged separately, by whether the job has a `taskId`.
 */
const RUNNING_JOB = new Set(['preparing', 'submitting', 'processing', 'saving']);

const objects = (list: unknown): JsonObject[] => (Array.isArray(list) ? list.filter(isObject) : []);
/**
 * A job without a status counts as unfinished.
 */
const unfinished = (job: JsonObject) => job['status'] !== 'completed' && job['status'] !== 'failed';
/**
 * An absent or empty entry reads as an empty object. Malformed JSON throws a SyntaxError, which
 * `removeProject` reports as "couldn't be confirmed".
 */
const record = (key: string): JsonObject => objectOf(JSON.parse(stored(key).get() || '{}'));

/** The records of a database that another page may have made. Empty if the database doesn't exist. */
async function recordsOf(schema: (typeof databases)['creativeCanvas' | 'workflowVideo'], store: string): Promise<JsonObject[]> {
  const found = database<Record<string, JsonObject>>(schema);
  if (!(await found.exists())) return [];
  return found
    .run([store], 'readonly', tx => tx.all(store))
    .catch(error => {
      // The database can exist without this store, and then there are no records to find. Other
      // errors must reach the caller, or unreadable data would look like an idle project.
      if (error instanceof DOMException && error.name === 'NotFoundError') return [];
      throw error;
    });
}

function isChatRunning(owner: string, id: string): boolean {
  return objects(record(storedKeys.chatIndex(owner))['threads'])
    .filter(thread => thread['projectId'] === id)
    .some(thread => {
      // A chat has a record of its own under the thread's id. Threads of other kinds share one
      // assistant record per project.
      const chat = thread['documentKind'] === 'chat';
      const { pending, history } = record(
        chat ? storedKeys.chat(owner, String(thread['id'])) : storedKeys.workflowAssistant(owner, id),
      );
      return Boolean(pending) || objects(history).some(({ image }) => isObject(image) && unfinished(image));
    });
}

/** Throws if it finds running work of the project. The message names the first kind that was found. */
export async function checkProjectIdle(owner: string, id: string): Promise<void> {
  // `removeProject` cuts off the ending "，请完成后再删除。" with a regular expression, so the two texts
  // must change together. "这个项目还有任务正在生成，请完成后再删除。" becomes "这个项目还有任务正在生成。" in the question.
  const running = (what: string) => new Failure(`这个项目${what}，请完成后再删除。`);

  const tasks = window.DaveduProjectTasks?.all() ?? [];
  if (tasks.some(task => task['projectId'] === id && !FINISHED_TASK.has(String(task['status']))))
    throw running('还有任务正在生成');
  if (isChatRunning(owner, id)) throw running('的 AI 对话还有任务未完成');

  // Boards are matched by this encoded account scope, but runs further down by the plain owner.
  const scope = `account:${encodeURIComponent(owner)}`;
  const boards = await recordsOf(databases.creativeCanvas, 'boards');
  const drawing = boards.some(board => {
    const { projectId, imageJobs, videoJobs } = objectOf(board['document']);
    return board['scope'] === scope && projectId === id && [...objects(imageJobs), ...objects(videoJobs)].some(unfinished);
  });
  if (drawing) throw running('的画布还有任务未完成');

  const runs = await recordsOf(databases.workflowVideo, 'runs');
  // A blocked job counts only if it has a `taskId`. A run whose mode is 'running' counts even if
  // none of its jobs does.
  const working = ({ state, taskId }: JsonObject) => RUNNING_JOB.has(String(state)) || (state === 'blocked' && Boolean(taskId));
  const recording = runs.some(
    run => run['owner'] === owner && run['projectId'] === id && (run['mode'] === 'running' || objects(run['jobs']).some(working)),
  );
  if (recording) throw running('的剧本工作流还有视频正在处理');
}

/**
 * Asks the user, has the server remove the project, then updates the page. Nothing happens for an
 * unknown project, outside local mode, or while another removal is in progress.
 */
export async function removeProject(context: ProjectContext, id: string): Promise<void> {
  const project = context.find(id);
  if (!project || context.deleting || !localMode()) return;
  if (!context.can.safeProjectDeletion) return context.showError(new Failure('删除功能已更新，请重新打开开发版后使用。'));
  const { owner, revision } = context;
  // `context.revision` can change during each wait below. The result then belongs to an outdated
  // state and must not touch the page.
  const current = () => revision === context.revision;
  // Set before the first wait, so that a second call returns at the check above.
  context.deleting = id;
  context.error = '';
  context.draw();
  try {
    // The check never stops the removal. Its outcome becomes text: empty for an idle project, the
    // shortened message for a `Failure`, and a general warning for other errors.
    const warning = await checkProjectIdle(owner, id).then(
      () => '',
      error =>
        error instanceof Failure ? error.message.replace(/，请完成后再删除。?$/, '。') : '无法确认这个项目是否还有任务未完成。',
    );
    if (!current()) return;
    const agreed = await siteConfirm({
      variant: 'danger',
      title: `删除项目「${project.name}」？`,
      description: `${warning && `${warning}\n`}项目将从列表中移除。尚未提交的后续制作不会继续。`,
      note: '本地文件、已有草稿和素材引用会保留。已提交的云端任务继续运行，已绑定视频仍保存到原项目文件夹。',
      confirmText: warning ? '仍然删除' : '删除项目',
    });
    if (!agreed || !current()) return;
    if (!context.can.confirmedProjectDeletion) throw new Failure('确认删除功能已更新，请在当前任务结束后重新打开开发版。');
    await context.request(`/projects/${encodeURIComponent(id)}`, { method: 'DELETE', json: { keepPendingResults: true } });
    // Done even if the context has changed meanwhile, because the server has already removed the
    // project. It uses the owner from the start, not the current one.
    void forgetImagesOfProject(owner, id);
    if (!current()) return;
    context.drop(id);
    window.dispatchEvent(pageEvent('davedu:project-deleted', { projectId: id, owner }));
    workspace()?.removeProject(id);
  } catch (error) {
    if (current()) context.showError(error);
  } finally {
    context.deleting = '';
    context.draw();
  }
}
