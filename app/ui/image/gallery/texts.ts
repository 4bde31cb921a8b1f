// The texts that the gallery shows about an image.
import { notice } from '../../../rules/notice.ts';
import { ledgerText } from '../../../rules/prices.ts';
import { own } from '../../../rules/records.ts';
import { expiryOf } from '../../kit/media/gallery-media.tsx';
import { type ImageResultRecord, isExpired, isInline, isMissing, isReady, lossReason } from '../records/record.ts';

const HOUR = 3_600_000;

const BILLING_LABELS = {
  refunded: '已退款',
  partial_refund: '部分退款',
  refund_pending: '退款待处理',
  charged: '已扣费',
  free: '免扣费',
  pending: '待核对',
  not_charged: '未扣费',
};

/**
 * Drops empty parts, so callers can pass `condition && text` directly. For example, ('a', 0,
 * false, 'b') gives 'a · b', without a stray separator.
 */
const joined = (...parts: (string | false | 0 | undefined)[]) => parts.filter(Boolean).join(' · ');

export const progressText = (record: ImageResultRecord): string => record.progressStatus || '正在恢复任务…';

export function billingText({ billing, error }: ImageResultRecord): string {
  // Without billing data, only a failed record gets a text, because its charge and refund are
  // still open. For other records the empty string lets `detailsOf` leave the line out.
  if (!billing) return error ? '扣费与退款状态待核对，请查看消费明细' : '';
  const { expected, actual, refunded, status = '' } = billing;
  // A missing status becomes '' and, like a status that the table doesn't list, gets the general
  // label instead of showing undefined.
  const label = own(BILLING_LABELS, status) ?? '状态待核对';
  return `本批次预计 ¥${ledgerText(expected)} · 实际扣费 ¥${ledgerText(actual)} · 已退款 ¥${ledgerText(refunded)}（${label}）`;
}

/**
 * The first case that applies wins: a lost image, then a local file, then the asset library, and
 * only then the server's time limit. A saved image therefore shows no expiry warning.
 */
export function imageRetentionText(record: ImageResultRecord, now = Date.now()): string {
  const loss = lossReason(record);
  if (loss) return loss;
  if (record.localSaved) return record.saved ? '已保存本地并存入资产库' : '已自动保存到项目图片文件夹，可打开文件位置';
  if (record.saved) return '已归档到资产库，不受临时结果到期影响';
  const expiry = expiryOf(record);
  // Without a finite expiry there is no date to format, so only general advice is given.
  if (!Number.isFinite(expiry)) return '建议及时下载或存入资产库';
  // With an expiry two hours ahead, the text starts with the warning, since 2 is within the 3
  // hours; with five hours ahead it gives only the date. Once the expiry is reached, the last line
  // of the function replaces this text.
  const until = `${expiry - now <= 3 * HOUR ? '即将过期 · ' : ''}服务器保留至 ${new Date(expiry).toLocaleString('zh-CN')}`;
  const advice = isInline(record.dataUrl) ? '本机缓存有副本，尚未保存为文件，请下载或归档' : '请及时下载或归档';
  return joined(expiry <= now ? '服务器临时结果已到期' : until, advice);
}

/** True if the image is in neither the asset library nor the project's folder, and the cloud keeps it for a day at most. */
export const isExpiring = (record: ImageResultRecord, now = Date.now()): boolean =>
  isReady(record) && !record.saved && !record.localSaved && !lossReason(record) && expiryOf(record) - now <= 24 * HOUR;

export function detailsOf(record: ImageResultRecord): { description: string; note: string } {
  // The default of 0 for `width` makes the comparison below false for a record without a size, so
  // no 'undefined×undefined' appears.
  const { name, ratio, width = 0, height, error, pending } = record;
  const state = error ? notice.error(error) : pending ? progressText(record) : '生成完成';
  return {
    description: joined(name, ratio, width > 0 && `${width}×${height}`, state),
    note: [billingText(record), isReady(record) && imageRetentionText(record)].filter(Boolean).join('\n'),
  };
}

export function subtitleOf(record: ImageResultRecord): string {
  const { resolution, ratio, width, height, saved, pending, error } = record;
  // `press` is false for a missing image, and `joined` then leaves it out. It is used only if the
  // record is neither saved, pending nor failed.
  const press = isExpired(record) ? '点击卡片选择' : !isMissing(record) && '点击查看大图';
  const state = saved ? '已存入资产库' : pending ? '完成后自动更新' : error ? '可查看详情后重试' : press;
  // The ratio is preferred to the pixel size. A width of 0 or undefined is dropped by `joined`.
  return joined(resolution?.toUpperCase(), ratio || (width && `${width} × ${height}`), state);
}

export function localSaveNote(record: ImageResultRecord): string {
  // Checked before `localSaved`, so that a record whose file is gone doesn't still claim to be
  // saved.
  if (isMissing(record)) return '文件已移除，请恢复或重新导入';
  if (record.localSaved) return '已自动保存本地';
  if (record.localSaveState === 'error') return record.localSaveError ?? '';
  return record.localSaveState === 'saving' ? '正在自动保存…' : '等待自动保存…';
}

export function summaryOf(images: readonly ImageResultRecord[]): string {
  if (!images.length) return '本项目的图片会显示在这里';
  const pending = images.filter(image => image.pending).length;
  const failed = images.filter(image => image.error).length;
  // Counts of zero disappear: 3 ready, 0 pending and 1 failed give '3 张作品 · 1 张待重试'. The count of
  // ready images is a string and stays even at 0.
  return joined(`${images.filter(isReady).length} 张作品`, pending && `${pending} 张生成中`, failed && `${failed} 张待重试`);
}
