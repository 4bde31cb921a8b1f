/*
 * Starts the balance monitor page: it draws the monitor into its root element, repeats its pass at
 * a fixed interval and clears it when the session ends.
 */
import '../frame/parts.css';
import './page.css';
import { render } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { onRestart } from '../../kit/page/restart.ts';
import { poll } from '../../kit/page/visible.ts';
import { BalanceMonitor, CHECK_EVERY_MS } from './monitor.ts';
import { MonitorPage } from './page.tsx';

const root = document.getElementById('balanceMonitor') as HTMLElement;
const monitor = new BalanceMonitor();
const dialogIsOpen = () => Boolean(document.querySelector('dialog[open]'));

monitor.onRedraw(() => render(<MonitorPage monitor={monitor} />, root));
// Passes are held back while a dialog is open, so that a check doesn't run in the middle of
// editing.
poll(() => monitor.pass(), { everyMs: CHECK_EVERY_MS, when: () => !dialogIsOpen() });
onPageEvent(window, 'workspace:session-end', () => monitor.clear());
onRestart(({ discardUnsaved }) => {
  // Work in progress blocks a restart even if unsaved input may be discarded.
  if (monitor.working) throw new Failure('余额监控仍在读取、检测或保存，请完成后再重启更新。');
  if (!discardUnsaved && dialogIsOpen()) throw new Failure('请先保存或取消余额监控设置并关闭弹窗，再重启更新。');
  return true;
});
void monitor.refresh();
