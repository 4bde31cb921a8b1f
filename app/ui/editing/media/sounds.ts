// The music and the transition sound that the user has imported. If a new file can't be read, the old sound stays.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isPositive } from '../../kit/media/clips/clip.ts';
import { abort, check, createJob, dispose, isCancellation, isCancelled, type MediaJob } from '../../kit/media/clips/job.ts';
import { type DecodedMusic, decodeMusic } from '../../kit/media/clips/music.ts';
import { release } from '../../kit/media/media.ts';
import type { EditingHost } from '../host.ts';
import { clock } from '../plan/clock.ts';
import type { EditingSettings } from '../plan/settings.ts';
import { clamp } from '../plan/values.ts';
import { createElement } from '../preview/elements.ts';
import { isShortSound, wantsFlashSound } from './flash-sound.ts';
import { createPreviewAudio, type PreviewAudioHandle } from './preview-audio.ts';

const MIB = 1024 * 1024;
export const FLASH_SOUND_ACCEPT = 'audio/*,.mp3,.wav,.m4a,.aac,.flac,.ogg,.opus';
export const MUSIC_ACCEPT = `${FLASH_SOUND_ACCEPT},.wma,.aif,.aiff,.mp4,.webm`;

export interface ImportedMusic extends DecodedMusic {
  name: string;
}

export interface CustomFlashSound {
  id: string;
  name: string;
  buffer: AudioBuffer;
}

/** What the sounds need from the page's other players. */
interface OtherPlayers {
  stopTimeline(): void;
  pauseOutput(): void;
  clearOutputs(): void;
}

/** Leaves out reasons that aren't in Chinese or that are about speech recognition, because they would mislead the user. */
export function musicImportError(error: unknown): string {
  const text = messageOf(error).trim();
  const isUseful = /[\u3400-\u9fff]/.test(text) && !/字幕|对白|语音|transcri|speech/i.test(text);
  // Removes a prefix that the message already has, so '配乐读取失败： 文件损坏' leaves '文件损坏' and the result
  // doesn't announce the failure twice. If nothing is left, the general advice takes its place.
  const reason = isUseful ? text.replace(/^配乐(?:导入|读取|处理)失败[:：]\s*/, '') : '';
  return `配乐导入失败：${reason || '无法读取这份音乐，请检查文件是否完整，或换用MP3、WAV文件后重试。'}`;
}

/**
 * The order matters: muting everything outranks music that is switched off, which outranks a
 * volume of 0.
 */
function playbackNote({ mute, musicEnabled, musicVolume }: EditingSettings): string {
  if (mute) return '全静音，预览与导出均无声音';
  if (!musicEnabled) return '配乐已关闭';
  return musicVolume === 0 ? '配乐音量为0，预览与导出均无配乐' : '随项目预览与导出同步播放';
}

function importedText({ converted }: ImportedMusic, { mute, musicVolume }: EditingSettings): string {
  const done = converted ? '配乐已兼容转换并导入。' : '配乐已导入。';
  const text = `${done}在效果复核页播放右侧视频，或点击“预览完整项目效果”，即可随视频听到配乐；导出也会混入成片，音乐不会上传。`;
  if (mute) return `${text}当前已开启全静音，请先关闭全静音。`;
  return musicVolume === 0 ? `${text}当前配乐音量为0，请先调高音量。` : text;
}

export class Sounds {
  readonly player = createElement('audio', 'autoEditMusicPreview', '背景配乐试听');
  music: ImportedMusic | null = null;
  flashSound: CustomFlashSound | null = null;

  /**
   * Goes in front of the music's description in `musicStatus`. `setMusic` empties it, so a
   * finished import shows only the music itself.
   */
  private musicImportStatus = '';
  private flashAudition: { audio: PreviewAudioHandle; timer?: ReturnType<typeof setTimeout> } | null = null;

  constructor(
    private readonly host: EditingHost,
    private readonly otherPlayers: OtherPlayers,
  ) {
    // Playback can also begin from the element's own controls, so the lock is enforced by pausing
    // again. Otherwise the timeline, the audition and the finished episode stop, so that two
    // sounds don't overlap.
    this.player.addEventListener('play', () => {
      if (host.locked()) return this.player.pause();
      this.stopPreviews();
      otherPlayers.pauseOutput();
    });
  }

  get musicBlob(): Blob | null {
    return this.music?.previewBlob ?? null;
  }

