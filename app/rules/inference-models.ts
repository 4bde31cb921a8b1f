/** Recognises text models by their ids, because a provider's list may not tell what a model is for. Also makes model lists. */

/** A model as the platform lists it. Prices are in credits per million tokens. */
export interface InferenceModel {
  id: string;
  name?: string;
  billingUnit?: string;
  inputPrice?: number;
  outputPrice?: number;
}

const OTHER_FAMILIES = [
  // Pictures
  'images?|imagen\\d*|imagegen|dall[._-]?e\\d*|flux\\d*|stable[._-]?diffusion|sdxl|sd[._-]?3|midjourney|mj',
  'ideogram|recraft|seedream|seededit|kolors|pixart|playground|nano[._-]?banana',
  // Video
  'video|sora\\d*|veo\\d*|rozudovu|kling|wan\\d*|wanx|cogvideo\\w*|ltx|pika|runway|hailuo|hunyuanvideo',
  't2i|i2i|t2v|i2v',
  // Sound
  'tts|stt|asr|whisper|audio|speech|transcription|transcribe|realtime|suno|music',
  // Search and moderation
  'embedding\\w*|embed|rerank\\w*|moderation',
];
const OTHER_KIND = new RegExp(`(?<![a-z0-9])(?:${OTHER_FAMILIES.join('|')})(?![a-z0-9])`);

/** Unknown ids pass: they may be an operator's own names for text models. */
export const isReasoningModel = (id: unknown): id is string =>
  typeof id === 'string' && id.trim() !== '' && !OTHER_KIND.test(id.trim().toLowerCase());

/** The text models among the ids, each once, in the order of their first appearance. */
export const reasoningModels = (ids: readonly unknown[] = []): string[] => [...new Set(ids.filter(isReasoningModel))];

export function inferencePriceLabel(
  entry?: { billingUnit?: unknown; inputPrice?: unknown; outputPrice?: unknown } | null,
): string {
  if (entry?.billingUnit !== 'tokens' || typeof entry.inputPrice !== 'number' || typeof entry.outputPrice !== 'number')
    return 'Token 价格待配置';
  return `输入 ${entry.inputPrice} / 输出 ${entry.outputPrice} 余额／百万 Token`;
}

/** The entries of a model list: the chosen model first, each with its name and price. */
export function modelChoices(
  chosen: unknown,
  listed: readonly unknown[],
  catalog: readonly InferenceModel[] = [],
): { value: string; label: string }[] {
  return reasoningModels([chosen, ...listed]).map(id => {
    const entry = catalog.find(model => model.id === id);
    return { value: id, label: `${entry?.name || id} · ${inferencePriceLabel(entry)}` };
  });
}
