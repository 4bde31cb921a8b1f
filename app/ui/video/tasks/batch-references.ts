// Selects the references that may be sent with a task of the batch runner. Other tasks have no `automationReferences`.
import { isObject, stringOf } from '../../../rules/records.ts';
import { nameKey } from '../../../rules/references.ts';
import type { ReferenceKind } from '../../kit/contracts/video.ts';
import { automationSubjectInfo } from './batch-subject.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem } from './record.ts';

type References = AutomationReferences | null | undefined;
type Images = readonly ReferenceImageItem[];
type Media = readonly ReferenceMediaItem[];

export const BATCH_ID_PREFIX = 'hang-';

/** Returns the id of the batch that made the task, or '' if no batch made it. */
export function batchIdOf(task: { automationReferences?: References }): string {
  const id = stringOf(task.automationReferences?.batchId);
  return id.startsWith(BATCH_ID_PREFIX) ? id : '';
}

export const distinctIds = (list: readonly unknown[] | undefined) => [
  ...new Set((Array.isArray(list) ? list : []).map(id => stringOf(id).trim()).filter(Boolean)),
];

/** The bindings of stored tasks may have any form, because older versions wrote them. */
export const bindingsOf = (references: References) =>
  (references?.bindings ?? []).filter(isObject).map(({ assetId, name, type, automatic }) => ({
    assetId: stringOf(assetId).trim(),
    name: stringOf(name),
    type: (type === 'audio' || type === 'video' ? type : 'image') as ReferenceKind,
    automatic: Boolean(automatic),
  }));

export const subjectKeys = (references: References) => [
  ...new Set(automationSubjectInfo(stringOf(references?.sourceText)).bindingNames.map(nameKey)),
];

/** Returns only the images that `bindings` names and `allowedAssetIds` allows, in the order of the bindings. */
export function filterAutomationImages(images: Images, references: References, readyOnly = true): ReferenceImageItem[] {
  if (!references?.contextId) return [];
  const named = references.bindingVersion === 2 ? null : subjectKeys(references);
  const bindings = bindingsOf(references).filter(({ type, name }) => (named ? named.includes(nameKey(name)) : type === 'image'));
  const bound = distinctIds(bindings.map(({ assetId }) => assetId));
  const allowed = Array.isArray(references.allowedAssetIds) ? distinctIds(references.allowedAssetIds) : bound;
  const own = images.filter(image => image.automationContextId === references.contextId && (!readyOnly || image.status === 'ok'));
  return bound.filter(id => allowed.includes(id)).flatMap(id => own.find(image => image.assetId === id) ?? []);
}

/** Like `filterAutomationImages`, but for voices and clips, and with any status. */
export function filterAutomationMedia(media: Media, references: References): ReferenceMediaItem[] {
  const allowed = distinctIds(references?.allowedMediaAssetIds);
  const own = media.filter(
    item => (item.type === 'audio' || item.type === 'video') && item.automationContextId === references?.contextId,
  );
  return distinctIds(bindingsOf(references).map(({ assetId }) => assetId))
    .filter(id => allowed.includes(id))
    .flatMap(id => own.find(item => item.assetId === id) ?? []);
}
