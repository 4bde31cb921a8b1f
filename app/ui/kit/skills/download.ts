import { fileName } from '../../../rules/file-names.ts';
import { type SkillPackage, skillPackageZip, updatePackageContent } from '../../../rules/skill-package.ts';
import { offerDownload } from '../media/save-file.ts';
import { downloadSkillText, versionEnding } from '../media/save-text.ts';

interface Skill {
  name: string;
  content: string;
  version?: number;
  skillPackage?: SkillPackage | null;
}

/** Downloads a text as Markdown, and a package as a ZIP file with `content` as its `SKILL.md`. Returns the file's name. */
export async function downloadSkill(skill: Skill): Promise<string> {
  const current = updatePackageContent(skill.skillPackage, skill.content);
  if (!current) return downloadSkillText(skill);
  const file = `${fileName(skill.name, 'skillText')}${versionEnding(skill.version)}.zip`;
  offerDownload(await skillPackageZip(current), file);
  return file;
}
