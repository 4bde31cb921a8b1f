// Divides a finished prompt document into its segments: the first and last line of each, without gaps between them.
import { cut } from '../../../app/rules/text.ts';

const NUMBER = '[\\d一二三四五六七八九十百零]+';
const heading = (words: string) => new RegExp(`^[\\s#*【[]*(?:(?:${words})\\s*${NUMBER}|第\\s*${NUMBER}\\s*(?:${words}))`, 'i');
/** Heading styles, outermost first. Only the first one that occurs counts, so a segment isn't split at the shots inside it. */
const HEADINGS = [heading('分段|片段|段落|视频|段|segment'), heading('分镜|镜头|场景|场|shot'), /^\s*\d+[.、．)）]/];

function startLines(lines: readonly string[]): number[] {
  const where = (test: (line: string, index: number) => boolean) =>
    lines.flatMap((line, index) => (test(line, index) ? [index] : []));
  const headed = HEADINGS.map(pattern => where(line => pattern.test(line))).find(found => found.length);
  if (headed) return headed;
  const paragraphs = where((line, index) => line.trim() !== '' && !lines[index - 1]?.trim());
  return paragraphs.length > 1 ? paragraphs : where(line => line.trim() !== '');
}

/** Lines count from 1. Text before the first heading belongs to the first segment. */
export function segmentBoundaries(lines: readonly string[]): { title: string; startLine: number; endLine: number }[] {
  const starts = startLines(lines);
  return starts.map((start, index) => ({
    title: cut(lines[start]!.replace(/[#*]/g, '').trim(), 20),
    startLine: index ? start + 1 : 1,
    endLine: starts[index + 1] ?? lines.length,
  }));
}
