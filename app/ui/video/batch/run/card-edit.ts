// Turns a prompt that the user has edited on a task's card into the text of its shot. The card names references by their place in
// the request, such as 图1, and lists them in rows above the text. The shot names them as the library does, and has no such rows:
// they are written again for each request.
import { isDelimiter, escapeRegExp } from '../../../../rules/references.ts';
import { stripFixedPromptFromEnd } from '../../composer/drafts.ts';
import { taskReferenceTokens } from '../../tasks/images.ts';
import type { ReferenceImageItem, VideoTaskRecord } from '../../tasks/record.ts';
import type { BatchShot } from '../records/batch.ts';

/** A reference that was uploaded for one shot isn't in the library, so it gets an id of its own. */
export const assetIdOf = ({ id, assetId }: Pick<ReferenceImageItem, 'id' | 'assetId'>): string => assetId || `manual-${id}`;

const mentionOf = (name: string) => ([...name].some(isDelimiter) ? `@{${name}}` : `@${name}`);

/**
 * Matches a row that only lists references. The name of a removed reference stays there, with nothing after the equals sign. A
 * name may itself contain equals signs.
 */
function referenceRowPattern(names: readonly string[]): RegExp {
  const listedName = '(?:[^=]|=(?![@，]))*';
  const mention = names.map(name => escapeRegExp(mentionOf(name))).join('|');
  return new RegExp(`^(?:图片|视频|音频|音色)参考：(?:${listedName}=(?:${mention})?(?:，|$))+$`);
}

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
  const row = referenceRowPattern([...images, ...media].map(({ name }) => name));
  const lines = (text + prompt.slice(done)).split('\n');
  while (lines[0] !== undefined && row.test(lines[0].trim())) lines.shift();
  return {
    text: stripFixedPromptFromEnd(lines.join('\n'), fixedPrompt),
    selection: [...images, ...media].map(item => ({ assetId: assetIdOf(item), name: item.name })),
  };
}
