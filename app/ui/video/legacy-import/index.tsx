// The project hub's button for content that belongs to no project yet. While the hub and the dialog are closed, the library
// isn't read: its list may be long, and it changes with every saved video.
import { render } from 'preact';
import { onPageEvent } from '../../../rules/events.ts';
import { onLibraryChange } from '../../kit/assets/library-signal.ts';
import { Button } from '../../kit/design/button.tsx';
import { type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { localMode } from '../../kit/desktop.ts';
import { inView } from '../../kit/page/visible.ts';
import { publish } from '../../kit/publish.ts';
import { taskList } from '../tasks/state.ts';
import { OldContent } from './old-content.ts';
import { LegacyImportView } from './view.tsx';

/**
 * The listeners at the end of the installer don't cover the task list, so a change of task is
 * found by this timer.
 */
const LOOK_MS = 1_500;
/**
 * Events that follow each other within this time lead to a single look.
 */
const QUEUE_MS = 100;

declare global {
  interface PageGlobals {
    DaveduLegacyImport?: { open(): Promise<void>; refresh(): Promise<void> };
  }
}

/**
 * The variables below are shared by the functions inside. Both the timer and the events end in
 * look(), which decides whether to read the library, list again or do nothing.
 */
export function installLegacyImport(): void {
  let content: OldContent | null = null;
  let dialog: OpenDialog | null = null;
  // Starts as true, so that the first look with the hub open reads the library.
  let isStale = true;
  let knownTasks = '';
  let queued: ReturnType<typeof setTimeout> | undefined;

  function button({ items, error, loading }: OldContent) {
    // The button stays during a read. If it disappeared each time, the filter beside it would move.
    if (!items.length && !error) return null;
    return (
      <Button id="projectLegacyImport" size="s" aria-haspopup="dialog" onClick={() => void open()}>
        {error ? '旧内容待归类 · 读取失败' : `旧内容待归类 ${items.length}${loading ? ' · 读取中…' : ''}`}
      </Button>
    );
  }

  // With no content, null is rendered, which removes the button of the previous account.
  function draw(): void {
    const place = document.getElementById('projectHubOffers');
    if (place) render(content && button(content), place);
    if (content && dialog?.open) dialog.update(<LegacyImportView content={content} close={() => dialog?.close()} />);
  }

  // Returns the content of the current account, or null outside local mode or without an owner.
  // The same owner keeps the same object, and with it the selection. On a change from one owner to
  // another, the old content is ended and its dialog closed before the new, still unread content
  // is made.
  function followAccount(): OldContent | null {
    const owner = (localMode() && window.DaveduProjects?.owner()) || '';
    if (owner === (content?.owner ?? '')) return content;
    content?.end();
    dialog?.close();
    content = owner ? new OldContent(owner, draw) : null;
    isStale = true;
    draw();
    return content;
  }

  async function refresh(): Promise<void> {
    // Cleared before the read starts. A library change during the read sets it again, and a later
    // look then reads once more.
    isStale = false;
    await followAccount()?.refresh();
  }

  async function open(): Promise<void> {
    const current = followAccount();
    if (!current || dialog?.open) return;
    // While items are being moved, a reopened dialog keeps the progress message and the selection.
    if (!current.busy) {
      Object.assign(current, { message: '', target: '' });
      current.selected.clear();
    }
    const body = <LegacyImportView content={current} close={() => dialog?.close()} />;
    // Opened before the read, so that the user sees the dialog at once and the list fills in
    // later.
    dialog = openDialog({ id: 'legacyImportDialog', label: '把旧内容放进项目', class: 'legacy-import', unsaved: false, body });
    await refresh();
  }

  // The account is followed first, even if nothing is shown. The other work waits until the hub or
  // dialog is visible and no read or move is running.
  function look(): void {
    const current = followAccount();
    const isShown = dialog?.open || document.getElementById('studioProjectsView')?.hidden === false;
    if (!current || current.busy || current.loading || !isShown || !inView()) return;
    // A task t1 in no project with status queued gives "t1queued", and a task in a project gives
    // an empty part. The text changes when a task is added, changes status or gets a project.
    const tasks = taskList.tasks.map(({ parentTaskId, projectId, status }) => (projectId ? '' : parentTaskId + status)).join();
    // A read lists the tasks too, so collect() is needed only when the library is still up to
    // date.
    if (isStale) void refresh();
    else if (tasks !== knownTasks) current.collect();
    knownTasks = tasks;
  }

  function lookSoon(): void {
    clearTimeout(queued);
    queued = setTimeout(look, QUEUE_MS);
  }

  function markStale(): void {
    isStale = true;
    lookSoon();
  }

  publish('DaveduLegacyImport', { open, refresh });
  setInterval(look, LOOK_MS);
  window.addEventListener('hashchange', lookSoon);
  onLibraryChange(markStale);
  onPageEvent(window, 'davedu:project-change', markStale);
  onPageEvent(window, 'workspace:visibility', markStale);
  // Not queued: the old account's content and dialog go as soon as the session ends.
  onPageEvent(window, 'workspace:session-end', followAccount);
}
