import { fileName } from '../../../rules/file-names.ts';
import { offerDownload } from './save-file.ts';

export const versionEnding = (version = 0): string => (Number.isInteger(version) && version >= 1 ? `-v${version}` : '');

/** Downloads a text as a Markdown file and gives the file's name. */
export function downloadSkillText({ name, content, version }: { name: string; content: string; version?: number }): string {
  const file = `${fileName(name, 'skillText')}${versionEnding(version)}.md`;
  offerDownload(new Blob([content], { type: 'text/markdown;charset=utf-8' }), file);
  return file;
}
