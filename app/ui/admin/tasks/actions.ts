// How an operator changes a task: by ending it with a refund, or by deleting its record.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { number } from '../frame/parts.tsx';
import { request, statusOf } from '../frame/request.ts';
import type { TaskMonitor } from './monitor.ts';
import { type AdminTaskRow, taskElapsed, taskSelectionId } from './rows.ts';

/**
 * Both actions ask the operator first, send one request under the task's own path and then reload
 * the monitor's list, so the table shows the server's state instead of a local guess. If the
 * operator declines or the request fails, the monitor stays as it was, and an error goes to the
 * caller.
 */
const pathOf = (row: AdminTaskRow) => `/api/admin/tasks/${encodeURIComponent(taskSelectionId(row))}`;

export async function terminateAdminTask(monitor: TaskMonitor, row: AdminTaskRow): Promise<void> {
  const confirmed = await siteConfirm({
    variant: 'notice',
    title: '终止任务并退回积分？',
    description: `任务：${taskSelectionId(row)}\n已等待 ${taskElapsed(row)}。确认后结束本站任务，并按实际扣款自动退回原个人或工作室钱包；未扣款任务不产生退款。`,
    note: '上游接口不一定支持取消，可能继续计算并产生上游费用。终止后不再交付该任务的视频，且无法恢复。',
    confirmText: '终止并退款',
    cancelText: '继续等待',
  });
  if (!confirmed) return;
  const { terminated, refundedAmount } = await request(`${pathOf(row)}/terminate`, { method: 'POST' }).catch((error: unknown) => {
    // A 405 or one of these messages is taken as a server without the terminate route, which gets
    // its own text. Other errors pass through unchanged.
    const unknownPath = statusOf(error) === 405 || /不支持的后台接口|Not Found/i.test(messageOf(error));
    throw unknownPath ? new Failure('当前云端尚未提供终止退款接口，需要发布新版服务后使用。') : error;
  });
  if (terminated !== true) throw new Failure('服务未确认终止退款，请刷新列表核对后重试。');
  await monitor.loadTasks();
  await siteConfirm({
    variant: 'notice',
    alertOnly: true,
    title: '任务已终止',
    description:
      Number(refundedAmount) > 0 ? `已退回 ${number(refundedAmount)} 积分到原扣款钱包。` : '该任务没有需要退回的扣款。',
    note: '任务记录已保留，可查看终止原因和退款状态。',
    confirmText: '知道了',
  });
}

export async function deleteAdminTask(monitor: TaskMonitor, row: AdminTaskRow): Promise<void> {
  if (!(await siteConfirm(`确定删除任务“${taskSelectionId(row)}”的历史记录？此操作不可恢复，也不会停止上游任务。`))) return;
  await request(pathOf(row), { method: 'DELETE' });
  monitor.taskSelection.delete(taskSelectionId(row));
  // Deleting the last row shown on page 3 would leave that page empty, so page 2 is loaded. Page 1
  // stays.
  if (monitor.rows.length === 1 && monitor.tasksPage > 1) monitor.tasksPage -= 1;
  await monitor.loadTasks();
}
