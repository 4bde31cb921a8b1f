// Makes sure that a batch task is sent with all references that were reviewed for its shot, and with no others. Tasks without
// `automationReferences` are neither checked nor changed.
import { Failure } from '../../../../rules/failure.ts';
import { objectOf } from '../../../../rules/records.ts';
import { nameKey } from '../../../../rules/references.ts';
import type { ReferenceKind } from '../../../kit/contracts/video.ts';
import { promptForRequest } from '../../composer/drafts.ts';
import { bindingTriples } from '../../planning/binding-plan.ts';
import {
  bindingsOf,
  distinctIds,
  filterAutomationImages,
  filterAutomationMedia,
  subjectKeys,
} from '../../tasks/batch-references.ts';
import { fillSubjectFields } from '../../tasks/batch-subject.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../../tasks/record.ts';

type References = AutomationReferences | null | undefined;
type Images = readonly ReferenceImageItem[];
type Media = readonly ReferenceMediaItem[];

export function automationReferenceExpectation(references: References): {
  bindingNames: string[];
  expectedAssetIds: string[];
  expectedCount: number;
  hasExplicitBindings: boolean;
} {
  const clips = distinctIds(references?.allowedMediaAssetIds);
  const bound = bindingsOf(references).map(({ assetId }) => assetId);
  const expectedAssetIds = distinctIds([...distinctIds(references?.allowedAssetIds), ...bound]).filter(id => !clips.includes(id));
  const expectedCount = expectedAssetIds.length;
  return { bindingNames: subjectKeys(references), expectedAssetIds, expectedCount, hasExplicitBindings: expectedCount > 0 };
}

// ---- The prompt that is sent

export const HEADER_LABELS: Record<ReferenceKind, string> = { image: '图片参考：', audio: '音频参考：', video: '视频参考：' };

interface SentReference {
  assetId: string;
  name: string;
  type: ReferenceKind;
  /** What the request calls it: "图1", "视频1", or a voice's own name. */
  tag: string;
  automatic: boolean;
}

/** The bindings whose assets are among the references that are sent. */
export function sentReferences(references: References, images: Images, media: Media): SentReference[] {
  const lists = {
    image: images,
    audio: media.filter(item => item.type === 'audio'),
    video: media.filter(item => item.type === 'video'),
  };
  return bindingsOf(references).flatMap(binding => {
    const { type, assetId, name } = binding;
    const place = lists[type].findIndex(item => item.assetId === assetId);
    if (place < 0) return [];
    const tags = { image: `图${place + 1}`, video: `视频${place + 1}`, audio: lists.audio[place]?.name || name };
    return [{ ...binding, tag: tags[type] }];
  });
}

const headerLine = (type: ReferenceKind, sent: readonly SentReference[]) => {
  const entries = sent.filter(one => one.type === type).map(({ name, tag }) => `${name}=@${tag}`);
  return entries.length ? `${HEADER_LABELS[type]}${entries.join('，')}\n` : '';
};

/** Returns the prompt with the tags of the sent references. Names without a reference stay as they were written. */
export function automationRequestPrompt(
  sourceText: string,
  _missing: readonly string[] = [],
  references: References = null,
  images: Images = [],
  media: Media = [],
): string {
  if (!references) return sourceText;
  const sent = sentReferences(references, images, media);
  if (references.bindingVersion === 2) {
    return headerLine('image', sent) + headerLine('audio', sent) + headerLine('video', sent) + sourceText;
  }
  const voices = sent.filter(({ type }) => type === 'audio');
  const pictures = sent.filter(({ type }) => type === 'image');
  // If a picture and a voice have the same name, the picture's tag is used.
  const tags = new Map([...voices, ...pictures].map(({ name, tag }) => [nameKey(name), tag]));
  const automatic = voices.filter(voice => voice.automatic);
  return headerLine('audio', automatic) + fillSubjectFields(sourceText, tags);
}

// ---- The last check

export const isUploaded = (item: ReferenceImageItem | ReferenceMediaItem): boolean =>
  item.status === 'ok' && /^https?:\/\//i.test(item.url?.trim() ?? '');

function checkSnapshot(task: VideoTaskRecord, references: AutomationReferences): void {
  let snapshot: Record<string, unknown>;
  try {
    snapshot = objectOf(JSON.parse(references.reviewFingerprint ?? ''));
  } catch {
    throw new Failure('镜头引用快照缺失，已阻止提交');
  }
  const carried = [
    ...task.images.map(({ assetId }) => `image ${assetId}`),
    ...task.media.map(item => `${item.type} ${item.assetId}`),
  ];
  const bound = bindingsOf(references).map(({ type, assetId }) => `${type} ${assetId}`);
  const isAsReviewed =
    snapshot.source === references.sourceText &&
    JSON.stringify(snapshot.bindings) === JSON.stringify(bindingTriples(references.bindings ?? [])) &&
    // Stored and regenerated tasks have lost the white space around their prompt.
    task.prompt.trim() === references.sourceText.trim() &&
    new Set(carried).size === carried.length &&
    carried.toSorted().join('\n') === bound.toSorted().join('\n');
  if (!isAsReviewed) throw new Failure('实际素材与镜头引用清单不一致，已阻止提交，请重新核对');
}

/** Throws before anything is sent if the task isn't as it was reviewed. Otherwise writes the prompt that will be sent. */
export function prepareAutomationTask(task: VideoTaskRecord): void {
  const references = task.automationReferences;
  if (!references) return;
  if (references.policyVersion === 1) checkSnapshot(task, references);

  task.media = filterAutomationMedia(task.media, references);
  if (task.media.length !== distinctIds(references.allowedMediaAssetIds).length || !task.media.every(isUploaded)) {
    throw new Failure('已匹配的参考音频或视频未上传完整，任务未提交，请检查素材后重试');
  }
  task.images = filterAutomationImages(task.images, references);
  const { expectedAssetIds, expectedCount, bindingNames } = automationReferenceExpectation(references);
  const isExpected = (image: ReferenceImageItem) => expectedAssetIds.includes(image.assetId ?? '') && isUploaded(image);
  if (task.images.length !== expectedCount || !task.images.every(isExpected)) {
    throw new Failure('已匹配的参考图片未上传完整，任务未提交，请检查图片后重试');
  }
  const bound = bindingsOf(references).map(({ name }) => nameKey(name));
  const missing = bindingNames.filter(name => !bound.includes(name));
  const prompt = automationRequestPrompt(references.sourceText, missing, references, task.images, task.media);
  task.requestPrompt = promptForRequest(prompt, task.fixedPrompt ?? '');
}
