import { sha256 } from './bytes.ts';

/** An entry of a personal Skill library as it is copied to the cloud. Both sides compute its digest, so its form is fixed. */
export interface PersonalSkillRecord {
  id: string;
  name: string;
  prompt: string;
  version: number;
  skillPackage: unknown;
  skillNote: string;
  source: string;
  siteSkill: unknown;
}

export function personalSkillText(record: PersonalSkillRecord): string {
  const { id, name, prompt, version, skillPackage, skillNote, source, siteSkill } = record;
  return JSON.stringify({ id, name, prompt, version, skillPackage, skillNote, source, siteSkill });
}

/** Equal digests say that the cloud holds exactly this entry. */
export const personalSkillDigest = (record: PersonalSkillRecord): Promise<string> => sha256(personalSkillText(record));
