// The entries of an account's Skill library, and what the library needs from the page that shows it.
import { promptRows } from '../../../rules/library-items.ts';
import { encodeBytes, type PackageFile, type SkillPackage } from '../../../rules/skill-package.ts';
import type { PersonalSkillRecord } from '../../../rules/skill-record.ts';
import type { LibrarySession } from '../assets/library-session.ts';
import type { LibraryAsset } from '../contracts/projects.ts';

export interface SkillEntry extends LibraryAsset {
  /** The `data` of a file is null if the file is missing on the disk. */
  skillPackage?: SkillPackage | null;
  skillNote?: string;
  skillNoteVersion?: number;
  source?: string;
  updatedAt?: string;
}

/** An entry's id begins with its type, so the type never changes. */
export type SkillType = 'skill' | 'template';
export const TYPE_NAMES: Record<SkillType, string> = { skill: 'Skill', template: '提示词模板' };
export const typeOf = ({ id }: SkillEntry): SkillType => (id.startsWith('skill-') ? 'skill' : 'template');

export interface SkillLibraryHost {
  /** Once this element has left the page, the library draws and sends nothing more. */
  root: HTMLElement;
  session: LibrarySession;
  /** Reads the account's assets again. */
  refresh(): Promise<void>;
  getAssets(): readonly LibraryAsset[];
  /** Called when a form was closed. Work that was put off while it was open can run now. */
  formClosed?(): void;
  /** Appends the text to the prompt from which the library was opened. */
  apply?(text: string): Promise<void>;
}

export const entriesOf = (host: SkillLibraryHost): SkillEntry[] => promptRows(host.getAssets());

/**
 * Returns an entry's package without the files that were lost, and the paths of the lost files. A lost `SKILL.md` is made again
 * from the entry's text.
 */
export function packageOf({ skillPackage, prompt = '' }: SkillEntry): { skillPackage: SkillPackage | null; lost: string[] } {
  if (!skillPackage) return { skillPackage: null, lost: [] };
  const isLost = ({ path, data }: PackageFile) => data === null && path !== skillPackage.entry;
  const files = skillPackage.files
    .filter(file => !isLost(file))
    .map(file => (file.data === null ? { ...file, data: encodeBytes(new TextEncoder().encode(prompt)) } : file));
  return { skillPackage: { ...skillPackage, files }, lost: skillPackage.files.filter(isLost).map(({ path }) => path) };
}

const MAX_NAMED = 12;
export const namesOf = (paths: readonly string[]): string =>
  paths.slice(0, MAX_NAMED).join('、') + (paths.length > MAX_NAMED ? ` 等 ${paths.length} 个` : '');

/** Older versions stored this text in place of a Skill that the service keeps. */
export const skillReference = (id: string, version: number): string => `【本站Skill:${id}:${version}】`;
export const isSiteSkill = ({ prompt = '' }: SkillEntry): boolean =>
  /^【本站Skill(?:预览)?:[\w-]{1,100}:[1-9]\d*】$/.test(prompt);

export const personalSkillAsset = (entry: SkillEntry): PersonalSkillRecord => ({
  id: entry.id,
  name: entry.name,
  prompt: entry.prompt ?? '',
  version: entry.version ?? 0,
  skillPackage: entry.skillPackage ?? null,
  skillNote: (entry.skillNote ?? '').slice(0, 1000),
  source: entry.source ?? '',
  siteSkill: entry.siteSkill ?? null,
});
