import { Failure } from './failure.ts';
import { cut } from './text.ts';

/** Cleans the names of files and numbers them if they exist already. */

export interface NameRule {
  /** Replaces characters that file names can't contain. */
  bad: '_' | ' ';
  /** More characters to replace, besides those that every rule replaces. */
  also?: RegExp;
  /** The name is cut to this length, in UTF-16 units. A kept extension doesn't count. */
  cut?: number;
  /** For names that keep their extension: its greatest length, including the dot. */
  extension?: number;
  /** The name to use if cleaning leaves nothing. */
  empty: string | (() => string);
  /** Put before a name that Windows reserves for a device. */
  device?: string;
  /** Existing folders are found by this name, so the way it is cut must never change. */
  exact?: true;
  /** Runs of white space become one `bad` character. */
  spaces?: true;
  /** An ending that is removed before the name is cut. */
  drop?: RegExp;
}

const utcDay = () => new Date().toISOString().slice(0, 10);

export const nameRules = {
  library: { bad: '_', cut: 60, empty: '未命名', device: '_', exact: true },
  download: { bad: '_', cut: 120, extension: 20, empty: '下载文件', device: '_' },
  deliveredVideo: { bad: '_', cut: 120, empty: 'rozudovu-video' },
  package: { bad: '_', spaces: true, empty: () => `rozudovu_videos_${utcDay()}` },
  skillText: { bad: '_', also: /\x7f/g, cut: 100, empty: 'Skill', device: 'Skill-', drop: /\.(?:md|markdown|txt)$/i },
  canvasMedia: { bad: '_', cut: 120, empty: '素材' },
  image: { bad: ' ', also: /[#@]/g, spaces: true, cut: 28, empty: 'AI生图' },
  jianyingClip: { bad: ' ', cut: 70, empty: '视频' },
  editedShot: { bad: ' ', cut: 100, empty: '镜头' },
  timelineShot: { bad: ' ', cut: 160, empty: '镜头' },
} as const satisfies Record<string, NameRule>;

const FORBIDDEN = /[\\/:*?"<>|\x00-\x1f]/g;
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;
const TRAILING = /(?<![.\s])[.\s]+$/;

/** Stem and extension; a name whose only dot is its first character has no extension. */
export function splitName(name: string): [stem: string, extension: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

export function fileName(text: string, kind: keyof typeof nameRules | NameRule): string {
  const rule: NameRule = typeof kind === 'string' ? nameRules[kind] : kind;
  let name = rule.spaces ? text.trim() : text;
  name = name.replace(FORBIDDEN, rule.bad);
  if (rule.also) name = name.replace(rule.also, rule.bad);
  if (rule.spaces) name = name.replace(/\s+/g, rule.bad);
  if (rule.drop) name = name.replace(rule.drop, '');
  if (rule.bad === ' ') name = name.trim();
  const empty = () => (typeof rule.empty === 'string' ? rule.empty : rule.empty());
  const guard = (name: string) => (rule.device && DEVICE.test(name) ? rule.device + name : name);

  if (rule.exact) return guard(name.replace(/[. ]+$/, '').slice(0, rule.cut) || empty());
  name = name.replace(TRAILING, '');
  if (rule.extension !== undefined) {
    const [stem, extension] = splitName(guard(name || empty()));
    return cut(stem, rule.cut ?? stem.length) + cut(extension, rule.extension).replace(TRAILING, '');
  }
  if (rule.cut !== undefined) name = cut(name, rule.cut).replace(TRAILING, '');
  return guard(name || empty());
}

type Numbering = 'a (1).x' | 'a(1).x' | 'a (2)' | 'a_2';

const numbered: Readonly<Record<Numbering, (name: string, n: number) => string>> = {
  'a (1).x': (name, n) => splitName(name).join(` (${n})`),
  'a(1).x': (name, n) => splitName(name).join(`(${n})`),
  'a (2)': (name, n) => `${name} (${n + 1})`,
  a_2: (name, n) => `${name}_${n + 1}`,
};

/** The name itself, or its first numbered form that is not taken. `taken` may also reserve a free name. */
export async function freeName(
  name: string,
  taken: (name: string) => boolean | Promise<boolean>,
  style: Numbering,
  most = 10_000,
): Promise<string> {
  if (!(await taken(name))) return name;
  for (let n = 1; n < most; n++) {
    const candidate = numbered[style](name, n);
    if (!(await taken(candidate))) return candidate;
  }
  throw new Failure('同名文件过多，请更换名称');
}

/** Like `freeName`, for a known set of names. */
export function freeNameAmong(name: string, taken: { has(name: string): boolean }, style: Numbering): string {
  let candidate = name;
  for (let n = 1; taken.has(candidate); n++) candidate = numbered[style](name, n);
  return candidate;
}
