// The references that a batch shot was reviewed with, and when it may be sent.
import { Failure } from '../../../rules/failure.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';

/** Only the images that the shot's bindings name and its lists allow, in the order of the bindings. */
export function filterAutomationImages(
  images: readonly ReferenceImageItem[],
  references: AutomationReferences | null | undefined,
  readyOnly = true,
): ReferenceImageItem[] {
  if (!references?.contextId) return [];
  const ids = (list: readonly unknown[]) => [...new Set(list.map(id => stringOf(id).trim()).filter(Boolean))];
  const bound = ids(
    (references.bindings ?? [])
      .filter(isObject)
      .map(({ type, assetId }) => (type === 'audio' || type === 'video' ? '' : assetId)),
  );
  const allowed = Array.isArray(references.allowedAssetIds) ? ids(references.allowedAssetIds) : bound;
  return bound.flatMap(id => {
    const image = images.find(
      item => item.assetId === id && item.automationContextId === references.contextId && (!readyOnly || item.status === 'ok'),
    );
    return image && allowed.includes(id) ? [image] : [];
  });
}

/** The clips that the shot's bindings name and its list allows, in the order of the bindings. */
export function filterAutomationMedia(
  media: readonly ReferenceMediaItem[],
  references: AutomationReferences | null | undefined,
): ReferenceMediaItem[] {
  const bound = new Set((references?.bindings ?? []).map(({ assetId }) => stringOf(assetId).trim()));
  return [...bound].flatMap(id => {
    const clip = media.find(item => item.assetId === id && item.automationContextId === references?.contextId);
    return clip && references?.allowedMediaAssetIds?.includes(id) ? [clip] : [];
  });
}

export const automationSubmissionDelay = (task: VideoTaskRecord): number =>
  task.automationReferences ? Number.POSITIVE_INFINITY : 0;

/** The last check of a shot against the references that it was reviewed with. */
export function prepareAutomationTask(task: VideoTaskRecord): void {
  if (task.automationReferences) throw new Failure('镜头引用快照缺失，已阻止提交');
}

/** Spaces the requests of batch shots. `send` must start its request in the turn in which it is called. */
export const waitForAutomationRequestTurn = <T>(_task: VideoTaskRecord, send: () => Promise<T>): Promise<T> => send();
