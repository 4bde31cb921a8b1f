// Builds the documents of a Jianying draft: its clips follow each other on one video track. Positions and durations on the track
// are in microseconds.
import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { fileName, splitName } from '../rules/file-names.ts';
import { objectOf, stringOf } from '../rules/records.ts';
import { CONTENT_TEMPLATE, META_TEMPLATE } from './templates.ts';

export const CONTENT_FILE = 'draft_content.json';
export const MEDIA_FOLDER = 'media';

const MAX_CLIPS = 200;
const MAX_BYTES = 8 * 1024 ** 3;
const MAX_SECONDS = 86_400;
const MAX_PIXELS = 16_384;
const EXTENSIONS = ['.mp4', '.webm', '.mov', '.m4v', '.mkv'];

export interface DraftClip {
  /**
   * The cleaned name with its extension in lower case, without the position number.
   */
  name: string;
  /** The file in the draft's media folder. Its name begins with the clip's position in the draft. */
  filename: string;
  size: number;
  /** Seconds. */
  duration: number;
  width: number;
  height: number;
}

export const safeName = (value: unknown): string => fileName(stringOf(value), 'jianyingClip');

/**
 * Zero is refused and `most` itself is accepted. `NaN` fails both comparisons, and `Infinity`
 * fails the second.
 */
const isUpTo = (value: unknown, most: number): value is number => typeof value === 'number' && value > 0 && value <= most;
const isCount = (value: unknown, most: number): value is number => isUpTo(value, most) && Number.isInteger(value);

/**
 * Accepts or refuses the list as a whole: the first bad clip throws. The result consists of new
 * objects that hold only the checked fields, so extra properties from the caller don't get
 * through.
 */
export function validateClips(clips: unknown): DraftClip[] {
  if (!Array.isArray(clips) || !clips.length || clips.length > MAX_CLIPS) throw new Failure('请选择 1–200 个视频');
  return clips.map((clip, index) => {
    const { name: given, size, duration, width, height } = objectOf(clip);
    if (
      !isCount(size, MAX_BYTES) ||
      !isUpTo(duration, MAX_SECONDS) ||
      !isCount(width, MAX_PIXELS) ||
      !isCount(height, MAX_PIXELS)
    )
      throw new Failure('视频大小、时长或尺寸无效');
    // Split at both kinds of slash, whatever the system: `..\..\a/b.mp4` leaves `b.mp4`, so no
    // folder from the given name reaches the draft.
    const [stem, extension] = splitName(stringOf(given).split(/[\\/]/).at(-1) ?? '');
    if (!EXTENSIONS.includes(extension.toLowerCase())) throw new Failure('不支持的视频格式');
    const name = safeName(stem) + extension.toLowerCase();
    // The number keeps clips with equal names apart and makes the files sort in draft order. Index
    // 0 gives `001`, and three digits are enough for `MAX_CLIPS`.
    return { name, filename: `${String(index + 1).padStart(3, '0')} ${name}`, size, duration, width, height };
  });
}

/**
 * Describes a clip as a file in the draft's media folder. The path is built from `folder` and
 * nothing is read from disk, so `folder` must be where the draft will finally lie. The duration
 * becomes whole microseconds here: 1.2345678 seconds gives 1234568.
 */
const videoMaterial = (clip: DraftClip, folder: string) => ({
  id: randomUUID(),
  local_material_id: randomUUID(),
  material_id: randomUUID(),
  material_name: clip.name,
  path: join(folder, MEDIA_FOLDER, clip.filename),
  media_path: '',
  type: 'video',
  duration: Math.round(clip.duration * 1_000_000),
  width: clip.width,
  height: clip.height,
  audio_fade: null,
  category_id: '',
  category_name: 'local',
  check_flag: 63487,
  crop_ratio: 'free',
  crop_scale: 1,
  crop: {
    upper_left_x: 0,
    upper_left_y: 0,
    upper_right_x: 1,
    upper_right_y: 0,
    lower_left_x: 0,
    lower_left_y: 1,
    lower_right_x: 1,
    lower_right_y: 1,
  },
});

