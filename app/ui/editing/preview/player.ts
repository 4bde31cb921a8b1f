// The preview. It shows a raw clip in the source player, or it plays the edited project across cuts and flashes, painted as in
// the export. Every stop raises `generation`. Work that was waiting with an older generation then does nothing.
import { messageOf } from '../../../rules/failure.ts';
import { frameTime, hasFrame, MAX_FRAME_CHECKS, showsPosition } from '../../kit/media/clips/clip.ts';
import { unload } from '../../kit/media/media.ts';
import type { EditingHost } from '../host.ts';
import { type Sound, wantsFlashSound } from '../media/flash-sound.ts';
import { createPreviewAudio, type PreviewAudioHandle, previewAudioFailure, wantsMusic } from '../media/preview-audio.ts';
import { type EditingSettings, frameSettings, isReframed } from '../plan/settings.ts';
import { clipsById, pointAt, timelineDuration } from '../plan/timeline.ts';
import type { SourceClip, TimelineEntry, TimelinePoint } from '../plan/types.ts';
import { clamp } from '../plan/values.ts';
import { renderGeometry } from '../render/geometry.ts';
import { isActive, paintPreview } from '../render/paint.ts';
import { createElement } from './elements.ts';
import { nearestProjectTime, projectTimeOf } from './project-time.ts';

/** Playback counts as finished this many seconds early, because the next display frame would already be past the end. */
const VIDEO_END_MARGIN_SECONDS = 0.015;
const FLASH_END_MARGIN_SECONDS = 0.005;
const PROJECT_END_MARGIN_SECONDS = 0.02;

/** What the preview needs from the page's other players. */
interface OtherPlayers {
  sounds(): { music: Sound | null; flashSound: Sound | null };
  /** Stops a flash sound that the user is trying out, and the export player. `withMusic` stops the music player too. */
  silence(withMusic: boolean): void;
  closeExpanded(): void;
}

interface TimelineState {
  /** Stays true while the next point loads. */
  playing: boolean;
  loading: boolean;
  kind: 'video' | 'black';
  /** The clip has ended and shows its last picture. Playing the video would start it again from the beginning. */
  held: boolean;
  /** The panel shows the project, not a raw clip. */
  effects: boolean;
  segmentId: string;
  position: number;
  stopAt: number;
}

const NO_PROJECT = { kind: 'video', held: false, effects: false, segmentId: '', position: 0 } as const;

export class PreviewPlayer {
  readonly source = createElement('video', 'autoEditSourcePreview', '源视频预览');
  readonly surface = createElement('canvas', 'autoEditEffectCanvas', '成片效果预览');
  readonly timeline: TimelineState = { playing: false, loading: false, stopAt: 0, ...NO_PROJECT };
  /** The id of the clip that is shown. */
  selected = '';

  private sourceUrl = '';
  private generation = 0;
  private frame = 0;
  private frameChecks = 0;
  /** Where the user has dragged to while an earlier point was still loading. */
  private draggedTo: number | null = null;
  private audio: PreviewAudioHandle | null = null;
  private previewSettings: EditingSettings | null = null;
  /** Where and when a flash or a held picture began to play. */
  private clockBase = 0;
  private clockStarted = 0;
  private readonly listeners = new Set<() => void>();

  constructor(
    private readonly host: EditingHost,
    private readonly otherPlayers: OtherPlayers,
  ) {
    const on = (names: string[], listener: () => void) => {
      for (const name of names) this.source.addEventListener(name, listener);
    };
    // With any other value, a hidden player has no first picture to paint until it plays.
    this.source.preload = 'auto';
    on(['play'], () => this.onSourcePreviewPlay());
    on(['pause'], () => this.onSourcePause());
    on(['play', 'pause', 'ended'], () => this.notify());
    on(['timeupdate', 'loadeddata', 'seeked', 'playing'], () => this.updateTimelinePosition());
    on(['waiting', 'seeking'], () => this.timeline.kind === 'video' && this.audio?.pause());
  }

