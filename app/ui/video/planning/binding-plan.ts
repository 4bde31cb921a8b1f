// Chooses which of the project's assets are sent with a shot prompt. These are the prompt's bindings. A wrong picture wastes a
// paid video. So an asset that the prompt perhaps only talks about isn't bound, and the user is asked to check it.
import { own } from '../../../rules/records.ts';
import { NUMBERED_TOKEN } from '../../../rules/reference-matching.ts';
import { delimiterClass, nameKey } from '../../../rules/references.ts';
import type { ReferenceKind } from '../../kit/contracts/video.ts';
import { declarationNames, firstParagraph } from './declarations.ts';
import { isCameraLabel, type KnownNames, knownNames, QUOTED } from './prompt-layout.ts';
import { type Chunk, type Dialogue, parseAutomationPrompt } from './prompt-parser.ts';

/** The parts of a library asset that planning uses. */
export interface PlanAsset {
  id: string;
  name: string;
  mediaType?: string;
  kind?: string;
  mimeType?: string;
  mediaMissing?: boolean;
  pendingUpload?: boolean;
  uploading?: boolean;
  version?: number;
  cloudAssetId?: unknown;
  dataUrl?: string;
  url?: string;
  characterName?: unknown;
  voiceRole?: unknown;
}

export interface ChosenAsset {
  assetId: string;
  name: string;
}

export interface Binding extends ChosenAsset {
  type: ReferenceKind;
  evidence: string;
  reason: string;
  automatic: boolean;
}

export interface BindingPlan<A extends PlanAsset = PlanAsset> {
  assets: A[];
  bindings: Binding[];
  /** The bindings that the rules found, before the user's own choice replaced them. */
  automatic: Binding[];
  issues: string[];
  missing: string[];
  /** Names without a bound asset, although the prompt declares or refers to them or the user has chosen them. */
  unbound: string[];
  fingerprint: string;
  bindingVersion: 2;
  policyVersion: 1;
  promptText: string;
  speakers: string[];
}

interface PlanChoices {
  /** The user's own choice for this shot; an empty list binds nothing. */
  selection?: readonly ChosenAsset[] | null;
  excluded?: readonly string[];
}

/** The character that each voice speaks for, by the voice's asset id. */
export type VoiceRoles = Record<string, string>;

const RESERVED =
  /^(?:台词|对白|旁白|画外音|音效|声音|音色|人物|角色|主体|场景|背景|道具|镜头\d*|分段\d*|前缀|提示词|正文|时长自检|稳定性|结束|OS|VO)$/i;
const OFF_SCREEN = /画外|旁白|内心|心声|\b(?:OS|VO|O\.S|V\.O)\b/i;
const NEGATED =
  /不要|不能|不得|不出现|未出现|未出场|不出场|没有出现|没出现|没出场|不在场|未在场|不入镜|未入镜|不生成|禁止|不插入|提到|提及|谈起|想起|回忆起/;
const VOICE_WORD = /(?:音色|声音|配音|声线)$/;
const ACTS =
  /^(?:正在?|缓缓|慢慢|突然|随后|继续|轻轻)?(?:[走站坐跑抬低转看望拿握推拉提抱笑哭说问答冲跪躺倒从向在]|出现|入画|出场|显形|立在|留在|靠近)/;
const IMAGINED = /(?:回忆|梦境|幻觉|想象)\s*[:：]|进入回忆|陷入回忆/;
const MENTIONS = `@\\{([^}\\r\\n]+)\\}|@([^${delimiterClass}]+)`;
const MENTION = new RegExp(MENTIONS, 'g');
const MENTION_OR_FIELD = new RegExp(`${MENTIONS}|([^\\s，,、；;:：=]+)\\s*=\\s*@`, 'g');

