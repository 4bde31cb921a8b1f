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

/** Puts the fields in a fixed order, because the digest depends on the order. */
export function personalSkillFields(record: PersonalSkillRecord): PersonalSkillRecord {
  const { id, name, prompt, version, skillPackage, skillNote, source, siteSkill } = record;
  return { id, name, prompt, version, skillPackage, skillNote, source, siteSkill };
}

/** The cloud has exactly this entry if it reports the same digest. */
export const personalSkillDigest = (record: PersonalSkillRecord): Promise<string> =>
  sha256(JSON.stringify(personalSkillFields(record)));
