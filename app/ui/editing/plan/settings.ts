// The settings of the editing page in one record. Functions that take `raw` settings normalise them first, so they also accept
// values from form controls, a stored record, or nothing at all.
import { objectOf } from '../../../rules/records.ts';
import { clamp, readNumber, readText } from './values.ts';

const number = (usual: number, least: number, most: number) => (value: unknown) => clamp(readNumber(value) ?? usual, least, most);

// Adding 0 turns the −0 of a rounded −0.4 into 0.
const integer = (usual: number, least: number, most: number) => (value: unknown) =>
  Math.round(number(usual, least, most)(value)) + 0;

const flag = (usual: boolean) => (value: unknown) => {
  if (value === true || value === 'true' || value === 1) return true;
  if (value === false || value === 'false' || value === 0) return false;
  return usual;
};

/** The first choice is the usual one. */
const choice =
  <const T extends readonly [string, ...string[]]>(...choices: T) =>
  (value: unknown): T[number] =>
    choices.find(allowed => allowed === (typeof value === 'number' ? String(value) : value)) ?? choices[0];

export const USUAL_EPISODE_SECONDS = 120;

/** Records are compared as text, so the order of the fields must not change. */
const FIELDS = {
  mode: choice('story', 'montage'),
  highlightDuration: number(8, 0.25, 120),
  episodeMode: choice('hooks', 'scene', 'duration', 'filename', 'none'),
  episodeDuration: number(USUAL_EPISODE_SECONDS, 5, 1200),
  firstEpisodeDuration: number(USUAL_EPISODE_SECONDS, 0.05, 1200),
  secondEpisodeDuration: number(USUAL_EPISODE_SECONDS, 0.05, 1200),
  flash: flag(true),
  flashDuration: number(0.15, 0.05, 1),
  flashSound: flag(true),
  flashSoundVolume: number(0.55, 0, 1),
  detect: flag(true),
  subtitles: flag(true),
  characters: flag(false),
  watermark: (value: unknown) => readText(value, 120),
  watermarkPosition: choice('top-right', 'top-left', 'bottom-left', 'bottom-right', 'center'),
  watermarkOpacity: number(0.6, 0, 1),
  mute: flag(false),
  format: choice('mp4', 'webm'),
  ratio: choice('source', '16:9', '9:16', '1:1'),
  frameZoom: integer(100, 50, 300),
  frameX: integer(0, -50, 50),
  frameY: integer(0, -50, 50),
  subtitleCleanup: choice('off', 'blur', 'cover'),
  subtitleTop: number(78, 0, 95),
  subtitleHeight: number(14, 1, 40),
  outputShortSide: choice('source', '720', '1080', '1440'),
  outputFps: choice('source', '24', '25', '30', '60'),
  remember: flag(true),
  musicEnabled: flag(true),
  musicVolume: number(0.2, 0, 1),
  originalVolume: number(1, 0, 1),
  musicLoop: flag(true),
  musicStart: number(0, 0, 86400),
  musicFade: number(1, 0, 5),
  musicDucking: flag(true),
};

export type EditingSettings = { [Key in keyof typeof FIELDS]: ReturnType<(typeof FIELDS)[Key]> };

/** Zoom and shift of the picture, for the whole project or for one segment. */
export type Framing = Pick<EditingSettings, 'frameZoom' | 'frameX' | 'frameY'>;

export function normalizeSettings(raw?: unknown): EditingSettings {
  const given = objectOf(raw);
  return Object.fromEntries(Object.entries(FIELDS).map(([key, read]) => [key, read(given[key])])) as EditingSettings;
}

/** The settings that apply to a segment. Its own frame changes the framing and nothing else. */
export function frameSettings(raw: unknown, segment?: { kind?: string; frame?: unknown } | null): EditingSettings {
  const settings = normalizeSettings(raw);
  if (!segment?.frame || segment.kind === 'black') return settings;
  const { frameZoom, frameX, frameY } = normalizeSettings({ ...settings, ...objectOf(segment.frame) });
  return { ...settings, frameZoom, frameX, frameY };
}

export const isReframed = ({ frameZoom, frameX, frameY }: Framing): boolean => frameZoom !== 100 || frameX !== 0 || frameY !== 0;