  /** Gives the music player the volume that the music has in the project. */
  followVolume(): void {
    this.player.volume = this.host.settings().musicVolume;
  }

  musicStatus(): string {
    const { music } = this;
    const about = music
      ? [music.name, clock(music.buffer.duration), music.converted && '已转换为兼容试听格式', playbackNote(this.host.settings())]
      : ['未导入配乐。'];
    return [this.musicImportStatus, ...about].filter(Boolean).join(' · ');
  }

  flashSoundStatus(): string {
    const { mute, flash } = this.host.settings();
    const sound = this.flashSound;
    const which = sound ? `自定义：${sound.name} · ${clock(sound.buffer.duration)}` : '内置：低沉冲击与扫频音';
    const whenOff = flash ? '' : '当前未启用闪黑转场。';
    return `${which}。按闪黑时长播放，预览与导出同步。${mute ? '当前全静音，音效不播放。' : whenOff}自定义音效限10秒、10 MB，刷新后需重新导入。`;
  }

  setMusic(music: ImportedMusic | null): void {
    // Comes before any change, so if creating the address throws, the old music is still in place.
    const address = music && URL.createObjectURL(music.previewBlob);
    this.otherPlayers.stopTimeline();
    release(this.player);
    if (address) this.player.src = address;
    this.player.hidden = !music;
    this.music = music;
    this.musicImportStatus = '';
    this.followVolume();
  }

  setFlashSound(sound: CustomFlashSound | null): void {
    // A running audition or timeline still plays the old sound, so both stop before it is
    // exchanged.
    this.stopPreviews();
    this.flashSound = sound;
  }

  async importMusic(file: File | undefined): Promise<void> {
    const { host } = this;
    if (host.locked() || !file) return;
    // An empty file is turned away too. A file of exactly 64 MiB, 67,108,864 bytes, is still
    // accepted.
    if (!file.size || file.size > 64 * MIB) return host.message('请选择不超过64 MB的音乐文件。', true);
    this.player.pause();
    await this.underJob('music', async job => {
      try {
        this.showImportStatus(`正在读取配乐：${file.name}`);
        // Reading and checking come before `setMusic`. If they fail or are cancelled, nothing has
        // been exchanged and the old music stays.
        const music = { ...(await this.readMusic(file, job)), name: file.name };
        this.setMusic(music);
        // The start setting may come from longer music. With a start of 45 s and new music of 30 s
        // nothing would be left to play, so the start returns to 0. A start of exactly 30 s does
        // the same.
        const startsTooLate = host.settings().musicStart >= music.buffer.duration;
        host.changeSettings({ musicEnabled: true, ...(startsTooLate && { musicStart: 0 }) });
        // Episodes finished so far don't contain the new music.
        this.otherPlayers.clearOutputs();
        host.message(importedText(music, host.settings()));
      } catch (error) {
        // An abort can surface as some other error, for example from decoding, so the job is asked
        // as well as the error.
        if (isCancelled(job) || isCancellation(error)) this.showImportStatus('已取消配乐导入，原有配乐与成片保留。');
        else this.showImportStatus(musicImportError(error), true);
      }
    });
  }

  cancelMusicImport(): void {
    const { job } = this.host.state;
    // Jobs of other kinds, such as the import of a flash sound, must not be ended from the music's
    // controls.
    if (job?.kind !== 'music') return;
    // This only requests the end. The `catch` in `importMusic` shows the final text, and
    // `underJob` releases the lock.
    abort(job);
    this.showImportStatus('正在取消配乐导入…');
  }

  removeMusic(): void {
    if (this.host.locked()) return;
    this.setMusic(null);
    this.otherPlayers.clearOutputs();
    this.host.render();
    this.host.message('配乐已移除，分集钩子与剪辑区间保留。');
  }

  async importFlashSound(file: File | undefined): Promise<void> {
    const { host } = this;
    if (host.locked() || !file) return;
    if (!file.size || file.size > 10 * MIB) return host.message('请选择不超过10 MB的短音效。', true);
    await this.underJob('flash-sound', async job => {
      try {
        host.message(`正在读取闪黑音效：${file.name}`);
        const { buffer } = await decodeMusic(file, job);
        // Throws if the job ended while the file was being decoded, so a cancelled import changes
        // neither settings nor sound.
        check(job);
        if (!isShortSound(buffer)) throw new Failure('音效时长须在0到10秒之间，请先裁剪为短音效。');
        host.changeSettings({ flashSound: true });
        // The new id marks this as a different sound even when the same file is imported again.
        // The effects review compares sounds by id.
        this.changeFlashSound({ id: crypto.randomUUID(), name: file.name, buffer });
        host.message('闪黑音效已导入。将从音效开头播放至黑场结束；可点击试听。');
      } catch (error) {
        // The reason is continued with a comma, so its own full stop has to go.
        host.message(`音效导入失败：${messageOf(error).replace(/。$/, '')}，原音效保留。`, true);
      }
    });
  }

