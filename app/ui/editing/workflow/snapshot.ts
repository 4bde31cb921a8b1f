// The state of an edit as one record, for a project's package. A restore reads all clips and sounds before it changes the edit.
import { Failure } from '../../../rules/failure.ts';
import { audioBufferWav } from '../../../rules/wav.ts';
import type { EditingSnapshot } from '../../kit/contracts/editing.ts';
import { readClip } from '../../kit/media/clips/clip.ts';
import { check, type MediaJob } from '../../kit/media/clips/job.ts';
import { decodeMusic } from '../../kit/media/clips/music.ts';
import type { AiSettings } from '../analysis/ai-settings.ts';
import type { EditClip } from '../analysis/clip.ts';
import { NO_DIALOGUE } from '../analysis/clip-list.ts';
import type { Plans } from '../cutting/plans.ts';
import type { OutputRecord } from '../export/outputs.ts';
import type { Editor } from '../page/editor.ts';
import { workflowAddress } from '../page/embedding.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';
import type { EditPlan } from '../plan/types.ts';

/**
 * A decoded sound in a form that can be stored and cloned, which an `AudioBuffer` can't be.
 */
interface PackedSound {
  name: string;
  /** WAV. */
  file: Blob;
}

export interface AutoEditProjectSnapshot extends EditingSnapshot {
  signature: string;
  settings: EditingSettings;
  plan: EditPlan | null;
  clips: EditClip[];
  music: PackedSound | null;
  flashSound: PackedSound | null;
  dialogue: (PackedSound & { signature: string }) | null;
  outputs: OutputRecord[];
}

const MAX_CLIPS = 1000;
/** Seconds by which a segment may end after its clip, because the clip's length is measured again here. */
const END_TOLERANCE = 0.1;

const packed = ({ name, buffer }: { name: string; buffer: AudioBuffer }): PackedSound => ({ name, file: audioBufferWav(buffer) });

/**
 * Turns a packed sound back into a buffer. A missing sound gives null, while one that decodes to
 * no usable length throws and so ends the restore.
 */
async function unpacked(sound: PackedSound | null, job: MediaJob) {
  if (!sound?.file) return null;
  const decoded = await decodeMusic(new File([sound.file], sound.name, { type: sound.file.type }), job);
  check(job);
  const { duration } = decoded.buffer;
  if (!Number.isFinite(duration) || duration <= 0) throw new Failure('项目包声音无法解码');
  // The stored name goes last, so it takes precedence over any name from the decoder.
  return { ...decoded, name: sound.name };
}

/**
 * Reads the clips one after another into a new list and then tests the plan against them. Nothing
 * of the current edit is touched here.
 */
async function stagedClips({ clips, plan }: AutoEditProjectSnapshot, job: MediaJob): Promise<EditClip[]> {
  const staged: EditClip[] = [];
  for (const clip of clips) {
    const file = new File([clip.file], clip.name, { type: clip.file.type });
    const { width, height, duration } = await readClip(file, job);
    check(job);
    // The measured size and length replace the stored ones, because they come after the copy. The
    // segments below are therefore tested against what the file really holds.
    staged.push({ ...structuredClone(clip), file, width, height, duration });
  }
  // A map keeps one entry per id, so duplicates show in its size: three clips with two different
  // ids give 2 instead of 3.
  const durations = new Map(staged.map(clip => [clip.id, clip.duration]));
  if (durations.size !== staged.length) throw new Failure('剪辑素材编号重复');
  for (const { clipId, start, end } of plan?.segments ?? []) {
    // An unknown clip gets NaN as its end. Comparisons with NaN are false, so such a segment fails
    // the test below without a case of its own.
    const clipEnd = durations.get(clipId) ?? Number.NaN;
    // For a clip of 12 seconds, a segment ending at 12.05 fits and one ending at 12.2 doesn't.
    // Empty and reversed segments are refused as well.
    const fits = Number.isFinite(start) && Number.isFinite(end) && start >= 0 && end > start && end <= clipEnd + END_TOLERANCE;
    if (!fits) throw new Failure('剪辑区间超出素材范围');
  }
  return staged;
}

