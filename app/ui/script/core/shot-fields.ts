// A shot is described either by one free text or by the four fields of the template.
import { Failure } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { cut, isFilled, isText, joins } from '../../../rules/text.ts';
import type { ImportFormat, ShotFieldKey, ShotFields, ShotSlice } from './types.ts';

/** The most characters in one text of a shot, and in one AI request's part of the script. Shots cut by hand may be longer. */
export const SHOT_TEXT_LIMIT = 12000;

export const SHOT_FIELDS: readonly { key: ShotFieldKey; label: string }[] = [
  { key: 'picture', label: '画面描述' },
  { key: 'startFrame', label: '首帧提示词' },
  { key: 'endFrame', label: '尾帧提示词' },
  { key: 'video', label: '视频提示词' },
];

export const DEFAULT_IMPORT_FORMAT: Readonly<ImportFormat> = { record: '===', field: '|||' };

export type TemplateShot = Required<ShotSlice> & { fields: Required<ShotFields> };

export function validateShotFields(fields: unknown): asserts fields is ShotFields | undefined {
  if (fields === undefined) return;
  const valid =
    isObject(fields) &&
    Object.entries(fields).every(
      ([name, value]) => SHOT_FIELDS.some(({ key }) => key === name) && isText(value, SHOT_TEXT_LIMIT),
    );
  if (!valid) throw new Failure('分镜字段无效，每项最多 12000 字');
}

export const joinShotFields = (fields: ShotFields | undefined): string =>
  SHOT_FIELDS.filter(({ key }) => isFilled(fields?.[key]))
    .map(({ key, label }) => `【${label}】\n${fields?.[key]}`)
    .join('\n\n');

const FIELD_HEADING = new RegExp(`(?:^|\\n\\n)【(${SHOT_FIELDS.map(({ label }) => label).join('|')})】\\n`);

/** The inverse of `joinShotFields`. A text of any other form becomes the video prompt. */
export function splitShotFields(text: string): ShotFields {
  const blank = { picture: '', startFrame: '', endFrame: '', video: '' };
  const fields = { ...blank };
  const [, ...parts] = text.split(FIELD_HEADING);
  for (const { key, label } of SHOT_FIELDS) if (parts.includes(label)) fields[key] = parts[parts.indexOf(label) + 1] ?? '';
  return joinShotFields(fields) === text ? fields : { ...blank, video: text };
}

export function shotFieldsPrompt(fields: ShotFields | undefined): string {
  validateShotFields(fields);
  return joinShotFields(fields);
}

function templateFields(segment: string, separator: string, shotNumber: number): Required<ShotFields> {
  const values = segment.split(separator).map(value => value.trim());
  if (values.length !== SHOT_FIELDS.length)
    throw new Failure(`第 ${shotNumber} 镜解析出 ${values.length} 个字段，应为画面、首帧、尾帧、视频共 4 项，请检查分隔符`);
  const [picture, startFrame = '', endFrame = '', video] = values;
  validateShotFields({ picture, startFrame, endFrame, video });
  if (!picture || !video) throw new Failure(`第 ${shotNumber} 镜需要画面描述和视频提示词`);
  return { picture, startFrame, endFrame, video };
}

/** Cuts a text in the template's format into shots. If their texts are joined, they give the whole text, with its separators. */
export function parseDelimitedShots(text: string, format: Partial<ImportFormat> = {}): TemplateShot[] {
  const { record = DEFAULT_IMPORT_FORMAT.record, field = DEFAULT_IMPORT_FORMAT.field } = format;
  if (!isFilled(text)) throw new Failure('请先填写需要解析的原文');
  if (!isFilled(record, 80) || !isFilled(field, 80) || record.includes(field) || field.includes(record))
    throw new Failure('请填写不同且互不包含的镜头分隔符和字段分隔符（最多 80 字）');

  const shots: TemplateShot[] = [];
  const segments = text.split(record);
  let leading = '';
  for (const [index, segment] of segments.entries()) {
    const slice = index < segments.length - 1 ? segment + record : segment;
    if (segment.trim()) {
      const fields = templateFields(segment, field, shots.length + 1);
      const title = cut(fields.picture.replace(/[\r\n].*/s, ''), 80);
      shots.push({ title, text: leading + slice, fields, prompt: shotFieldsPrompt(fields) });
      leading = '';
    } else if (shots.length) shots.at(-1)!.text += slice;
    else leading += slice;
  }
  const texts = shots.map(shot => shot.text);
  if (!joins(texts, text)) throw new Failure('未找到完整分镜，原文未修改');
  return shots;
}
