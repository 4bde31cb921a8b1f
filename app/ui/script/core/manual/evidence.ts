// Numbered lists, time ranges and headings may be about anything. They count as shots if every entry mentions the camera.
// Numbered lists and time ranges also count if there is a storyboard title above them.
import type { ManualLine, ManualRow } from './lines.ts';

const STORYBOARD_TITLE =
  /^[ \t#*_]*(?:第\S{1,12}集[ \t]*)?(?:分镜(?:脚本|表|设计|列表|清单|方案)?|镜头(?:清单|列表|脚本|表)|storyboard|shot list)(?:$|[\t ：:—*_-])/i;
const OTHER_LIST = /人物对白|台词清单|对白清单|道具清单|物品清单|角色清单|操作步骤|制作要求|注意事项/;
const CAMERA_TERM =
  /特写|近景|中景|全景|远景|俯拍|仰拍|航拍|跟拍|推镜|拉镜|摇镜|固定机位|固定镜头|过肩镜头|空镜|close[ -]?up|(?:wide|medium|long|tracking|pan|panning) shot|camera (?:moves|pans|tracks)/i;
const VISUAL_FIELD =
  /^(?:景别|运镜|镜头运动|镜头描述|画面|画面描述|画面内容|构图|机位|摄影|visuals?|camera|shot size|framing)[ \t]*[：:]/i;
const TIMED_FIELD = /^(?:时长|时间|duration|time)[ \t]*[：:]/i;

/** What the text between one row and the next contains. */
interface BlockEvidence {
  camera: boolean;
  fields: boolean;
  body: boolean;
}

export interface Evidence {
  hasStoryboardContext(row: ManualLine): boolean;
  blockEvidence(rows: readonly ManualRow[]): BlockEvidence[];
}

/** Searches all lines in advance. Checking a block afterwards takes the same time for any length. */
export function evidenceOf(text: string, lines: readonly ManualLine[]): Evidence {
  const contextBefore = [false];
  for (const { raw, index } of lines)
    contextBefore.push(!OTHER_LIST.test(raw) && (contextBefore[index] || STORYBOARD_TITLE.test(raw)));

  const finder = (pattern: RegExp) => {
    const matchesBefore = [0];
    for (const { raw, index } of lines) matchesBefore.push(matchesBefore[index]! + Number(pattern.test(raw)));
    return (row: ManualRow, next: ManualRow | undefined) =>
      matchesBefore[next?.index ?? lines.length]! > matchesBefore[row.index]! || pattern.test(row.evidenceLead ?? '');
  };
  const hasTerm = finder(CAMERA_TERM);
  const hasVisual = finder(VISUAL_FIELD);
  const hasTimed = finder(TIMED_FIELD);

  return {
    hasStoryboardContext: row => contextBefore[row.index]!,
    blockEvidence: rows =>
      rows.map((row, index) => {
        const next = rows[index + 1];
        const visual = hasVisual(row, next);
        return {
          camera: visual || hasTerm(row, next),
          fields: visual && hasTimed(row, next),
          body: (next?.start ?? text.length) - row.start > row.raw.length + 1,
        };
      }),
  };
}
