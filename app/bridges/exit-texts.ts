/** The texts of the question before exit. If the page can't ask it, a system dialog does. */
export const EXIT_TEXTS = {
  title: '要退出Rezove DA 吗？',
  description: '退出后，本地剪辑和未提交任务会停止。',
  note: '已提交的云端任务会继续运行，下次打开可以从当前位置继续创作。',
  continue: '继续创作',
  minimize: '最小化',
  exit: '退出软件',
} as const;

export const REFRESH_TEXTS = {
  title: '刷新当前工作台？',
  description: '刷新会中断本地剪辑和未提交的任务，请确认当前操作已完成。',
  note: '已提交的云端生成任务会继续运行。',
  cancel: '继续创作',
  accept: '确认刷新',
} as const;

export const HANG_TEXTS = {
  title: '页面暂时没有响应',
  description: '可以继续等待。已提交的云端任务会继续运行，视频仍会自动保存。',
  wait: '继续等待',
} as const;
