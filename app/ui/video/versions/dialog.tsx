// "选择主视频": all versions of one video side by side. Each time the task list is drawn, this dialog is drawn again, too.
import './versions.css';
import type { VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { stringOf } from '../../../rules/records.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { WholeText } from '../../kit/design/whole-text.tsx';
import { unload } from '../../kit/media/media.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { chooseMainVersion, deleteVersion, deletion, isDeletable } from './changes.ts';
import { hasFailed, isPlayable, unavailableText, type VersionGroup, versionGroups, versionId } from './groups.ts';
import { pollSavedVideos, retrySaving, revealSavedVideo } from './save-state.ts';

const BEING_SAVED = new Set(['waiting', 'queued', 'saving']);
/**
 * In these states a version offers a new try at saving, unless `savedVideoUrl` still gives an
 * address: then the button for the file's place is drawn instead.
 */
const NOT_SAVED = new Set(['error', 'missing']);

/** `task` identifies the group of versions, even after this task has been deleted. */
let opened: { task: VideoTaskRecord; dialog: OpenDialog; failure: string } | null = null;

/**
 * An empty result makes `Version` draw a `Viewfinder` with `stateText` instead of a player. This
 * also happens to the version that is being moved to the recycle bin, so its `Player` is removed
 * and the cleanup there unloads the video.
 */
function sourceOf(task: VideoTaskRecord): string {
  if (!isPlayable(task) || deletion.moving === task) return '';
  const delivery = window.DaveduVideoUpscale?.primary(task);
  // The saved file comes first. After that, if there is a delivery, only its `contentUrl` counts:
  // when that is empty, so is the result, even if `task.videoUrl` is set.
  return savedVideoUrl(task) || (delivery ? delivery.contentUrl : task.videoUrl || task.localVideoUrl) || '';
}

/**
 * The order decides which text wins: a discarded file comes before a running deletion, and an
 * expired video before a failed one. Whatever is left and isn't queued counts as still being
 * generated.
 */
function stateText(task: VideoTaskRecord): string {
  if (task.localResult?.state === 'discarded') return '本地文件已移除';
  if (deletion.moving === task) return '正在移入回收站…';
  return unavailableText(task) || (hasFailed(task) ? '生成失败' : task.status === 'queued' ? '等待生成' : '生成中…');
}

/**
 * The first match wins. A row with state `waiting`, the error `空间不足`, no saved address and no
 * upscale hint shows `空间不足`, because trouble is looked up before `BEING_SAVED`.
 */
function saveLine(task: VideoTaskRecord): string {
  const saved = task.localResult;
  if (savedVideoUrl(task)) return '已保存到项目 / 视频';
  if (saved?.state === 'discarded') return '本地文件已移除';
  const trouble = unavailableText(task) || window.DaveduVideoUpscale?.presentation(task)?.hint || stringOf(saved?.error);
  if (trouble) return trouble;
  if (BEING_SAVED.has(saved?.state ?? '')) return '正在自动保存到项目…';
  return isPlayable(task) ? '等待保存状态确认' : '生成完成后自动保存';
}

/**
 * Puts an action's error into the dialog instead of throwing it. `mine` is the opening in which
 * the button was pressed: if the dialog is closed or opened for another video before the action
 * ends, the message goes to the old object and doesn't appear under the wrong video. A success
 * clears the message of an earlier attempt.
 */
async function attempt(action: () => unknown): Promise<void> {
  const mine = opened;
  if (!mine) return;
  try {
    await action();
    mine.failure = '';
  } catch (error) {
    mine.failure = messageOf(error);
  }
  drawVersionDialog();
}

/**
 * `Version` also uses the address as the key, so a new address brings a new element, and the old
 * one goes through the cleanup.
 */
function Player({ source }: { source: string }): VNode {
  const player = useRef<HTMLVideoElement>(null);
  // The element is taken at mount, so the cleanup doesn't depend on what the ref holds when the
  // player is removed.
  useLayoutEffect(() => {
    const element = player.current;
    return () => void (element && unload(element));
  }, []);
  // Lets one version play at a time. The search stays within the dialog, so videos elsewhere on
  // the page aren't paused.
  const pauseOthers = () => {
    for (const other of opened?.dialog.element.querySelectorAll('video') ?? []) if (other !== player.current) other.pause();
  };
  return <video ref={player} src={source} controls playsInline preload="metadata" onPlay={pauseOthers} />;
}

/**
 * `position` counts from the oldest version, while `group.versions` has the newest first. Of three
 * versions, the oldest is V1, and `versions[0]` is V3 with the mark for the latest. The numbers
 * shift when an older version leaves the group. A `workNo` replaces them where there is one.
 */
function Version({ task, group, position }: { task: VideoTaskRecord; group: VersionGroup; position: number }): VNode {
  const isMain = task === group.main;
  const source = sourceOf(task);
  const quiet = { kind: 'quiet', size: 's' } as const;
  return (
    <article class="card version" data-selected={isMain || undefined}>
      <header class="row">
        <h3 class="number">
          {stringOf(task.localResult?.workNo) || `V${position}`}
          {task === group.versions[0] && ' · 最新'}
        </h3>
        {isMain && <Badge kind="ok">主视频</Badge>}
      </header>
      <div class="version-video">
        {source ? (
          <Player key={source} source={source} />
        ) : (
          <Viewfinder>
            <p>{stateText(task)}</p>
          </Viewfinder>
        )}
      </div>
      <div class="row version-actions">
        <Button
          size="s"
          class="version-choose"
          disabled={isMain || !isPlayable(task)}
          onClick={() => void attempt(() => chooseMainVersion(task, group.versions))}
        >
          {isMain ? '当前主视频' : '选为主视频'}
        </Button>
        {savedVideoUrl(task) ? (
          <Button {...quiet} onClick={() => void attempt(() => revealSavedVideo(task))}>
            打开文件位置
          </Button>
        ) : (
          NOT_SAVED.has(task.localResult?.state ?? '') && (
            <Button {...quiet} onClick={() => void attempt(() => retrySaving(task))}>
              重试保存
            </Button>
          )
        )}
        {isDeletable(task) && (
          <Button {...quiet} class="end removes" disabled={deletion.busy} onClick={() => void deleteVersion(task)}>
            删除
          </Button>
        )}
      </div>
      <WholeText label="查看此版提示词" text={task.requestPrompt || task.prompt || '无提示词记录'} />
      <p class="hint">{saveLine(task)}</p>
    </article>
  );
}

export const closeVersionDialog = (): void => opened?.dialog.close();

/**
 * Builds the group anew from the task list on each call, so versions added, deleted or chosen
 * since the last draw are taken in. Callers needn't check whether the dialog is open.
 */
export function drawVersionDialog(): void {
  if (!opened) return;
  const { task, dialog, failure } = opened;
  const group = versionGroups(taskList.tasks)(task);
  // There is no group once the last version has left the list, if the task has no project, or
  // while the project workspace is off.
  if (!group) {
    dialog.close();
    return;
  }
  dialog.update(
    <>
      <h2>选择主视频</h2>
      <p class="hint">每次重抽独立保留，选一版作为当前主视频。其他版本和提示词仍可查看。</p>
      <DialogClose onPress={closeVersionDialog} />
      <div class="versions-grid">
        {group.versions.toReversed().map((version, index) => (
          <Version key={versionId(version)} task={version} group={group} position={index + 1} />
        ))}
      </div>
      <p class="versions-failure" role="status">
        {failure}
      </p>
    </>,
  );
}

export function openVersionDialog(task: VideoTaskRecord): void {
  const dialog =
    opened?.dialog ??
    openDialog({
      id: 'taskVersionsDialog',
      label: '选择主视频',
      class: 'versions',
      unsaved: false,
      body: null,
      // Clearing `opened` turns later calls of `drawVersionDialog` and `attempt` into no-ops, and
      // makes the next opening create a new dialog.
      onClose() {
        for (const player of dialog.element.querySelectorAll('video')) player.pause();
        opened = null;
      },
    });
  // Must come before the draw, which reads `opened`. A new object drops the last failure, and cuts
  // off actions that still run from an earlier opening.
  opened = { task, dialog, failure: '' };
  drawVersionDialog();
  // The body is null until the first draw, so the close button can't be found earlier.
  dialog.element.querySelector<HTMLElement>('.close')?.focus();
  // Forced, because a saved file may have gone although no video is being saved. `readInTurn`
  // catches failed reads, so nothing has to be caught here.
  void pollSavedVideos(true);
}
