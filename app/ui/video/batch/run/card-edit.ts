// What a shot asks for once the user has changed its prompt on the card of its task. There the references are named by their
// places in the request, and listed in rows above the text; a shot names them as the library does, and its rows are written anew.
import { isDelimiter, literal } from '../../../../rules/references.ts';
import { stripFixedPromptFromEnd } from '../../composer/drafts.ts';
import { taskReferenceTokens } from '../../tasks/images.ts';
import type { ReferenceImageItem, VideoTaskRecord } from '../../tasks/record.ts';
import type { BatchShot } from '../records/batch.ts';

/** A reference that the user has uploaded for one shot is no asset of the library. */
export const assetIdOf = ({ id, assetId }: Pick<ReferenceImageItem, 'id' | 'assetId'>): string => assetId || `manual-${id}`;

const mentionOf = (name: string) => ([...name].some(isDelimiter) ? `@{${name}}` : `@${name}`);

/** A row that names references and says nothing else. One whose reference was removed has only its name. */
const rowOf = (names: readonly string[]) =>
  new RegExp(`^(?:图片|视频|音频|音色)参考：(?:[^=]*=(?:${names.map(name => literal(mentionOf(name))).join('|')})?(?:，|$))+$`);

export function shotOfCard(
  task: Pick<VideoTaskRecord, 'prompt' | 'fixedPrompt' | 'images' | 'media'>,
): Pick<BatchShot, 'text' | 'selection'> {
  const { prompt, fixedPrompt = '', images, media } = task;
  let text = '';
  let done = 0;
  for (const { item, start, end } of taskReferenceTokens(prompt, images, media)) {
    if (!item?.name) continue;
    text += `${prompt.slice(done, start)}${mentionOf(item.name)}`;
    done = end;
  }
  const row = rowOf([...images, ...media].map(({ name }) => name));
  const lines = (text + prompt.slice(done)).split('\n');
  while (lines[0] !== undefined && row.test(lines[0].trim())) lines.shift();
  return {
    text: stripFixedPromptFromEnd(lines.join('\n'), fixedPrompt),
    selection: [...images, ...media].map(item => ({ assetId: assetIdOf(item), name: item.name })),
  };
}
