// Converts every reference sound to one fixed format before it is uploaded, so that the generation service never gets a format it
// can't read.
import { Failure } from '../../../rules/failure.ts';
import { serial } from '../../../rules/queue.ts';
import { convert } from '../../kit/media/convert.ts';

/** Recorded with each uploaded sound. A reference with another profile is converted again before a task is sent. */
export const REFERENCE_AUDIO_PROFILE = 'mp3-44100-stereo-192k-v1';

const MAX_BYTES = 25 * 1024 * 1024;
const TEXTS = {
  broken: '参考音频兼容组件加载或运行失败，请刷新开发预览后重试',
  timeout: '参考音频转换超时，请缩短素材后重试',
};

/** Finished conversions by source file. A converted file is listed as its own conversion, so it isn't converted again. */
const converted = new WeakMap<Blob, File>();
const inTurn = serial();

const mp3Name = (name: string): string => `${name.replace(/\.[^.]+$/, '') || 'reference-audio'}.mp3`;

export async function normalizeReferenceAudio(file: Blob, options: { signal?: AbortSignal } = {}): Promise<File> {
  const { signal } = options;
  if (!(file instanceof Blob) || !file.size || file.size > MAX_BYTES) throw new Failure('请选择不超过 25 MB 的有效参考音频');
  return inTurn(async () => {
    signal?.throwIfAborted();
    const known = converted.get(file);
    if (known) return known;
    const name = file instanceof File ? file.name : '';
    const bytes = await file.arrayBuffer();
    const result = await convert(
      { id: `reference-${crypto.randomUUID()}`, kind: 'reference-audio', bytes, inputName: name, inputType: file.type },
      { ms: 150_000, signal, texts: TEXTS, version: 'reference-audio-1' },
    );
    if (result.type !== 'audio/mpeg' || !result.size || result.size > MAX_BYTES) throw new Failure('参考音频转换结果无效');
    const normalised = new File([result], mp3Name(name), { type: result.type });
    converted.set(file, normalised);
    converted.set(normalised, normalised);
    return normalised;
  });
}

/** Puts the converted file into an upload's form. Anything but sound passes unchanged, with an empty profile. */
export async function prepareReferenceAudioUpload(
  form: FormData,
  options: { signal?: AbortSignal } = {},
): Promise<{ form: FormData; profile: string }> {
  const file = form.get('file');
  const isAudio = file instanceof File && (form.get('mediaType') === 'audio' || file.type.startsWith('audio/'));
  if (!isAudio) return { form, profile: '' };
  const normalised = await normalizeReferenceAudio(file, options);
  const prepared = new FormData();
  for (const [name, value] of form) if (!['file', 'originalName', 'mediaType'].includes(name)) prepared.append(name, value);
  prepared.append('file', normalised, normalised.name);
  prepared.append('originalName', normalised.name);
  prepared.append('mediaType', 'audio');
  return { form: prepared, profile: REFERENCE_AUDIO_PROFILE };
}
