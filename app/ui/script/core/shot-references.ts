// Finds the asset versions that the @ tags in a shot's video text refer to. Tags inside quoted dialogue don't count, and neither
// do names that are only mentioned or said to be absent.
import { Failure } from '../../../rules/failure.ts';
import { normalizeName } from '../../../rules/text.ts';
import { assetIdentity, assetLabel } from './catalog.ts';
import type { StudioAsset } from './types.ts';

/** An episode's asset, with the library image that was chosen for it. */
type ReferableAsset = StudioAsset & { stored?: { name: string } | null };

export interface ShotReference<Asset extends ReferableAsset = ReferableAsset> {
  asset: Asset;
  start: number;
  end: number;
}

const STOPS = `\\s，,。.!！?？:：;；、|()（）【】[\\]{}「」“”"'<>《》=@`;
const TAG = new RegExp(`@(?:\\{([^}\\n]+)\\}|([^${STOPS}]+))`, 'g');
const NEEDS_BRACES = new RegExp(`[${STOPS}]`);

const QUOTE_CLOSERS: Record<string, string> = { '“': '”', '「': '」', '『': '』', '‘': '’' };

const CLAUSE_END = /[\n。！？!?；;，,]/;
const ABSENCE = '(?:不出现|未出现|未出场|不出场|没有出现|没出现|没出场|不在场|未在场|不入镜|未入镜)';
const NEGATIVE_LABEL = /(?:负向(?:约束|提示词)?|禁止事项|排除(?:人物|角色|资产)|negative\s*prompt)\s*[：:]/i;
const DENIED_BEFORE = new RegExp(
  `不要|不能|不得|禁止|没有|不生成|不插入|不使用|不引用|不展示|不包含|提到|提及|谈起|想起|回忆起|${ABSENCE}[\\s：:、@{]*$`,
);
const DENIED_AFTER = new RegExp(`^[\\s}）)\\]】]*(?:${ABSENCE}|(?:仅|只是|只)?(?:在对白中)?被提[到及])`);

/** Replaces every quoted passage by spaces, so that all offsets stay the same. */
export function referenceExecutionText(value: unknown): string {
  const text = String(value ?? '');
  // Skip an opening mark without a later closing mark: searching the rest of the text for each of them would be slow.
  const lastCloser = new Map(Object.values(QUOTE_CLOSERS).map(closer => [closer, text.lastIndexOf(closer)]));
  const openings = /[“「『‘]|"[^"\r\n]*"/g;
  let blanked = '';
  for (let found = openings.exec(text); found; found = openings.exec(text)) {
    const closer = QUOTE_CLOSERS[found[0]];
    if (closer && (lastCloser.get(closer) ?? -1) < found.index) continue;
    if (closer) openings.lastIndex = text.indexOf(closer, found.index) + 1;
    blanked += text.slice(blanked.length, found.index) + text.slice(found.index, openings.lastIndex).replace(/[^\r\n]/g, ' ');
  }
  return blanked + text.slice(blanked.length);
}

/** Whether the asset named from `start` to `end` is really wanted. Quotations in `text` must already be replaced by spaces. */
export function referenceMentionAllowed(text: string, start: number, end: number): boolean {
  const line = text.slice(start ? text.lastIndexOf('\n', start - 1) + 1 : 0, start);
  const before = line.split(CLAUSE_END).at(-1) ?? '';
  const [after = ''] = text.slice(end).split(CLAUSE_END, 1);
  return !NEGATIVE_LABEL.test(line) && !DENIED_BEFORE.test(before) && !DENIED_AFTER.test(after);
}

const namesOf = (asset: ReferableAsset): string[] =>
  [assetLabel(asset), asset.stored?.name, asset.versionName && `${asset.name} · ${asset.versionName}`].flatMap(name =>
    name ? [normalizeName(name)] : [],
  );

export function studioShotReferences<Asset extends ReferableAsset>(
  assets: readonly Asset[],
  text: string,
): ShotReference<Asset>[] {
  const blanked = referenceExecutionText(text);
  return Array.from(blanked.matchAll(TAG)).flatMap(tag => {
    const start = tag.index;
    const end = start + tag[0].length;
    if (!referenceMentionAllowed(blanked, start, end)) return [];
    const name = normalizeName(tag[1] ?? tag[2]!);
    const named = assets.filter(asset => namesOf(asset).includes(name));
    if (named.length > 1) throw new Failure(`「${name}」有同名资产，请使用不同名称或移除该 @ 后手动选择`);
    return named.map(asset => ({ asset, start, end }));
  });
}

/** A tag decides the version. It replaces other versions of the same asset that were matched by name. */
export function applyStudioShotReferences<Asset extends ReferableAsset>(
  matches: readonly Asset[],
  refs: readonly ShotReference<Asset>[],
): Asset[] {
  const tagged = refs.map(ref => ref.asset);
  const identities = new Set(tagged.map(assetIdentity));
  return [...new Set([...matches.filter(asset => !identities.has(assetIdentity(asset))), ...tagged])];
}

export function checkStudioManualReferences(matches: readonly StudioAsset[], refs: readonly ShotReference[]): void {
  const stray = refs.find(ref => !matches.some(asset => asset.id === ref.asset.id));
  if (stray) throw new Failure(`「${assetLabel(stray.asset)}」的 @ 与本镜手选资产不一致，请核对后再导入`);
}

/** Returns the text for video generation. If an asset has a library image, its tags use the name of that image. */
export function studioReferenceDelivery(text: string, refs: readonly ShotReference[]): string {
  return refs.reduceRight((delivered, { asset, start, end }) => {
    const name = asset.stored?.name;
    if (!name) return delivered;
    return delivered.slice(0, start) + (NEEDS_BRACES.test(name) ? `@{${name}}` : `@${name}`) + delivered.slice(end);
  }, text);
}
