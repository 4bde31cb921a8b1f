// Plays music, dialogue track and transition sound with the preview. The picture reports its time on every frame. The sound runs
// on its own clock and restarts only after a jump, so small delays of the picture can't be heard.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { check, createJob, dispose, guarded, isCancellation, type MediaJob } from '../../kit/media/clips/job.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';
import { createFlashSoundPlayer, type Sound, wantsFlashSound } from './flash-sound.ts';
import { createAudioMix, validateMusic } from './mix.ts';

/**
 * Up to this difference the sound keeps its own clock. With the picture at 10.00 s, sound at 10.10
 * s plays on, while sound at 10.20 s is stopped and started again at 10.00 s.
 */
const LARGEST_DRIFT_SECONDS = 0.15;
const FAILED = '配乐预览失败：';

interface Transition {
  id: string;
  /** `offset` is the time since the flash began, `duration` the time until it ends. Both are in seconds. */
  offset: number;
  duration: number;
}

export interface PreviewAudioHandle {
  ready: Promise<void>;
  update(time: number, totalDuration: number, hasDialogue: boolean, shouldPlay?: boolean, transition?: Transition | null): void;
  pause(): void;
  dispose(): void;
}

interface Request {
  time: number;
  duration: number;
  hasDialogue: boolean;
  playing: boolean;
  transition?: Transition | null;
}

/**
 * A failure during startup comes through here twice: `apply` wraps it and the `catch` of `ready`
 * wraps it again. Testing for the prefix keeps it from being shown twice.
 */
export function previewAudioFailure(error: unknown): string {
  const text = messageOf(error, '请重新点击播放。');
  return text.startsWith(FAILED) ? text : FAILED + text;
}

export const wantsMusic = (music: Sound | null | undefined, { mute, musicEnabled, musicVolume }: EditingSettings): boolean =>
  Boolean(music) && !mute && musicEnabled && musicVolume > 0;

/** Every failure ends the preview audio. */
function failed(job: MediaJob, error: unknown): never {
  dispose(job);
  throw isCancellation(error) ? error : new Failure(previewAudioFailure(error), { cause: error });
}

function open(
  job: MediaJob,
  settings: EditingSettings,
  sounds: Record<'music' | 'flash' | 'dialogue', Sound | null | undefined>,
) {
  // Checked before the audio context is created, so unusable music fails without opening one.
  // Music that the settings silence isn't checked at all.
  const musicBuffer = wantsMusic(sounds.music, settings) ? validateMusic(sounds.music, settings) : null;
  if (typeof AudioContext === 'undefined') throw new Failure('当前浏览器不支持配乐预览，请使用 Chrome 或 Edge。');
  const context = new AudioContext();
  job.contexts.add(context);
  // Pairs a project time with the reading of the context's clock at that moment. From time 12 at
  // clock 3, clock 5 means project time 14.
  let anchor = { time: 0, clock: 0 };
  let playing = false;
  // `update` may be called before the browser has allowed sound. Until then the latest request
  // just waits in `request`.
  let resumed = false;
  let request: Request | null = null;
  let soundingTransition: string | undefined;

  const time = () => anchor.time + (playing ? Math.max(0, context.currentTime - anchor.clock) : 0);
  const mix = createAudioMix(context.destination, settings, musicBuffer, job, { time, preview: true }, sounds.dialogue?.buffer);
  const flash = createFlashSoundPlayer(context, context.destination, settings, job, sounds.flash);

  // Callers that pass `time()` have it computed before `playing` becomes false, so a pause stays
  // at the current position. Forgetting the transition lets its sound start again after a jump
  // into the same flash.
  function standAt(seconds: number): void {
    anchor = { time: seconds, clock: context.currentTime };
    playing = false;
    soundingTransition = undefined;
    mix.stop();
    flash.stop();
  }

  function play({ time: wanted, duration, hasDialogue, transition }: Request): void {
    if (context.state !== 'running') throw new Failure('音频已暂停，请重新点击播放。');
    const restarts = !playing || Math.abs(time() - wanted) > LARGEST_DRIFT_SECONDS;
    if (restarts) standAt(wanted);
    playing = true;
    // The mix gets the time that remains: at 60 s of a 90 s project that is 30 s. It must know
    // this before `start`, and it is told again on every playing frame.
    mix.update(duration - wanted, hasDialogue);
    if (restarts) mix.start();
    // Frames within one flash share its id, so its sound starts once and not on each frame. After
    // a restart the id is cleared, and the sound begins at the flash's current offset.
    if (transition?.id === soundingTransition) return;
    soundingTransition = transition?.id;
    if (transition) flash.play(transition.offset, transition.duration);
    else flash.stop();
  }

  function apply(): void {
    if (!resumed || !request || job.disposed) return;
    try {
      if (request.playing) play(request);
      else standAt(request.time);
    } catch (error) {
      failed(job, error);
    }
  }

  // Resume right away, while the user's click still allows the page to play sound.
  const ready = guarded(context.resume(), job, 10_000, '配乐预览启动超时，请重新点击播放。')
    .then(() => {
      check(job);
      if (context.state !== 'running') throw new Failure('浏览器未允许启动音频，请重新点击播放。');
      // Must be set before `apply`, which otherwise returns without playing the request that was
      // waiting.
      resumed = true;
      apply();
    })
    .catch(error => failed(job, error));

  const handle: PreviewAudioHandle = {
    ready,
    update(seconds, total, hasDialogue, shouldPlay = true, transition) {
      const at = { time: Math.max(0, seconds || 0), duration: Math.max(0, total || 0) };
      // At or after the end the request counts as not playing, so the sound stops there. A missing
      // or NaN total becomes 0, and then nothing plays.
      request = { ...at, hasDialogue, playing: shouldPlay && at.time < at.duration, transition };
      apply();
    },
    pause() {
      // Without this, a pause during startup would be undone as soon as `ready` applies the
      // waiting request.
      request = null;
      if (!job.disposed) standAt(time());
    },
    dispose: () => dispose(job),
  };
  return handle;
}

export function createPreviewAudio(
  music: Sound | null | undefined,
  raw: unknown,
  flashSound?: Sound | null,
  dialogue?: Sound | null,
): PreviewAudioHandle {
  const settings = normalizeSettings(raw);
  if (settings.mute || !(wantsMusic(music, settings) || wantsFlashSound(settings) || dialogue))
    return { ready: Promise.resolve(), update() {}, pause() {}, dispose() {} };
  const job = createJob('preview-audio');
  try {
    return open(job, settings, { music, flash: flashSound, dialogue });
  } catch (error) {
    // Here the failure is thrown to the caller directly, because there is no handle yet whose
    // `ready` could reject.
    return failed(job, error);
  }
}
