// Finished videos for other pages: lists those of a project, downloads them, and saves new ones in the project's library.
import { Failure } from '../../../rules/failure.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { cut } from '../../../rules/text.ts';
import type { SavedVideo, WorkflowVideoJob, WorkflowVideoRun } from '../../../rules/workflow/video-run.ts';
import type { ProjectVideo, WorkflowVideoService } from '../../kit/contracts/video.ts';
import { localMode } from '../../kit/desktop.ts';
import { isVersionedContent } from '../../kit/media/continuity-media.ts';
import { readStoredTaskEntries } from '../tasks/entries.ts';
import { historySync } from '../tasks/history-sync.ts';
import { taskList } from '../tasks/state.ts';
import { whileSignedIn, ownedRequest, ownerHeader, ready, refused, waitWhile } from './account.ts';
import { readAsset } from './runs.ts';

/**
 * Both module-level limits and the steps below work on one account: each public function first
 * waits for ready(owner), and later requests are tied to that same owner.
 */
type Service = WorkflowVideoService;

const RESULTS = '/api/desktop-local/project-results';
/** Tasks in one of these states are listed as videos of the project. */
const FINISHED = new Set(['succeed', 'succeeded', 'success', 'completed']);
const RESTORE_MS = 15_000;
const DOWNLOAD_MS = 180_000;
const READ_BACK_MS = 30_000;
const ASK_AGAIN_MS = 5_000;

/**
 * Merges the stored entries with the tasks in memory and lists the finished ones, one per
 * parentTaskId. The status is tested after merging, so a stored success is left out if the task in
 * memory has another state.
 */
export const projectVideos: Service['projectVideos'] = async (owner, projectId) => {
  await ready(owner);
  const stored = () => readStoredTaskEntries().filter(entry => entry.projectId === projectId);
  // Stored entries are read afresh on each check. While no restore generation is set, the list
  // counts as restored once each stored entry that isn't localOnly has a task in memory that is no
  // longer restorePending.
  const isRestoring = () => {
    if (typeof historySync.serverHistoryRestoreGeneration === 'number') return true;
    const restored = new Set(taskList.tasks.filter(task => !task.restorePending).map(task => task.parentTaskId));
    return stored().some(entry => !entry.localOnly && !restored.has(entry.parentTaskId));
  };
  await whileSignedIn(owner, waitWhile(isRestoring, RESTORE_MS));
  const tasks = [...stored(), ...taskList.tasks.filter(task => task.projectId === projectId)];
  // A later pair replaces an earlier one with the same key, so memory wins over storage. Tasks
  // without a parentTaskId share the key '' and are dropped by the filter.
  const latest = new Map(tasks.map(task => [task.parentTaskId ?? '', task]));
  return [...latest]
    .filter(([id, task]) => id && FINISHED.has(task.status))
    .map(
      ([id, task]): ProjectVideo => ({
        id,
        name: cut(task.prompt, 2000) || '项目视频',
        taskNo: String(task.taskNo),
        projectId,
        localVideoUrl: savedVideoUrl(task),
      }),
    );
};

export const downloadCanvas: Service['downloadCanvas'] = async (taskId, { owner }) => {
  await ready(owner);
  // The time limit runs from here and covers the body as well as the headers, since the signal
  // also aborts reading the blob.
  const options = { headers: ownerHeader(owner), signal: AbortSignal.timeout(DOWNLOAD_MS) };
  const reply = await whileSignedIn(owner, fetch(`/api/user/tasks/${encodeURIComponent(taskId)}/content`, options));
  if (!reply.ok) throw refused('视频暂时无法下载，正在重试', reply.status);
  const video = await whileSignedIn(owner, reply.blob());
  // A successful status doesn't prove that a video came: an empty body, or one of another type
  // such as JSON, is refused with 502.
  if (!video.size || !video.type.startsWith('video/')) throw refused('视频文件尚未就绪', 502);
  return video;
};

/**
 * Reads a saved asset back and accepts it only as a video of the run's project with a versioned
 * address. A missing asset fails the first comparison.
 */
async function projectVideo({ owner, projectId }: WorkflowVideoRun, id: string): Promise<SavedVideo> {
  const asset = await readAsset(owner, id);
  if (asset?.projectId !== projectId || asset.kind !== 'video' || !isVersionedContent(asset.dataUrl))
    throw refused('项目视频保存校验失败', 502);
  return { id: asset.id, version: asset.version ?? 1, dataUrl: asset.dataUrl, name: asset.name, mimeType: asset.mimeType ?? '' };
}

/** The desktop program saves the video once it knows the project. Throws until the video is saved, and the caller tries again. */
async function archiveLocally(job: WorkflowVideoJob, run: WorkflowVideoRun): Promise<SavedVideo> {
  const { owner, projectId } = run;
  const { results } = await ownedRequest(owner, `${RESULTS}?projectId=${encodeURIComponent(projectId)}`);
  const row = (Array.isArray(results) ? results.map(objectOf) : []).find(({ taskId }) => taskId === job.taskId);
  if (row?.state === 'saved') return { ...(await projectVideo(run, stringOf(row.assetId))), localSaved: true };
  // Binding is requested only if the project has no row for this task. Even then the function goes
  // on to throw, and a later call finds the row.
  if (!row) await ownedRequest(owner, RESULTS, { action: 'bind', taskId: job.taskId, projectId, requestKey: job.request?.key });
  throw new Failure(stringOf(row?.error) || '正在保存视频到项目文件夹', { status: 503, retryAfterMs: ASK_AGAIN_MS });
}

async function isReadable(address: string): Promise<boolean> {
  const signal = AbortSignal.timeout(READ_BACK_MS);
  const reply = await fetch(address, { headers: { Range: 'bytes=0-63' }, cache: 'no-store', signal });
  // Reading one chunk is enough. Cancelling then ends the transfer even if the server ignores the
  // range and sends the whole video.
  const reader = reply.body?.getReader();
  const first = await reader?.read();
  await reader?.cancel();
  return reply.ok && Boolean(first?.value?.length);
}

async function archiveInCloud(job: WorkflowVideoJob, run: WorkflowVideoRun): Promise<SavedVideo> {
  // The id depends only on the run and the job, so a repeated attempt names the same asset: run r
  // and job j give wf-video-r-j.
  const { asset } = await ownedRequest(run.owner, '/api/library/assets?storage=cloud', {
    id: `wf-video-${run.id}-${job.id}`,
    projectId: run.projectId,
    kind: 'video',
    name: `${cut(run.projectName, 80)} · 第 ${job.index} 段`,
    prompt: job.prompt,
    taskId: job.taskId,
  });
  const video = await projectVideo(run, stringOf(objectOf(asset).id));
  // A failed or timed-out read counts as unreadable, so it ends in the same 502 refusal as an
  // empty reply.
  const readBack = isReadable(video.dataUrl).catch(() => false);
  if (!(await whileSignedIn(run.owner, readBack))) throw refused('视频文件暂时无法回读，稍后继续保存确认', 502);
  return video;
}

export const archive: Service['archive'] = async (job, run) => {
  await ready(run.owner);
  return localMode() ? archiveLocally(job, run) : archiveInCloud(job, run);
};