export function createSnapshots({ shell, form, review, preview, sounds, outputs }: Editor, plans: Plans, ai: AiSettings) {
  const { state } = shell;
  const { projectId, episodeId } = workflowAddress();
  // Asked again at each use, so a user name that changes after this setup is respected. Without a
  // name, the owner is "local".
  const owner = () => ai.username() || 'local';

  function exportProjectSnapshot(): AutoEditProjectSnapshot {
    if (shell.locked() || state.ended) throw new Failure('请等待剪辑任务完成后打包');
    // The deep copy keeps later edits out of the record. `url` and `srtUrl` are dropped from the
    // outputs; the remaining fields must be cloneable, or this throws.
    return structuredClone({
      owner: owner(),
      projectId,
      episodeId,
      signature: state.workflowSignature,
      settings: form.settings(),
      plan: state.plan,
      clips: state.clips,
      music: sounds.music && packed(sounds.music),
      flashSound: sounds.flashSound && packed(sounds.flashSound),
      dialogue: state.dialogue && { ...packed(state.dialogue), signature: state.dialogue.signature },
      outputs: outputs.list.map(({ url, srtUrl, ...output }) => output),
    });
  }

  // Works in two stages: everything that can fail on bad clips or sounds is read first, then the
  // edit is replaced without waiting in between.
  async function restoreProjectSnapshot(snapshot: AutoEditProjectSnapshot): Promise<void> {
    // Owner, project and episode must all match. A null snapshot also ends up as false here,
    // thanks to the optional access, and gets the same message.
    const isOwn = snapshot?.owner === owner() && snapshot.projectId === projectId && snapshot.episodeId === episodeId;
    if (shell.locked() || state.ended || !isOwn) throw new Failure('剪辑快照不属于当前项目，或剪辑区正在处理');
    if (!Array.isArray(snapshot.clips) || snapshot.clips.length > MAX_CLIPS) throw new Failure('剪辑快照素材无效');

    await shell.withJob('import', async job => {
      const clips = await stagedClips(snapshot, job);
      const music = await unpacked(snapshot.music, job);
      const flashSound = await unpacked(snapshot.flashSound, job);
      const dialogue = await unpacked(snapshot.dialogue, job);
      // From here on the old edit is taken down, beginning with what still plays or shows it. A
      // failure while reading above leaves the edit as it was.
      sounds.stopAudition();
      preview.clearSource();
      outputs.clearOutputs();
      state.clips = clips;
      form.setSettings(normalizeSettings(snapshot.settings));
      // Installs a copy, so that editing the plan doesn't alter the caller's snapshot.
      plans.install(structuredClone(snapshot.plan ?? null));
      // The package carries no effects review into the edit, so the user has to confirm the
      // effects again.
      review.invalidateEffectsReview();
      // A snapshot without a signature gets one made from the current time.
      state.workflowSignature = snapshot.signature || `package:${Date.now()}`;
      sounds.setMusic(music);
      sounds.setFlashSound(flashSound && { id: crypto.randomUUID(), name: flashSound.name, buffer: flashSound.buffer });
      // Keeps the signature stored with the track instead of taking a new one, so the track stays
      // tied to the timeline it was added to.
      state.dialogue = dialogue && {
        name: dialogue.name,
        buffer: dialogue.buffer,
        signature: snapshot.dialogue?.signature ?? '',
      };
      state.dialogueStatus = dialogue ? '已恢复对白轨。' : NO_DIALOGUE;
      // Comes after `clearOutputs`, which would otherwise remove the restored list. Outputs with a
      // missing or empty blob are left out, as an undefined size isn't greater than 0.
      outputs.restore((snapshot.outputs ?? []).filter(output => output.blob?.size > 0));
    });
    if (state.clips[0]) preview.selectSource(state.clips[0]);
    shell.message('项目包中的素材、剪辑区间与声音已恢复，请播放复核后导出。');
  }

  return { exportProjectSnapshot, restoreProjectSnapshot };
}
