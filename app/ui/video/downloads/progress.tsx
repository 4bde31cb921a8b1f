// A small panel that shows the progress while videos are packed and downloaded. The user can continue working.
import './downloads.css';
import { render, type VNode } from 'preact';
import { IconButton } from '../../kit/design/button.tsx';

export interface PackageProgress {
  title: string;
  detail: string;
  /** Absent while the length of the stage isn't known. */
  percent?: number;
  status?: 'running' | 'complete' | 'error';
}

const PANEL = 'packageProgress';

function Progress({ title, detail, percent, status, close }: PackageProgress & { close(): void }): VNode {
  // Values out of range are clamped, so 104 shows as 100. `undefined` stays undefined and leaves
  // out the bar's `value`, which makes the bar indeterminate; the changed `key` then creates a new
  // element, so no old value remains on it.
  const value = percent === undefined ? undefined : Math.min(100, Math.max(0, percent));
  return (
    <>
      <header class="row">
        <b>{title}</b>
        <span class="end muted number">{value === undefined ? '' : `${Math.floor(value)}%`}</span>
        <IconButton icon="x" size="s" label="关闭下载进度" hidden={status === 'running'} onClick={close} />
      </header>
      <p class="hint number" aria-live="polite">
        {detail}
      </p>
      <progress
        key={value === undefined ? 'unknown' : 'known'}
        class="progress"
        aria-label="当前阶段进度"
        max={100}
        hidden={status === 'error'}
        {...(value === undefined ? {} : { value })}
      />
    </>
  );
}

function makePanel(): HTMLElement {
  const panel = document.createElement('section');
  panel.id = PANEL;
  panel.ariaLabel = '打包下载进度';
  document.body.append(panel);
  return panel;
}

/**
 * Finds the panel by its id, so repeated calls redraw the same one. Each call also unhides it,
 * even if it was hidden before. Without a `status` the stage counts as running, and the close
 * button is hidden.
 */
export function updatePackageProgress({ status = 'running', ...progress }: PackageProgress): void {
  const panel = document.getElementById(PANEL) ?? makePanel();
  panel.hidden = false;
  panel.dataset.status = status;
  render(<Progress {...progress} status={status} close={hidePackageProgress} />, panel);
}

export const showPackageProgress = (): void => document.getElementById(PANEL)?.removeAttribute('hidden');

/**
 * The content stays in the page, so `showPackageProgress` can bring back the last state. Before
 * the first update there is no panel, and both do nothing.
 */
export const hidePackageProgress = (): void => void document.getElementById(PANEL)?.toggleAttribute('hidden', true);
