/** A Skill with companion files: inert data, checked the same way by pages and main process. */
export interface SkillPackage {
  format: 1;
  entry: 'SKILL.md';
  files: { path: string; data: string }[];
}
