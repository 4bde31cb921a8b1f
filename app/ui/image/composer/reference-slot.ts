// Holds one reference image, for the composer or for a row of a batch. If the image is removed or replaced during its upload, the
// result of that upload is ignored.
import { messageOf } from '../../../rules/failure.ts';
import type { ImageReference } from '../../kit/contracts/image.ts';
import { probeFile } from '../../kit/image-copy.ts';
import { isReferenceFile, uploadReferenceImage } from '../../kit/media/reference-image.ts';
import { latestRunOnly } from '../../kit/scope.ts';

/** How the cloud answers for an upload that it has deleted. */
const GONE = [404, 410];

interface SlotTexts {
  timedOut: string;
  failed: string;
}

export class ReferenceSlot {
  reference: ImageReference | null = null;
  busy = false;
  error = '';
  /** A local address of the chosen file. */
  private preview = '';
  private readonly uploads = latestRunOnly();

  constructor(
    private readonly texts: SlotTexts,
    private readonly onChange: () => void,
  ) {}

  /** The address of the thumbnail. None for a reference that the cloud no longer has. */
  get picture(): string {
    return this.preview || (this.error ? '' : (this.reference?.url ?? ''));
  }

  get isEmpty(): boolean {
    return !this.picture && !this.busy && !this.error;
  }

  /** Doesn't call `onChange`: the caller does that where it is needed. */
  empty(): void {
    this.uploads.end();
    if (this.preview) URL.revokeObjectURL(this.preview);
    this.preview = '';
    this.reference = null;
    this.busy = false;
    this.error = '';
  }

  refuse(error: string): void {
    this.empty();
    this.error = error;
    this.onChange();
  }

  /**
   * Called when the thumbnail can't be loaded. If the cloud no longer has the picture, the error keeps the user from paying for an
   * order without it. The network may also just be away, so only an answer of the cloud counts.
   */
  async checkPicture(): Promise<void> {
    const { reference } = this;
    if (!reference || this.preview || !GONE.includes(await probeFile(reference.url))) return;
    // Compare the addresses: while a page opens, its draft is read twice.
    if (this.reference?.url !== reference.url) return;
    this.error = `参考图“${reference.name}”在云端已过期，请重新选择或移除`;
    this.onChange();
  }

  async upload(file: File): Promise<void> {
    if (!isReferenceFile(file)) return this.refuse('请选择 PNG、JPG 或 WebP 图片，图片内容不能为空');
    this.empty();
    const { current, signal } = this.uploads.begin();
    this.busy = true;
    this.preview = URL.createObjectURL(file);
    this.onChange();
    try {
      const reference = await uploadReferenceImage(file, { signal, timeoutText: this.texts.timedOut });
      if (current()) this.reference = reference;
    } catch (error) {
      if (current()) this.error = messageOf(error, this.texts.failed);
    }
    if (!current()) return;
    this.busy = false;
    this.onChange();
  }
}