const MEDIA_FIELDS = new Set(['音色参考', '音频参考', '视频参考', '参考视频']);
const DECLARING_FIELDS = new Set(['主体', '出场人物', '人物', '角色', '场景', '道具']);
const HEARD_FIELDS = new Set(['台词', '画外音', '旁白', '声音', '音色', '音效']);
const SEEN_FIELDS = new Set(['人物站位', '背景', '场景', '道具', '提示词', '正文']);
const LACKING: Record<ReferenceKind, string> = { image: '缺少图片资产', audio: '缺少音色资产', video: '缺少视频资产' };

export const claimsType = (asset: Partial<PlanAsset>, type: 'audio' | 'video'): boolean =>
  asset.mediaType === type || asset.kind === type || Boolean(asset.mimeType?.startsWith(`${type}/`));
const typeOf = (asset: PlanAsset): ReferenceKind =>
  claimsType(asset, 'audio') ? 'audio' : claimsType(asset, 'video') ? 'video' : 'image';

const withoutAt = (token: string) => token.replace(/^@\{(.*)\}$|^@(.*)$/, '$1$2').trim();

function groupBy<T>(items: readonly T[], keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const item of items) {
    const key = keyOf(item);
    groups.set(key, [...(groups.get(key) ?? []), item]);
  }
  return groups;
}

interface Picture<A> {
  asset: A;
  key: string;
  place: number;
}

/** Lookup tables of the library. Make them once for all shots of a batch. */
export interface AssetIndex<A extends PlanAsset> {
  byId: ReadonlyMap<string, A>;
  byName: ReadonlyMap<string, A[]>;
  voicesByRole: ReadonlyMap<string, A[]>;
  /** The pictures by their exact names, each with its position in the library. */
  pictures: ReadonlyMap<string, Picture<A>[]>;
  /** All names that are searched for in a text. */
  spellings: ReadonlySet<string>;
  /** The lengths of these names, by first code unit. With them, a text is searched once instead of once for each name. */
  nameLengths: ReadonlyMap<number, ReadonlySet<number>>;
  names: KnownNames;
  namesAndRoles: KnownNames;
}

export function indexAssets<A extends PlanAsset>(assets: readonly A[], voiceRoles: VoiceRoles): AssetIndex<A> {
  const library = assets.filter(asset => asset.id && asset.name);
  const names = library.map(asset => asset.name);
  const voices = library.filter(asset => typeOf(asset) === 'audio');
  const nameable = library.filter(asset => !RESERVED.test(asset.name));
  const pictures = nameable.filter(asset => typeOf(asset) === 'image');
  const spellings = new Set(nameable.map(asset => asset.name));
  const nameLengths = new Map<number, Set<number>>();
  for (const name of spellings)
    nameLengths.set(name.charCodeAt(0), (nameLengths.get(name.charCodeAt(0)) ?? new Set<number>()).add(name.length));
  return {
    spellings,
    nameLengths,
    byId: new Map(library.map(asset => [asset.id, asset])),
    byName: groupBy(library, asset => nameKey(asset.name)),
    voicesByRole: groupBy(voices, voice => nameKey(own(voiceRoles, voice.id) ?? '')),
    pictures: groupBy(
      pictures.map((asset, place) => ({ asset, key: nameKey(asset.name), place })),
      ({ asset }) => asset.name,
    ),
    names: knownNames(names),
    namesAndRoles: knownNames([...names, ...Object.values(voiceRoles)]),
  };
}

/** Where the library's names occur in the text. Of overlapping names only the longest counts: "顾望舒走来" doesn't mention 顾. */
function namesIn<A extends PlanAsset>(text: string, library: AssetIndex<A>): ReadonlyMap<string, number[]> {
  const found: { name: string; at: number; end: number }[] = [];
  for (let at = 0; at < text.length; at++) {
    for (const length of library.nameLengths.get(text.charCodeAt(at)) ?? []) {
      const name = text.slice(at, at + length);
      if (library.spellings.has(name)) found.push({ name, at, end: at + length });
    }
  }
  const standing: typeof found = [];
  for (const one of found.sort((a, b) => b.name.length - a.name.length))
    if (!standing.some(longer => longer.at < one.end && one.at < longer.end)) standing.push(one);
  const places = new Map<string, number[]>();
  for (const { name, at } of standing) places.set(name, [...(places.get(name) ?? []), at]);
  return places;
}

