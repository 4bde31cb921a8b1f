// Turns an order into records, a record into the request that starts its job, and the cloud's answer into changes of a record.
import type { ImageReference } from '../../kit/contracts/image.ts';
import type { ImageToCopy } from '../../kit/image-copy.ts';
import { hasEnded, type ImageGenerationJob, type ImageJobRequest, jobImagePath, newImageJobId } from '../../kit/image-job.ts';
import { type ImageResultRecord, imageBaseName, isInline, type SourceAsset } from '../records/record.ts';

/** What one job is to make. */
export interface ImageOrder {
  prompt: string;
  ratio: string;
  count: number;
  steps: number;
  resolution: string;
  reference?: ImageReference | null;
  sourceAsset?: SourceAsset;
}

/**
 * The records of one order share a job id and differ by index: a count of 3 gives ids ending in
 * -0, -1 and -2. Other code rebuilds these ids from job and index, so the pattern must stay the
 * same. Each record keeps the count of the whole order.
 */
export function createImageJob(order: ImageOrder, home: { owner: string; projectId: string }): ImageResultRecord[] {
  // The reference and the source asset are taken out because they are stored in another form: the
  // reference under `referenceImage` with only its address and name, the asset as a separate copy
  // for each record.
  const { reference, sourceAsset, ...asked } = order;
  const jobId = newImageJobId();
  const createdAt = Date.now();
  return Array.from({ length: order.count }, (_, index) => ({
    id: `${jobId}-${index}`,
    jobId,
    jobProtocol: 1,
    index,
    pending: true,
    ...home,
    ...asked,
    ...(reference && { referenceImage: { url: reference.url, name: reference.name } }),
    ...(sourceAsset && { sourceAsset: structuredClone(sourceAsset) }),
    createdAt,
    name: sourceAsset?.name || imageBaseName(index, order.prompt),
  }));
}

/** Orders one image, even if the failed job had several. */
export const retryOrder = (failed: ImageResultRecord): ImageOrder => ({
  prompt: failed.prompt,
  ratio: failed.ratio,
  count: 1,
  steps: failed.steps || 6,
  resolution: failed.resolution || '1k',
  reference: failed.referenceImage,
  sourceAsset: failed.sourceAsset,
});

/**
 * Describes the whole job, not the single image: `count` is that of the order, so one record is
 * enough to send it. The default resolution '1k' is left out, as are absent references and styles.
 */
export const requestOf = ({ sourceAsset, referenceImage, resolution, ...record }: ImageResultRecord): ImageJobRequest => ({
  jobId: record.jobId,
  projectId: record.projectId || '',
  prompt: record.prompt,
  ...(sourceAsset?.styleRef && { styleRef: sourceAsset.styleRef, stylePurpose: sourceAsset.kind }),
  ratio: record.ratio,
  count: record.count,
  steps: record.steps,
  ...(resolution && resolution !== '1k' && { resolution }),
  ...(referenceImage && { referenceImage: referenceImage.url }),
});

/** What is needed to copy the image into the project's folder. */
export const orderedImageOf = ({
  owner,
  projectId,
  id,
  jobId,
  index,
  name,
  prompt,
  sourceAsset,
}: ImageResultRecord): ImageToCopy => ({
  owner,
  projectId,
  id,
  address: jobImagePath(jobId, index),
  name,
  prompt,
  kind: sourceAsset?.kind,
});

/** What changes in a record when the cloud reports this state of its job. */
export function changesFromJob(state: ImageGenerationJob, record: ImageResultRecord): Partial<ImageResultRecord> {
  const { billing, expiresAt } = state;
  // Fields that the answer doesn't contain are omitted rather than set to undefined, so that
  // merging the changes keeps what the record already has.
  const common = { ...(billing && { billing }), ...(expiresAt && { expiresAt }) };
  // Images are matched by their index and not by their place in the list, because a partial result
  // may lack some of them.
  const image = state.images?.find(({ index }) => index === record.index);
  if (image) {
    // Such a record keeps its present `dataUrl`. With 'missing', the removed file is thus not
    // quietly replaced by the cloud's address; size and state are still updated.
    const hasOwnBytes = record.localSaved || record.localSaveState === 'missing' || isInline(record.dataUrl);
    return {
      ...common,
      ...(!hasOwnBytes && { dataUrl: image.dataUrl, mimeType: image.mimeType }),
      width: image.width,
      height: image.height,
      pending: false,
      interrupted: false,
      error: '',
      saved: record.saved ?? false,
    };
  }
  // The job is over and this image did not come. If 4 were ordered and only indexes 0 and 1
  // arrived, records 2 and 3 fail here. The image's own reason goes before that of the job. A
  // record that is no longer pending keeps its earlier error.
  if (hasEnded(state) && record.pending) {
    const reason = state.failures?.find(({ index }) => index === record.index)?.error;
    return { ...common, pending: false, error: reason || state.error || '这张图片生成失败，请查看退款状态' };
  }
  // `accepted` records that the cloud knows the job. `ImageJobs` then no longer takes a 404 as a
  // sign that the order never arrived.
  return { ...common, accepted: true, interrupted: false, progressStatus: state.status === 'queued' ? '排队中…' : '正在生成…' };
}
