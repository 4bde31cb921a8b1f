// Starts and stops tasks. At most one task of each scope runs. A task's plan in the draft records how the task ended. A plan that
// is still "running" when the page opens was cut off, and is resumed.
import { isAssetKind } from '../../../../rules/asset-kinds.ts';
import { messageOf } from '../../../../rules/failure.ts';
import { isStop } from '../../../kit/durable-request.ts';
import { failureText } from '../../../kit/request.ts';
import type { RunScope, StudioRunPlan } from '../../core/types.ts';
import type { StudioTask, TaskScope } from '../contract.ts';
import { extractionTitle, isAssetScope, type StudioSession } from '../session.ts';
import { abortStudioRequests } from './work-queue.ts';

const LABELS: Partial<Record<TaskScope, string>> = { adaptation: 'Davedu创作 · 网文转剧本', episodes: 'Davedu创作 · 分集核对' };

function show(session: StudioSession, task: StudioTask): void {
  if (session.closed) return;
  if (task.scope === 'episodes' || task.scope === 'adaptation')
    session.host.status(task.text, task.error, task.scope === 'episodes');
  if (task === session.currentTask()) session.showActivity(task);
  session.render();
}

function createTask(session: StudioSession, scope: TaskScope): StudioTask {
  const named = scope.split(':')[1];
  const assetKind = isAssetKind(named) ? named : undefined;
  const task: StudioTask = {
    scope,
    assetKind,
    active: true,
    stop: false,
    halt: false,
    aborter: new AbortController(),
    state: 'running',
    label: isAssetScope(scope) ? extractionTitle(assetKind) : (LABELS[scope] ?? 'Davedu创作 · 分镜制作'),
    badge: '正在准备',
    text: '正在准备当前任务…',
    error: false,
    message(text, error = false) {
      Object.assign(task, { text, error }, error && { state: 'error', badge: '需要处理' });
      show(session, task);
    },
    progress(label, done, total) {
      if (task.state !== 'running') return;
      if (!isAssetScope(scope)) task.label = label;
      task.badge = `已完成 ${done} / ${total} ${scope === 'shots' && label.includes('描述') ? '镜' : '批'}`;
      show(session, task);
    },
  };
  return task;
}

function markStopped(task: StudioTask): void {
  Object.assign(task, { stop: true, state: 'stopped', badge: '已停止等待' });
  abortStudioRequests(task);
}

export async function startTask(
  session: StudioSession,
  work: (task: StudioTask) => Promise<void>,
  scope: TaskScope,
): Promise<StudioTask | undefined> {
  const { host } = session;
  if (session.blocked() || session.tasks.get(scope)?.active) return undefined;
  const task = createTask(session, scope);
  session.tasks.set(scope, task);
  if (isAssetScope(scope)) session.lastAssetTask = task;
  show(session, task);
  try {
    host.guard();
    await host.flush();
    await work(task);
  } catch (error) {
    if (isStop(error)) markStopped(task);
    task.message(isStop(error) ? '已停止等待；原请求已保留，可主动继续查询。' : failureText(error), !isStop(error));
  }
  task.active = false;
  if (task.state === 'running') Object.assign(task, { state: 'finished', badge: '本次处理结束' });
  // The task has reported nothing, for example because the user declined its first question.
  if (task.text === '正在准备当前任务…') task.text = '';
  if (task.plan && !session.closed) {
    task.plan.state = task.error ? 'error' : task.stop ? 'stopped' : 'finished';
    await savePlan(session, task);
  }
  show(session, task);
  return task;
}

async function savePlan(session: StudioSession, task: StudioTask): Promise<boolean> {
  try {
    await session.host.save();
    return true;
  } catch (error) {
    task.message(messageOf(error), true);
    return false;
  }
}

/** Saves what the task is about to do, before its first request. */
export async function checkpoint(
  session: StudioSession,
  task: StudioTask,
  plan: Omit<StudioRunPlan, 'state'>,
): Promise<StudioRunPlan> {
  const draft = session.openDraft();
  const runs = { ...draft.studioRuns };
  task.plan = { ...structuredClone(plan), state: 'running' };
  runs[task.scope as RunScope] = task.plan;
  // Older versions kept the plan of every kind under one key.
  if (task.assetKind && runs.assets?.assetKind === task.assetKind) delete runs.assets;
  draft.studioRuns = runs;
  await session.host.save();
  return task.plan;
}

/** Called by the button "停止等待". Stops the task on screen. */
export async function stopCurrentTask(session: StudioSession): Promise<void> {
  if (session.allExtraction) session.allExtraction.stop = true;
  const task = session.currentTask();
  if (!task?.active) return;
  markStopped(task);
  if (task.plan) {
    task.plan.state = 'stopped';
    if (!(await savePlan(session, task))) return;
  }
  task.message('已停止等待；未确认请求保留，继续时查询原编号。');
}

export function stopAdaptation(session: StudioSession): void {
  const task = session.tasks.get('adaptation');
  if (!task) return;
  markStopped(task);
  task.message('已停止等待；已提交的原请求保留，尚未提交的准备已取消。');
}

/** Doesn't save the draft, because writing it may be forbidden by now. */
export function stopAllTasks(session: StudioSession): void {
  if (session.allExtraction) session.allExtraction.stop = true;
  for (const task of session.tasks.values()) {
    task.stop = true;
    abortStudioRequests(task);
  }
}