const speedMaterial = () => ({ id: randomUUID(), type: 'speed', mode: 0, speed: 1, curve_speed: null });

/**
 * Plays the whole video from its beginning, placed at `start` on the track. The segment's
 * `material_id` holds the `id` of the video material, not the field of the same name in that
 * material.
 */
const trackSegment = ({ id, duration }: { id: string; duration: number }, speedId: string, start: number) => ({
  id: randomUUID(),
  material_id: id,
  target_timerange: { start, duration },
  source_timerange: { start: 0, duration },
  speed: 1,
  volume: 1,
  last_nonzero_volume: 1,
  extra_material_refs: [speedId],
  is_tone_modify: false,
  reverse: false,
  visible: true,
  track_attribute: 0,
  track_render_index: 0,
  render_index: 0,
  common_keyframes: [],
  keyframe_refs: [],
  enable_adjust: true,
  enable_color_correct_adjust: false,
  enable_color_curves: true,
  enable_color_match_adjust: false,
  enable_color_wheels: true,
  enable_lut: true,
  enable_smart_color_adjust: false,
  clip: { alpha: 1, flip: { horizontal: false, vertical: false }, rotation: 0, scale: { x: 1, y: 1 }, transform: { x: 0, y: 0 } },
  uniform_scale: { on: true, value: 1 },
  hdr_settings: { intensity: 1, mode: 1, nits: 1000 },
});

/**
 * Returns both documents without writing them. They must agree with each other, so the id, name,
 * version and total duration in `meta` are the same values as in `content`.
 */
export function buildDraft(name: string, folder: string, clips: readonly DraftClip[], platform: NodeJS.Platform) {
  const id = randomUUID();
  const now = Date.now();
  // The spreads below copy only one level, so without this clone the nested objects of the result
  // would be shared with the constant.
  const template = structuredClone(CONTENT_TEMPLATE);
  const system = { ...template.platform, os: platform === 'darwin' ? 'mac' : 'windows' };
  const videos = clips.map(clip => videoMaterial(clip, folder));
  const speeds = clips.map(speedMaterial);
  // Each clip starts where the one before it ended. Clips of 1 and 2.5 seconds start at 0 and
  // 1000000, and the total is 3500000. Adding the rounded durations leaves no gap or overlap
  // between segments.
  let duration = 0;
  const segments = videos.map((video, index) => {
    const start = duration;
    duration += video.duration;
    return trackSegment(video, speeds[index]!.id, start);
  });
  // The canvas takes the size of the first clip, whatever the sizes of the others. The template's
  // size serves only for an empty list.
  const { width, height } = clips[0] ?? template.canvas_config;
  const seconds = Math.floor(now / 1000);
  const content = {
    ...template,
    canvas_config: { ...template.canvas_config, width, height },
    create_time: seconds,
    duration,
    id,
    last_modified_platform: system,
    platform: system,
    materials: { ...template.materials, speeds, videos },
    name,
    tracks: [
      { attribute: 0, flag: 0, id: randomUUID(), is_default_name: false, name: '按顺序导入的视频', segments, type: 'video' },
    ],
    update_time: seconds,
  };
  // The times here are in microseconds, while those in `content` are in whole seconds. Both come
  // from the same `now`, which is in milliseconds.
  const meta = {
    ...structuredClone(META_TEMPLATE),
    draft_fold_path: folder,
    draft_id: id,
    draft_name: name,
    draft_new_version: content.new_version,
    draft_root_path: dirname(folder),
    tm_duration: duration,
    draft_json_file: join(folder, CONTENT_FILE),
    tm_draft_create: now * 1000,
    tm_draft_modified: now * 1000,
  };
  return { content, meta };
}
