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

/** The fields whose JSON is hashed, in their order. */
export function personalSkillFields(record: PersonalSkillRecord): PersonalSkillRecord {
  const { id, name, prompt, version, skillPackage, skillNote, source, siteSkill } = record;
  return { id, name, prompt, version, skillPackage, skillNote, source, siteSkill };
}

/** If the digests are equal, the cloud has exactly this entry. */
export const personalSkillDigest = (record: PersonalSkillRecord): Promise<string> =>
  sha256(JSON.stringify(personalSkillFields(record)));
