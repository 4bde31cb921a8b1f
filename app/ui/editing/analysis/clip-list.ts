// The project's clips: adding local files, and their order.
import { messageOf } from '../../../rules/failure.ts';
import { readClip } from '../../kit/media/clips/clip.ts';
import { check, type MediaJob } from '../../kit/media/clips/job.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { Plans } from '../cutting/plans.ts';
import type { Editor } from '../page/editor.ts';
import { tellEmbedder } from '../page/embedding.ts';
import { type EditClip, isAnalysed, LARGEST_CLIP_BYTES, newClip } from './clip.ts';

/**
 * Refusals and failed reads are reported here, too, instead of being thrown. `total` counts the
 * clips in the project after the import.
 */
interface ImportResult {
  added: number;
  total: number;
  errors: string[];
}

export const NO_DIALOGUE = '尚未添加独立对白轨。';
const NO_VIDEO = '请选择有效视频文件。';

/**
 * The extension decides when the browser gives no video type, so “a.MOV” with an empty type
 * passes. An empty file doesn't, whatever its name.
 */
const isVideo = (file: File) => file.size > 0 && (file.type.startsWith('video/') || /\.(?:mp4|mov|m4v|webm)$/i.test(file.name));

/** A file from another frame belongs to that frame's `File` class, and the container reader refuses it. */
const fileOfThisFrame = (file: File): File =>
  Object.getPrototypeOf(file) === File.prototype
    ? file
    : new File([file], file.name, { type: file.type, lastModified: file.lastModified });

export function createClipList({ shell, project, preview, sounds }: Editor, plans: Plans) {
  const { state, message } = shell;

  /** Makes the preview show a clip of the list, if there is one. */
  function keepPreviewInList(): void {
    // A selected clip that is still in the list stays selected. Otherwise the first clip takes its
    // place, and with an empty list the preview remains cleared.
    if (project.clipOf(preview.selected)) return;
    preview.clearSource();
    if (state.clips[0]) preview.selectSource(state.clips[0]);
  }

  /** Reads the files one by one. A file that can't be read is skipped and named in `errors`. */
  async function readFiles(files: File[], job: MediaJob, errors: string[]): Promise<EditClip[]> {
    // Collected apart from the project, so cancelling halfway adds none of the files.
    const staged: EditClip[] = [];
    for (const file of files) {
      check(job);
      message(`正在读取：${file.name}`);
      // The limit is 8 × 1024³ = 8,589,934,592 bytes. A file of exactly that size is still
      // accepted.
      if (file.size > LARGEST_CLIP_BYTES) {
        errors.push(`${file.name} 超过单文件8GB上限，请拆分素材`);
        continue;
      }
      try {
        // A new id for each import, so the same file added twice makes two separate clips.
        staged.push(newClip(crypto.randomUUID(), file, await readClip(file, job)));
      } catch (error) {
        // A cancellation also arrives here as an error. The check ends the whole import then,
        // instead of listing it as a fault of this file.
        check(job);
        errors.push(`${file.name}：${messageOf(error)}`);
      }
    }
    // Catches a cancellation during the last file, which the check at the top of the loop no
    // longer sees.
    check(job);
    return staged;
  }

  async function addFiles(files: readonly File[]): Promise<ImportResult> {
    const refuse = (errors: string[]) => {
      message(errors.join('；'), true);
      return { added: 0, total: state.clips.length, errors };
    };
    if (shell.locked() || state.ended) return refuse(['剪辑区正在处理任务或已关闭，请稍后重试。']);
    const errors = files.filter(file => !isVideo(file)).map(file => `${file.name}：${NO_VIDEO}`);
    // If no file is a video, nothing starts. An empty selection has no names to report, so it gets
    // the general message.
    if (!files.some(isVideo)) return refuse(errors.length ? errors : [NO_VIDEO]);

    preview.stopTimeline();
    sounds.player.pause();
    let added = 0;
    await shell.withJob('import', async job => {
      try {
        const staged = await readFiles(files.filter(isVideo).map(fileOfThisFrame), job, errors);
        added = staged.length;
        if (added) {
          // Appends in the order of selection, which is also the order in which the clips are
          // joined.
          state.clips = [...state.clips, ...staged];
          state.workflowSignature = '';
          plans.invalidatePlan();
          tellEmbedder('editing:local-files');
        }
        const outcome = added
          ? `已追加 ${added} 个视频。请确认素材顺序，再分析或编排；刷新或关闭后需重新选择本地文件。`
          : '未导入视频，现有剪辑保留。';
        message(errors.length ? `${outcome} ${errors.join('；')}` : outcome, errors.length > 0);
      } catch (error) {
        errors.push(messageOf(error));
        if (!state.ended) message(messageOf(error), true);
      }
    });
    // Runs after a failed import as well. When the first clips arrive, it selects one for the
    // preview.
    keepPreviewInList();
    return { added, total: state.clips.length, errors };
  }

  // The common end of moving, removing and clearing. The new list must be set first, because the
  // preview is checked against it.
  function setClips(clips: EditClip[]): void {
    state.clips = clips;
    plans.invalidatePlan();
    keepPreviewInList();
    shell.render();
  }

  function move(clip: EditClip, step: -1 | 1): void {
    const at = state.clips.indexOf(clip);
    const other = state.clips[at + step];
    // Swaps neighbours on copies: moving B in A, B, C by 1 gives A, C, C and then A, C, B. At
    // either end `other` is undefined and nothing happens. The clip must be in the list.
    if (!shell.locked() && other) setClips(state.clips.with(at, other).with(at + step, clip));
  }

  /** Asks before cuts made by hand or paid analyses of these clips are lost. */
  async function mayRemove(clips: readonly EditClip[]): Promise<boolean> {
    if (shell.locked()) return false;
    const analysed = clips.some(isAnalysed);
    // Names just what would be lost, such as “手动剪辑和已完成的分析” for both. An empty text means that
    // nothing is lost and no question is needed.
    const lost = [plans.hasOwnCuts(clips) && '手动剪辑', analysed && '已完成的分析'].filter(Boolean).join('和');
    if (!lost) return true;
    const description = `${lost}会一起删除，无法恢复。${analysed ? '再次导入后，分析由服务商重新计费。' : ''}`;
    const question = { variant: 'danger', title: '移除素材？', description, note: '', confirmText: '移除' };
    // Tested again, because a task may have started while the dialog was open.
    return (await siteConfirm(question)) && !shell.locked();
  }

  async function remove(clip: EditClip): Promise<void> {
    // The list is read after the answer, so clips that arrived during the dialog stay.
    if (await mayRemove([clip])) setClips(state.clips.filter(other => other !== clip));
  }

  async function clear(): Promise<void> {
    if (!(await mayRemove(state.clips))) return;
    // Reset before setClips, whose render then shows the empty list and the missing dialogue
    // together.
    state.dialogue = null;
    state.dialogueStatus = NO_DIALOGUE;
    setClips([]);
    message('素材已清空。');
  }

  return { addFiles, move, remove, clear };
}
