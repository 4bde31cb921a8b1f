import { fileName } from '../../../rules/file-names.ts';
import { offerDownload } from './save-file.ts';

/** Downloads a text as a Markdown file and gives the file's name. */
export function downloadSkillText({ name, content }: { name: string; content: string }): string {
  const file = `${fileName(name, 'skillText')}.md`;
  offerDownload(new Blob([content], { type: 'text/markdown;charset=utf-8' }), file);
  return file;
}