/** True if the name stands at the start of the clause or after a space, comma or colon, and an action or a place follows. */
const actsAt = (clause: string, name: string, at: number): boolean =>
  (at === 0 || /[\s，,：:]/.test(clause.charAt(at - 1))) && ACTS.test(clause.slice(at + name.length));

/** The clauses that describe what is seen. Speech, text in brackets and negated clauses are left out. */
function visualClauses(text: string, chunks: readonly Chunk[]): { label: string; clause: string; placeKey: string }[] {
  const hasFields = chunks.some(chunk => chunk.known && !HEARD_FIELDS.has(chunk.label));
  const seen = hasFields
    ? chunks.filter(chunk => SEEN_FIELDS.has(chunk.label) || isCameraLabel(chunk.label))
    : [{ label: '动作', value: text }];
  return seen.flatMap(({ label, value }) =>
    value
      .replace(QUOTED, ' ')
      .replace(/（[^）]*）|\([^)]*\)/g, ' ')
      .split(/[\r\n。！？!?；;]/)
      .map(clause => clause.trim())
      .filter(clause => clause && !NEGATED.test(clause))
      .map(clause => ({ label, clause, placeKey: label === '场景' || label === '道具' ? nameKey(clause) : '' })),
  );
}

class Binder<A extends PlanAsset> {
  bindings: Binding[] = [];
  /** Reminders for the user, each with a list of assets. If the user has chosen one of these assets, the reminder is dropped. */
  private readonly reminders = new Map<string, readonly A[]>();
  /** The names that the prompt declares or refers to, with the assets of each name. */
  private readonly named = new Map<string, readonly A[]>();
  private readonly declared = new Set<string>();
  private readonly visibleSpeakers = new Set<string>();

  constructor(
    private readonly library: AssetIndex<A>,
    private readonly excluded: ReadonlySet<string>,
  ) {}

  private isSettled = (asset: A) => this.excluded.has(asset.id) || this.isBound(asset);
  private isBound = (asset: A) => this.bindings.some(binding => binding.assetId === asset.id);

  remind(text: string, settledBy: readonly A[] = []): void {
    this.reminders.set(text, [...(this.reminders.get(text) ?? []), ...settledBy]);
  }

  issues(selection: PlanChoices['selection']): string[] {
    const isOpen = ([, assets]: [string, readonly A[]]) => !selection || !assets.some(this.isBound);
    return [...this.reminders].filter(isOpen).map(([text]) => text);
  }

  unbound(): string[] {
    return [...this.named].filter(([, assets]) => !assets.some(this.isBound)).map(([name]) => name);
  }

  private attach(asset: A, evidence: string, reason: string): void {
    if (this.isSettled(asset)) return;
    const { id: assetId, name } = asset;
    const type = typeOf(asset);
    if (asset.mediaMissing) this.remind(`${name}：原文件已失效，请在资产库重新上传`);
    else if (asset.pendingUpload || asset.uploading) this.remind(`${name}：素材尚未保存完成`);
    else this.bindings.push({ assetId, name, type, evidence, reason, automatic: type === 'audio' });
  }

  /** Binds a single candidate. If there is none or several, the user gets a reminder. */
  private attachOne(candidates: readonly A[], evidence: string, reason: string, issue: { none: string; several: string }): void {
    const [only] = candidates;
    if (!only) this.remind(issue.none);
    else if (candidates.length > 1) this.remind(issue.several, candidates);
    else this.attach(only, evidence, reason);
  }

  private assetsOf = (name: string) => this.library.byName.get(nameKey(name)) ?? [];

  private resolve(name: string, type: ReferenceKind, evidence: string, reason: string): readonly A[] {
    const candidates = this.assetsOf(name).filter(asset => typeOf(asset) === type);
    this.attachOne(candidates, evidence, reason, {
      none: `${name}：${LACKING[type]}`,
      several: `${name}：存在同名资产，请手动选择`,
    });
    return candidates;
  }

