// Signing out closes every open page of the workspace.
import { eachFrame } from '../frames.ts';
import { siteConfirm } from '../site-dialogs.tsx';

/** A page refuses to be closed if that would lose something. The host page always refuses, so it isn't asked. */
const refusesToClose = (page: Window) =>
  page !== page.top && !page.dispatchEvent(new Event('beforeunload', { cancelable: true }));

function wouldLoseWork(): boolean {
  let loses = false;
  eachFrame(window.top ?? window, page => {
    loses ||= page.document.querySelector('[data-unsaved="true"]') !== null || refusesToClose(page);
  });
  return loses;
}

/** Asks before signing out only if an open page has unsaved changes or unfinished work. */
export const maySignOut = async (): Promise<boolean> =>
  !wouldLoseWork() ||
  siteConfirm({
    variant: 'notice',
    title: '退出登录？',
    description: '未保存的内容和未完成的操作会丢失。',
    note: '已提交的云端生成任务会继续运行。',
    cancelText: '继续创作',
    confirmText: '退出登录',
  });
