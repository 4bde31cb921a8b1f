// Adds a dialogue track to an episode's video. The track was made for the whole shots, so none of them may be cut or moved.
import { Failure } from '../../../rules/failure.ts';
import { check } from '../../kit/media/clips/job.ts';
import type { Editor } from '../page/editor.ts';
import { isKept } from '../page/project.ts';
import { clock } from '../plan/clock.ts';

/**
 * How far a segment's end may be from its clip's end and still count as whole: for a clip of 10
 * seconds, 9.97 passes and 9.9 doesn't.
 */
const END_TOLERANCE_SECONDS = 0.05;
/**
 * For a project of 30 seconds, a track of 30.1 is accepted and one of 30.5 is refused.
 */
const LONGEST_OVERRUN_SECONDS = 0.2;

async function decode(file: Blob): Promise<AudioBuffer> {
  const context = new AudioContext();
  try {
    return await context.decodeAudioData(await file.arrayBuffer());
  } finally {
    // Runs after a failed decode too, so no audio context stays open. The decoded buffer remains
    // usable after closing.
    await context.close();
  }
}

export function createDialogueTrack({ shell, form, project, preview, outputs }: Editor) {
  const { state } = shell;

  // Compares segments and clips by position. The lengths must match first, or clips after the last
  // segment would go unnoticed.
  function playsWholeShots(): boolean {
    const segments = project.activeSegments();
    if (form.settings().flash || segments.length !== state.clips.length) return false;
    return segments.every((segment, at) => {
      const clip = state.clips[at];
      return (
        segment.clipId === clip?.id &&
        isKept(segment) &&
        segment.start === 0 &&
        Math.abs(segment.end - clip.duration) <= END_TOLERANCE_SECONDS
      );
    });
  }

  async function importDialogueTrack(file: File, assetIds: readonly string[]): Promise<void> {
    if (shell.locked() || state.ended) throw new Failure('请等待剪辑任务完成');
    if (state.clips.length !== assetIds.length || state.clips.some((clip, at) => clip.workflowAsset !== assetIds[at]))
      throw new Failure('请先将本集完整镜头按原顺序转入剪辑，再添加对白轨');
    if (!playsWholeShots()) throw new Failure('对白按原镜头时间制作，请先恢复完整镜头且关闭闪黑后转入，再核对时间');
    // Lock the page, so that the timeline can't change between the check above and the track's signature.
    await shell.withJob('import', async job => {
      const buffer = await decode(file);
      // Decoding takes time, so the job is checked before the edit is changed.
      check(job);
      if (buffer.duration > project.duration() + LONGEST_OVERRUN_SECONDS)
        throw new Failure('对白超过视频总时长，请在对白制作中调整');
      preview.stopTimeline();
      // Ties the track to the timeline as it is now.
      state.dialogue = { name: file.name, buffer, signature: project.timelineSignature() };
      state.dialogueStatus = `独立对白轨：${file.name} · ${clock(buffer.duration)}。与配乐同时输出；如原声已有对白，可调低原声音量。`;
      outputs.clearOutputs();
    });
  }

  function removeDialogueTrack(): void {
    if (shell.locked()) return;
    preview.stopTimeline();
    // Without a track, existing outputs are unaffected and stay. The test has to come before the
    // field is set to null.
    if (state.dialogue) outputs.clearOutputs();
    state.dialogue = null;
    state.dialogueStatus = '已移除对白轨，配乐保留。';
    shell.render();
  }

  return { importDialogueTrack, removeDialogueTrack };
}