  readMediaField({ label, value }: Chunk): void {
    const [line = ''] = value.split('\n', 1);
    for (const token of line.split(/[，,、；;|]+/)) {
      const name = withoutAt(token.trim());
      if (!name || name.includes('=') || /^(?:音频|视频)\d+$/.test(name)) continue;
      this.named.set(name, this.resolve(name, label.includes('视频') ? 'video' : 'audio', value, '明确媒体引用'));
    }
  }

  readDeclaration({ label, value }: Chunk): void {
    const paragraph = firstParagraph(value);
    const evidence = `${label}：${paragraph}`;
    for (const entry of declarationNames(paragraph, this.library.names)) {
      const name = withoutAt(entry.name.replace(/\s*=\s*@(?:(?:图|音频)\d+)?$/, ''));
      // "名称 = @" is split at its spaces, which leaves a lone "=".
      if (!name || name === '=' || RESERVED.test(name)) continue;
      if (NEGATED.test(`${name} ${entry.annotation}`) || /[“”「」]/.test(name)) this.remind(`主体“${name}”含不明确描述，请核对`);
      else if (OFF_SCREEN.test(entry.annotation)) continue;
      else if (VOICE_WORD.test(name)) this.named.set(name, this.resolve(name, 'audio', evidence, '明确音色引用'));
      else {
        this.declared.add(nameKey(name));
        this.named.set(name, this.resolve(name, 'image', evidence, '主体清单'));
      }
    }
  }

  readReferences(unquoted: string): void {
    // The pattern for "名称=@" is slow, because it tries every position. So it is only used if the text has such a place.
    for (const match of unquoted.matchAll(/=\s*@/.test(unquoted) ? MENTION_OR_FIELD : MENTION)) {
      const name = (match[1] ?? match[2] ?? match[3] ?? '').trim();
      if (!name || NUMBERED_TOKEN.test(name) || this.declared.has(nameKey(name))) continue;
      const lineSoFar = unquoted.slice(unquoted.lastIndexOf('\n', match.index) + 1, match.index + match[0].length);
      if (NEGATED.test(lineSoFar)) {
        this.remind(`${name}：引用与否定描述冲突，请核对`);
        continue;
      }
      const issue = { none: `${name}：引用资产未找到`, several: `${name}：引用有多个候选，请手动选择` };
      const candidates = this.assetsOf(name);
      this.attachOne(candidates, match[0], '明确引用', issue);
      this.named.set(name, candidates);
    }
  }

  /** Binds the speakers' pictures and voices, and returns the speakers in the order of their first lines. */
  readSpeakers(dialogues: readonly Dialogue[]): string[] {
    const spoken = dialogues.filter(({ role }) => !RESERVED.test(role));
    const speakers: string[] = [];
    for (const [key, lines] of groupBy(spoken, ({ role }) => nameKey(role))) {
      const { role, evidence } = lines[0] as Dialogue;
      speakers.push(role);
      if (lines.some(line => !OFF_SCREEN.test(line.annotation))) {
        this.visibleSpeakers.add(key);
        this.resolve(role, 'image', evidence, '本镜头说话人物');
      }
      const voices = this.library.voicesByRole.get(key) ?? [];
      if (voices.some(this.isBound)) continue;
      const issue = { none: `${role}：未绑定人物音色`, several: `${role}：绑定了多个音色，请手动选择` };
      this.attachOne(voices, evidence, `${role}说话 · 人物音色绑定`, issue);
    }
    return speakers;
  }

