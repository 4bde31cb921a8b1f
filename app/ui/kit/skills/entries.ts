// The entries of an account's Skill library, and the page around the library.
import { promptRows } from '../../../rules/library-items.ts';
import type { SkillPackage } from '../../../rules/skill-package.ts';
import type { PersonalSkillRecord } from '../../../rules/skill-record.ts';
import type { LibrarySession } from '../assets/library-session.ts';
import type { LibraryAsset } from '../contracts/projects.ts';

export interface SkillEntry extends LibraryAsset {
  skillPackage?: SkillPackage | null;
  skillNote?: string;
  skillNoteVersion?: number;
  source?: string;
  updatedAt?: string;
}

/** How an entry's id begins. It never changes. */
export type SkillType = 'skill' | 'template';
export const TYPE_NAMES: Record<SkillType, string> = { skill: 'Skill', template: '提示词模板' };
export const typeOf = ({ id }: SkillEntry): SkillType => (id.startsWith('skill-') ? 'skill' : 'template');

export interface SkillLibraryHost {
  /** Once it has left the page, the library draws and sends nothing more. */
  root: HTMLElement;
  session: LibrarySession;
  /** Reads the account's assets anew. */
  refresh(): Promise<void>;
  getAssets(): readonly LibraryAsset[];
  /** What was put off while a form was open can be done. */
  formClosed?(): void;
  /** Appends the text to the prompt from which the library was opened. */
  apply?(text: string): Promise<void>;
}

export const entriesOf = (host: SkillLibraryHost): SkillEntry[] => promptRows(host.getAssets());

/** Older versions kept such a text in place of a Skill of the service. */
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