  get clip(): SourceClip | undefined {
    return this.host.state.clips.find(clip => clip.id === this.selected);
  }

  get isEmpty(): boolean {
    return !this.selected;
  }

  get title(): string {
    return this.timeline.kind === 'black' ? '项目闪黑转场' : (this.clip?.name ?? '尚未选择片段');
  }

  /** Calls `listener` when the position may have changed. During playback this happens too often to redraw the whole page. */
  onPosition(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  duration(): number {
    return timelineDuration(this.host.timeline());
  }

  shownPosition(): number {
    return clamp(this.timeline.position, 0, this.duration());
  }

  hasFrameTransform(): boolean {
    const settings = this.host.settings();
    const framed = this.host.activeSegments().filter(segment => segment.enabled !== false && segment.frame);
    return isReframed(settings) || framed.some(segment => isReframed(frameSettings(settings, segment)));
  }

  /** The project time of the picture that is shown now. */
  currentTimelineTime(): number | null {
    const { timeline, source } = this;
    const entries = this.host.timeline();
    if (this.runsByClock) {
      const entry = entries.find(({ id }) => id === timeline.segmentId);
      const played = this.clockBase + (performance.now() - this.clockStarted) / 1000;
      return entry ? Math.min(entry.timelineEnd, timeline.playing && !timeline.loading ? played : timeline.position) : null;
    }
    if (timeline.loading || source.readyState < source.HAVE_METADATA || source.seeking) return null;
    return projectTimeOf(entries, this.selected, source.currentTime, timeline.segmentId);
  }

  /** Plays from the position, or from the start if the project has been played to its end. */
  play(): void {
    const { position } = this.timeline;
    this.showTimelinePoint(position >= this.duration() - PROJECT_END_MARGIN_SECONDS ? 0 : position, true);
  }

  pause(): void {
    this.stopTimeline();
    this.updateTimelinePosition();
  }

  /** Follows a slider. Loads a point only after the previous one is shown; otherwise no picture would appear during a drag. */
  dragTo(seconds: number): void {
    const { timeline } = this;
    const isOnItsWay = timeline.loading || this.draggedTo !== null;
    if (isOnItsWay && !timeline.playing) {
      this.draggedTo = seconds;
      timeline.position = seconds;
      this.notify();
    } else {
      this.showTimelinePoint(seconds);
    }
  }

  showTimelinePoint(seconds: number, play = false, end = Number.NaN): void {
    const { host } = this;
    if (play && host.dialogueIsStale()) {
      host.message('剪辑顺序或时长已变化，请重新对齐对白轨，或移除旧对白轨后播放。', true);
      return;
    }
    const entries = this.host.timeline();
    const point = host.locked() ? null : pointAt(entries, seconds);
    if (!point) return;
    this.stopTimeline();
    const total = timelineDuration(entries);
    Object.assign(this.timeline, {
      position: point.timelineTime,
      stopAt: Number.isFinite(end) ? Math.min(total, end) : total,
      // A video that is started at its end would begin again.
      playing: play && point.timelineTime < total - VIDEO_END_MARGIN_SECONDS,
    });
    if (play) this.otherPlayers.silence(true);
    if (this.timeline.playing && this.wantsSound()) void this.loadWithSound(point, this.generation);
    else this.loadTimelinePoint(point, this.generation);
  }

  /** Stops playing. The last picture stays visible. */
  stopTimeline(): void {
    const { timeline } = this;
    if (this.runsByClock && timeline.playing) timeline.position = this.currentTimelineTime() ?? timeline.position;
    timeline.playing = false;
    timeline.loading = false;
    this.draggedTo = null;
    this.generation++;
    cancelAnimationFrame(this.frame);
    this.audio?.dispose();
    this.audio = null;
    this.source.pause();
    this.notify();
  }

  updateTimelinePosition(): void {
    const current = this.currentTimelineTime();
    if (current !== null && !this.timeline.loading && this.draggedTo === null) this.timeline.position = current;
    if (current === null) this.audio?.pause();
    else this.updateTimelineAudio();
    this.paintEffectsPreview();
    this.notify();
  }

  paintEffectsPreview(): void {
    const { host, timeline, source, surface } = this;
    if (timeline.loading || host.locked()) return;
    if (!timeline.effects && !this.hasFrameTransform()) {
      if (!surface.hidden) this.showRawClip();
      return;
    }
    // While the next picture is loading, keep the last one.
    if (timeline.kind === 'video' && (!hasFrame(source) || source.seeking || this.awaitsPicture())) return;
    if (timeline.effects && this.currentTimelineTime() === null) {
      // During playback this only means that the video has run past its segment's end. The next segment is about to be loaded.
      if (!timeline.playing) surface.hidden = true;
      return;
    }
    try {
      if (this.paint() && timeline.effects && host.state.plan) host.effectsShown(true);
    } catch (error) {
      surface.hidden = true;
      this.failed(`效果预览失败：${messageOf(error)}`);
    }
  }

  /** Paints and plays the project with the current settings from now on. */
  takeSettings(): void {
    const settings = this.host.settings();
    this.previewSettings = settings;
    if (!this.timeline.effects) return;
    this.source.muted = settings.mute;
    this.source.volume = settings.originalVolume;
  }

  /** Returns to the raw clip, for example because there is no plan any more. */
  leaveProjectPreview(): void {
    this.stopTimeline();
    Object.assign(this.timeline, NO_PROJECT);
    this.source.muted = false;
    this.source.volume = 1;
    this.showRawClip();
  }

  clearSource(): void {
    this.otherPlayers.closeExpanded();
    this.closeClip();
    unload(this.source);
    this.selected = '';
    this.leaveProjectPreview();
  }

  selectSource(clip: SourceClip | undefined, start = Number.NaN, segmentId = ''): void {
    if (!clip || this.host.state.job) return;
    this.clearSource();
    this.selected = clip.id;
    this.timeline.segmentId = segmentId;
    this.openClip(clip, () => {
      if (Number.isFinite(start)) this.source.currentTime = clamp(start, 0, clip.duration);
    });
    this.showRawClip();
    this.host.render();
  }

  /** True if the clock moves the position, false if the source player does. */
  private get runsByClock(): boolean {
    return this.timeline.kind === 'black' || this.timeline.held;
  }

  private startClock(): void {
    this.clockBase = this.timeline.position;
    this.clockStarted = performance.now();
  }

  private notify(): void {
    for (const listener of [...this.listeners]) listener();
  }

  private showRawClip(): void {
    this.surface.hidden = true;
    this.source.hidden = !this.sourceUrl;
    this.source.controls = true;
  }

  private hideSource(): void {
    this.source.hidden = true;
    this.source.controls = false;
  }

  private closeClip(): void {
    this.source.onloadedmetadata = null;
    this.source.onseeked = null;
    this.source.onerror = null;
    if (this.sourceUrl) URL.revokeObjectURL(this.sourceUrl);
    this.sourceUrl = '';
  }

  private openClip(clip: SourceClip, onMetadata: () => void): void {
    this.closeClip();
    this.frameChecks = 0;
    this.sourceUrl = URL.createObjectURL(clip.file);
    this.source.onloadedmetadata = onMetadata;
    this.source.src = this.sourceUrl;
  }

  private stopWith(text: string): void {
    this.stopTimeline();
    this.host.message(text, true);
  }

  /** Stops with a message. The user can't confirm effects that couldn't be shown. */
  private failed(text: string): void {
    this.stopWith(text);
    this.host.effectsShown(false);
  }

  private wantsSound(): boolean {
    const settings = this.host.settings();
    const hasFlashSound = wantsFlashSound(settings) && this.host.timeline().some(entry => entry.kind === 'black');
    return (
      hasFlashSound ||
      wantsMusic(this.otherPlayers.sounds().music, settings) ||
      (!settings.mute && this.host.state.dialogue !== null)
    );
  }

  private async loadWithSound(point: TimelinePoint, generation: number): Promise<void> {
    const { music, flashSound } = this.otherPlayers.sounds();
    this.timeline.loading = true;
    try {
      this.audio = createPreviewAudio(music, this.host.settings(), flashSound, this.host.state.dialogue);
      await this.audio.ready;
    } catch (error) {
      if (generation === this.generation) this.stopWith(previewAudioFailure(error));
    }
    if (generation === this.generation) this.loadTimelinePoint(point, generation);
  }

  /** The last painted picture stays until the new one has loaded. An empty picture at every cut would look like a flash. */
  private loadTimelinePoint(point: TimelinePoint, generation: number): void {
    const { timeline, source } = this;
    const clip = this.host.state.clips.find(({ id }) => id === point.clipId);
    if (!clip) return;
    this.audio?.pause();
    const kind = point.kind ?? 'video';
    Object.assign(timeline, {
      loading: kind === 'video',
      kind,
      held: false,
      effects: true,
      segmentId: point.segmentId,
      position: point.timelineTime,
    });
    this.selected = clip.id;
    source.pause();
    source.onloadedmetadata = null;
    this.hideSource();
    this.takeSettings();
    if (point.kind === 'black') {
      this.startClock();
      this.updateTimelinePosition();
      if (timeline.playing) this.requestTick(generation);
    } else {
      this.openVideoPoint(clip, point.sourceTime, generation);
    }
    this.host.render();
  }

  private openVideoPoint(clip: SourceClip, sourceTime: number, generation: number): void {
    const { timeline, source } = this;
    const isCurrent = () => generation === this.generation;
    const ready = async () => {
      source.onseeked = null;
      if (!isCurrent()) return;
      timeline.loading = false;
      timeline.held = source.ended;
      this.startClock();
      this.updateTimelinePosition();
      // Wait for one frame, so that this picture is painted first.
      if (this.draggedTo !== null)
        requestAnimationFrame(() => isCurrent() && this.draggedTo !== null && this.showTimelinePoint(this.draggedTo));
      if (!timeline.playing) return;
      try {
        if (!timeline.held) await source.play();
        this.tickTimeline(generation);
      } catch (error) {
        if (isCurrent()) this.stopWith(`无法播放预览：${messageOf(error)}`);
      }
    };
    // Seek even after a stop. Otherwise the clip's first picture would be shown instead of the one at the position.
    this.openClip(clip, () => {
      if (Math.abs(source.currentTime - sourceTime) <= 0.001) return void ready();
      source.onseeked = ready;
      source.currentTime = clamp(sourceTime, 0, clip.duration);
    });
    source.onerror = () => isCurrent() && this.failed('源片段无法预览，请检查素材。');
  }

  private requestTick(generation: number): void {
    this.frame = requestAnimationFrame(() => this.tickTimeline(generation));
  }

  private tickTimeline(generation: number): void {
    const { timeline } = this;
    if (!timeline.playing || timeline.loading || generation !== this.generation) return;
    const entries = this.host.timeline();
    const index = entries.findIndex(({ id }) => id === timeline.segmentId);
    const entry = entries[index];
    if (entry) this.updateTimelinePosition();
    else this.stopTimeline();
    if (!entry || generation !== this.generation) return;

    const { position, isFinished } = this.progressIn(entry);
    const next = isFinished && pointAt(entries, entries[index + 1]?.timelineStart);
    if (position >= timeline.stopAt - VIDEO_END_MARGIN_SECONDS) this.showTimelinePoint(timeline.stopAt);
    else if (!isFinished) this.requestTick(generation);
    else if (next) this.loadTimelinePoint(next, generation);
    else this.pause();
  }

  private progressIn(entry: TimelineEntry): { position: number; isFinished: boolean } {
    const { position } = this.timeline;
    if (this.runsByClock) return { position, isFinished: position >= entry.timelineEnd - FLASH_END_MARGIN_SECONDS };
    const { currentTime, ended } = this.source;
    return {
      position: Math.min(entry.timelineEnd, entry.timelineStart + Math.max(0, currentTime - entry.start)),
      isFinished: ended || currentTime >= entry.end - VIDEO_END_MARGIN_SECONDS,
    };
  }

  private updateTimelineAudio(): void {
    const entries = this.host.timeline();
    const { audio, timeline, source } = this;
    if (!audio) return;
    const total = timelineDuration(entries);
    const position = clamp(timeline.position, 0, total);
    const flash = timeline.kind === 'black' ? entries.find(({ id }) => id === timeline.segmentId) : undefined;
    const videoRuns = !source.paused && !source.seeking && source.readyState >= source.HAVE_FUTURE_DATA;
    const isPlaying = timeline.playing && !timeline.loading && (this.runsByClock || videoRuns);
    const hasDialogue = !flash && (this.clip?.subtitles ?? []).some(cue => isActive(cue, source.currentTime));
    const transition = flash && {
      id: flash.id,
      offset: flash.start + position - flash.timelineStart,
      duration: flash.timelineEnd - position,
    };
    try {
      audio.update(position, total, hasDialogue, isPlaying, transition);
    } catch (error) {
      this.stopWith(previewAudioFailure(error));
    }
  }

  /** A paused video raises no event when its picture arrives late, so this checks again on the next display frames. */
  private awaitsPicture(): boolean {
    const { source, timeline } = this;
    // A held picture may be much older than the position, so any picture is accepted.
    const isThere = timeline.held && timeline.playing ? frameTime(source) !== null : showsPosition(source);
    if (!source.paused || isThere) this.frameChecks = 0;
    else if (this.frameChecks++ < MAX_FRAME_CHECKS) {
      requestAnimationFrame(() => this.paintEffectsPreview());
      return true;
    }
    return false;
  }

  /** Paints the current picture. Returns false if there is no clip to take the size from. */
  private paint(): boolean {
    const { host, timeline, source, surface, clip } = this;
    const segments = host.activeSegments().filter(segment => segment.enabled !== false);
    const clips = clipsById(host.state.clips);
    const used = [...new Set(segments.flatMap(segment => clips.get(segment.clipId) ?? []))];
    if (!used.length && clip) used.push(clip);
    if (!used.length) return false;
    const settings = timeline.effects
      ? (this.previewSettings ?? host.settings())
      : { ...host.settings(), subtitles: false, watermark: '' };
    const { width, height } = renderGeometry(used, settings);
    // Assigning a size clears and reallocates the canvas, even if the size is the same.
    if (surface.width !== width) surface.width = width;
    if (surface.height !== height) surface.height = height;
    const segment = timeline.effects ? segments.find(({ id }) => id === timeline.segmentId) : undefined;
    const video = timeline.kind === 'black' ? null : source;
    paintPreview(surface, video, frameSettings(settings, segment), { cues: clip?.subtitles, timelineTime: video?.currentTime });
    surface.hidden = false;
    this.hideSource();
    return true;
  }

  /** While effects are reviewed, or if the picture is reframed, starting a raw clip plays the project from that point. */
  private onSourcePreviewPlay(): void {
    const { host, timeline, source } = this;
    if (host.state.job) source.pause();
    // The event arrives late: the video may already be paused again.
    if (source.paused) return;
    this.otherPlayers.silence(false);
    if (timeline.playing || timeline.loading || (host.route() !== 'music' && !this.hasFrameTransform())) return;
    const time = this.currentTimelineTime() ?? nearestProjectTime(this.host.timeline(), this.selected, source.currentTime);
    this.showTimelinePoint(time ?? timeline.position, true);
  }

  private onSourcePause(): void {
    const { timeline, source } = this;
    if (timeline.playing && !timeline.loading && timeline.kind === 'video' && source.paused && !source.ended) this.stopTimeline();
  }
}