  readVisualText(text: string, chunks: readonly Chunk[]): void {
    const clauses = visualClauses(text, chunks).map(clause => ({ ...clause, places: namesIn(clause.clause, this.library) }));
    // A clause in the field 场景 or 道具 may be only a name. Find the asset even if the name's letters differ in case or width.
    const fields = clauses.flatMap(({ placeKey }) => this.library.byName.get(placeKey) ?? []).map(({ name }) => name);
    const names = new Set([...clauses.flatMap(({ places }) => [...places.keys()]), ...fields]);
    const pictures = [...names]
      .flatMap(name => this.library.pictures.get(name) ?? [])
      .filter(({ key }) => !this.declared.has(key))
      .sort((a, b) => a.place - b.place);
    const uncertain = new Set<A>();
    for (const { label, clause, placeKey, places } of clauses) {
      for (const { asset, key } of pictures) {
        const standing = places.get(asset.name) ?? [];
        if (placeKey === key || standing.some(at => actsAt(clause, asset.name, at)))
          this.attach(asset, `${label}：${clause}`, '动作或场景依据');
        else if (standing.length && !this.visibleSpeakers.has(key) && !OFF_SCREEN.test(clause)) uncertain.add(asset);
      }
    }
    for (const asset of uncertain) {
      if (!this.isSettled(asset)) this.remind(`${asset.name}：有提及但无法确定本镜头是否出场，请核对`, [asset]);
    }
  }

  takeSelection(selection: readonly ChosenAsset[]): void {
    this.bindings = [];
    for (const { assetId, name } of selection) {
      const asset = this.library.byId.get(assetId);
      if (asset?.name === name) this.attach(asset, '用户在本镜头引用窗口中选择', '手动选择');
      else {
        this.remind(`${name}：手选素材已删除或改名，请重新选择`);
        this.named.set(name, []);
      }
    }
  }
}

/** Bindings in the short form that fingerprints use. */
export const bindingTriples = (bindings: readonly Partial<Binding>[]): unknown[][] =>
  bindings.map(({ assetId, name, type }) => [assetId, name, type]);

/** Returns a plan without its fingerprint, because each caller makes a different one. */
export function bindPrompt<A extends PlanAsset>(
  text: string,
  library: AssetIndex<A>,
  { selection, excluded = [] }: PlanChoices,
): Omit<BindingPlan<A>, 'fingerprint'> {
  const { chunks, dialogues, unquoted } = parseAutomationPrompt(text, library.namesAndRoles);
  const binder = new Binder(library, new Set(excluded));
  for (const chunk of chunks) if (MEDIA_FIELDS.has(chunk.label)) binder.readMediaField(chunk);
  for (const chunk of chunks) if (DECLARING_FIELDS.has(chunk.label)) binder.readDeclaration(chunk);
  binder.readReferences(unquoted);
  const speakers = binder.readSpeakers(dialogues);
  binder.readVisualText(text, chunks);
  const automatic = [...binder.bindings];
  if (IMAGINED.test(unquoted)) binder.remind('本镜头包含回忆或想象，请确认引用属于实际呈现的画面');
  if (selection) binder.takeSelection(selection);
  const { bindings } = binder;
  const issues = binder.issues(selection);
  if (!bindings.length && !issues.length) issues.push('未识别到明确的出场资产，请核对本镜头引用');
  const assets = bindings.flatMap(({ assetId }) => library.byId.get(assetId) ?? []);
  return {
    assets,
    bindings,
    automatic,
    issues,
    missing: issues,
    unbound: binder.unbound(),
    bindingVersion: 2,
    policyVersion: 1,
    promptText: text,
    speakers,
  };
}

export function buildAutomationBindingPlan<A extends PlanAsset>(
  text: string,
  assets: readonly A[],
  options: PlanChoices & { voiceRoles?: VoiceRoles } = {},
): BindingPlan<A> {
  const plan = bindPrompt(text, indexAssets(assets, options.voiceRoles ?? {}), options);
  const fingerprint = JSON.stringify({
    source: text,
    bindings: bindingTriples(plan.bindings),
    media: plan.assets.map(asset => [asset.id, asset.version || 0, asset.cloudAssetId || '', asset.dataUrl || asset.url || '']),
    issues: plan.issues,
    excluded: (options.excluded ?? []).toSorted(),
  });
  return { ...plan, fingerprint };
}