  resetFlashSound(): void {
    if (this.host.locked()) return;
    this.changeFlashSound(null);
    this.host.render();
  }

  canAudition(): boolean {
    // The flash counts as switched on here, so its sound can be tried before the transition is
    // enabled.
    return !this.host.locked() && wantsFlashSound({ ...this.host.settings(), flash: true });
  }

  async previewFlashSound(): Promise<void> {
    if (!this.canAudition()) return;
    this.stopPreviews();
    this.player.pause();
    this.otherPlayers.pauseOutput();
    // The audition plays the flash alone, without the project's music, even if the project has no
    // flash.
    const settings = { ...this.host.settings(), flash: true, musicEnabled: false };
    const duration = settings.flashDuration;
    let audio: PreviewAudioHandle | undefined;
    try {
      audio = createPreviewAudio(null, settings, this.flashSound);
      // Stored before the wait, so that `stopAudition` can already end it while it starts.
      this.flashAudition = { audio };
      await audio.ready;
      // During the wait the audition may have been stopped or replaced by a newer one. Then this
      // call must not play anything.
      if (this.flashAudition?.audio !== audio) return;
      audio.update(0, duration, false, true, { id: 'audition', offset: 0, duration });
      // The extra 80 ms let the end of the sound play out: a flash of 0.15 s is stopped after 230
      // ms.
      this.flashAudition.timer = setTimeout(() => this.stopAudition(), duration * 1000 + 80);
    } catch (error) {
      // Stopping the audition while it starts is not a failure.
      if (this.flashAudition?.audio !== audio) return;
      // If `createPreviewAudio` itself threw, there is neither a stored audition nor a local one.
      // The comparison above then finds both undefined, and the failure is still reported.
      this.stopAudition();
      this.host.message(`音效试听失败：${messageOf(error)}`, true);
    }
  }

  stopAudition(): void {
    clearTimeout(this.flashAudition?.timer);
    this.flashAudition?.audio.dispose();
    this.flashAudition = null;
  }

  private stopPreviews(): void {
    this.stopAudition();
    this.otherPlayers.stopTimeline();
  }

  /**
   * `setFlashSound` only exchanges the sound. Changes by the user go through here, because they
   * also outdate the effects review and the finished episodes.
   */
  private changeFlashSound(sound: CustomFlashSound | null): void {
    this.setFlashSound(sound);
    this.host.invalidateEffectsReview();
    this.otherPlayers.clearOutputs();
  }

  private showImportStatus(text: string, error = false): void {
    this.musicImportStatus = text;
    this.host.render();
    this.host.message(text, error);
  }

  private async readMusic(file: File, job: MediaJob): Promise<DecodedMusic> {
    const music = await decodeMusic(file, job, (text, progress) => {
      // A late report of progress would otherwise replace the text that says the import is being
      // cancelled.
      if (isCancelled(job) || !text.trim()) return;
      // Progress is a fraction, so 0.456 shows as 46%. Values outside 0 to 1 are shown as 0% or
      // 100%.
      this.showImportStatus(progress === undefined ? text : `${Math.round(clamp(progress, 0, 1) * 100)}% · ${text}`);
    });
    check(job);
    if (!isPositive(music.buffer.duration)) throw new Failure('音乐时长无效，请重新导入可播放的音乐文件。');
    if (!music.previewBlob.size) throw new Failure('音乐试听数据为空，请重新导入音乐文件。');
    return music;
  }

  /** Holds the page's lock while `work` runs. */
  private async underJob(kind: string, work: (job: MediaJob) => Promise<void>): Promise<void> {
    const { state } = this.host;
    const job = createJob(kind);
    this.stopPreviews();
    state.job = job;
    this.host.render();
    try {
      await work(job);
    } finally {
      dispose(job);
      // Releases the lock only if it still belongs to this job, so that a job set in the meantime
      // isn't dropped.
      if (state.job === job) state.job = null;
      this.host.render();
    }
  }
}
