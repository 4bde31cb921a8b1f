// Lets the user test which pictures are matched to a prompt. The test uploads and generates nothing, and changes no library.
// No screen uses this module. Only tests and other unused modules import it.
import { decodeText } from '../../../../rules/bytes.ts';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import {
  type Matchable,
  type MatchMode,
  type MatchResult,
  matchReferenceCandidates,
} from '../../../../rules/reference-matching.ts';
import { assetMediaType, fileStem } from '../../assets/helpers.ts';
import type { PageAsset } from '../../assets/state.ts';
import { isImageFile } from '../../files/kinds.ts';
import { automationSubjectInfo } from '../../tasks/batch-subject.ts';
import { manualBatchPrompts } from '../splitting/by-markers.ts';

/** Provides a prompt and pictures for the test, and takes the pictures that the user has confirmed. */
export interface LabTarget {
  /**
   * `importText` and the other inputs replace this text in the trial only. The segments are read
   * once, in the constructor, and joined by line breaks.
   */
  segments(): string[];
  markers(): { start?: string; end?: string };
  assets(): readonly PageAsset[];
  reloadAssets(): Promise<unknown>;
  /** True once the target's batch runs or has submitted tasks. Pictures can't be applied then. */
  isLocked(): boolean;
  apply(result: { parts: { text: string; images: PageAsset[] }[]; mode: MatchMode; label: string; message: string }): void;
}

interface LabAsset extends Matchable {
  preview: string;
  /** The aliases as they are typed. */
  aliasText: string;
}

interface LabInput {
  prompt: string;
  mode: MatchMode;
  split: 'whole' | 'markers';
  start: string;
  end: string;
  assets: LabAsset[];
}

export interface LabPart extends MatchResult<LabAsset> {
  text: string;
  /** Matches that the user has unticked, by asset id. */
  declined: Set<string>;
}

const MAX_ASSETS = 500;
const MAX_FILE_BYTES = 500_000;
const MAX_CHARACTERS = 100_000;
const MARKERS = { start: '片段', end: '结束' };
const SAMPLE_PROMPT = [
  '片段1\n林川走进竹林，拔出青霜剑。\n结束',
  '片段2\n参考：@林川 @竹林\n林公子停下脚步，侧耳听风。\n结束',
  '片段3\n主体：林川=@，竹林=@\n林川说：“青霜剑还留在山上的旧宅里。”\n结束',
].join('\n\n');

const labAsset = (id: string, name: string, preview = '', aliasText = ''): LabAsset => ({ id, name, preview, aliasText });
const isImage = (asset: PageAsset) => Boolean(asset.id && asset.name) && assetMediaType(asset) === 'image';

export class ReferenceMatchLab {
  input: LabInput;
  parts: LabPart[] | undefined;
  status = '';
  /** Blob addresses made for previews. `change` revokes those that are no longer shown. */
  private readonly made = new Set<string>();
  /**
   * The file that was chosen last. `importText` compares with it after the wait, so that a slow
   * earlier file can't overwrite the text of a later one.
   */
  private reading: File | undefined;

  constructor(
    private readonly target: LabTarget,
    private readonly changed: () => void,
  ) {
    // The defaults replace only a marker that is undefined. An empty text from the target is kept.
    const { start = MARKERS.start, end = MARKERS.end } = target.markers();
    this.input = { prompt: target.segments().join('\n'), mode: 'full', split: 'whole', start, end, assets: [] };
  }

  /**
   * False before a test, because `parts` is undefined then. A single issue in any part blocks the
   * whole result, and unticking a match doesn't remove an issue.
   */
  get canApply(): boolean {
    return this.parts?.every(part => !part.issues.length) ?? false;
  }

  private say(status: string): void {
    this.status = status;
    this.changed();
  }

  /** Any change discards the last result. */
  change(change: Partial<LabInput>, status = '内容已更新，点击“测试关联”查看结果。'): void {
    this.input = { ...this.input, ...change };
    this.parts = undefined;
    // This must come after `input` has its new assets, because an address survives only if one of
    // them still shows it. Deleting from a Set while looping over it is allowed in JavaScript.
    for (const address of this.made) {
      if (this.input.assets.some(({ preview }) => preview === address)) continue;
      URL.revokeObjectURL(address);
      this.made.delete(address);
    }
    this.say(status);
  }

  /**
   * Callers make the address first and then pass the asset to `change`. An address that isn't in
   * the new assets by then is revoked in that same call.
   */
  private addressOf(file: Blob): string {
    const address = URL.createObjectURL(file);
    this.made.add(address);
    return address;
  }

  // ---- Prompt and pictures

  loadSample(): void {
    const assets = [labAsset('demo-role', '林川', '', '林公子'), labAsset('demo-scene', '竹林'), labAsset('demo-prop', '青霜剑')];
    // The markers are reset as well, because the sample text uses exactly these two words.
    this.change(
      { assets, prompt: SAMPLE_PROMPT, split: 'markers', ...MARKERS },
      '已载入 3 个示例名称（无真实图片）。第三段可用于观察“提到但不入镜”的误匹配。',
    );
  }

  readAssets(): void {
    // Takes the first address that isn't empty. A blob gets a new address only if the asset has no
    // other one.
    const previewOf = ({ previewUrl, url, src, dataUrl, blob }: PageAsset) =>
      previewUrl || url || src || dataUrl || (blob ? this.addressOf(blob) : '');
    // Replaces the whole list, so local files and typed aliases are gone afterwards.
    const assets = this.target
      .assets()
      .filter(isImage)
      .map(asset => labAsset(asset.id, asset.name, previewOf(asset)));
    const none = '当前未加载图片资产，可以先选择本地图片测试。';
    this.change({ assets }, assets.length ? `已读取 ${assets.length} 张当前图片资产，未修改原资产。` : none);
  }

  addFiles(files: readonly File[]): void {
    // Counts all chosen files, even those that the filter below would drop: with 498 assets, 3
    // files make 501 and are refused. Checking first also means that a refusal leaves no preview
    // addresses behind.
    if (this.input.assets.length + files.length > MAX_ASSETS) {
      this.say('测试素材最多 500 张，请先移除部分素材。');
      return;
    }
    // The random id doesn't belong to a library asset, so `libraryImage` will refuse such a
    // picture when the result is applied.
    const added = files.filter(isImageFile).map(file => labAsset(crypto.randomUUID(), fileStem(file.name), this.addressOf(file)));
    this.change({ assets: [...this.input.assets, ...added] });
  }

  async importText(file: File): Promise<void> {
    // Set before the size check, so choosing a file that is too large also cancels an earlier read
    // that is still under way.
    this.reading = file;
    if (file.size > MAX_FILE_BYTES) return this.say('测试 TXT 请小于 500 KB。');
    try {
      const prompt = decodeText(new Uint8Array(await file.arrayBuffer()));
      if (this.reading === file) this.change({ prompt });
    } catch {
      if (this.reading === file) this.say('TXT 读取失败，请重新选择文件。');
    }
  }

  setAliases(asset: LabAsset, aliasText: string): void {
    // Compares objects, not ids, so the caller must pass an asset from the current list. The
    // edited asset becomes a new object, and the earlier one no longer matches anything here or in
    // `remove`.
    this.change({ assets: this.input.assets.map(one => (one === asset ? { ...one, aliasText } : one)) });
  }

  remove(asset: LabAsset): void {
    this.change({ assets: this.input.assets.filter(one => one !== asset) });
  }

  // ---- The trial

  private texts(): string[] {
    const { split, start, end, assets } = this.input;
    const prompt = this.input.prompt.trim();
    if (!prompt) throw new Failure('请先粘贴提示词或载入示例。');
    if (prompt.length > MAX_CHARACTERS) throw new Failure('本次测试请使用 10 万字以内的提示词。');
    if (!assets.length) throw new Failure('请先选择测试图片或载入示例。');
    try {
      // `whole` gives a single part and ignores the markers. Any error while splitting is shown as
      // the message about incomplete segments, and the original error is kept as its cause.
      return split === 'whole' ? [prompt] : manualBatchPrompts(prompt, start, end).shots.map(({ text }) => text);
    } catch (cause) {
      throw new Failure('没有找到完整分段，请检查开始/结束标记，或改选“整篇作为一段”。', { cause });
    }
  }

  test(): void {
    const { mode } = this.input;
    // Splits at commas, semicolons, 、 and |, so "林公子，剑客" gives two aliases. Text without a
    // separator gives one alias, an empty field gives one empty alias, and spaces around a name
    // are kept.
    const assets = this.input.assets.map(asset => ({ ...asset, aliases: asset.aliasText.split(/[,，、;；|]/) }));
    try {
      // Strict names are worked out from each part's own text. Every part starts with an empty
      // `declined`, so a new test ticks all matches again.
      this.parts = this.texts().map(text => ({
        ...matchReferenceCandidates(text, assets, { mode, strictNames: automationSubjectInfo(text).bindingNames }),
        text,
        declined: new Set(),
      }));
    } catch (error) {
      this.parts = undefined;
      this.say(messageOf(error));
      return;
    }
    // Counts matches per part: a picture that is matched in three parts counts three times.
    const total = this.parts.flatMap(part => part.matches).length;
    const problems = this.parts.flatMap(part => part.issues).length;
    const caution = mode === 'full' ? '全文匹配不理解对白、否定或代词，请取消误匹配图片的勾选。' : '';
    this.say(
      `测试完成：${this.parts.length} 段，共 ${total} 次图片匹配，${problems} 项待处理。${caution} 点击“应用到自动运行”才会带入已确认图片；尚未提交生成。`,
    );
  }

  tick(part: LabPart, assetId: string, isConfirmed: boolean): void {
    // Edits the set in place, so `parts` stays the same object and `apply` doesn't take a tick for
    // a new test.
    if (isConfirmed) part.declined.delete(assetId);
    else part.declined.add(assetId);
    this.changed();
  }

  private libraryImage({ id, name }: LabAsset): PageAsset {
    // Both id and name must agree, so a renamed picture is refused. The result is the library's
    // own asset, not the trial's reduced entry, and the sample's entries fail here unless the
    // library has the same id and name.
    const image = this.target.assets().find(asset => asset.id === id && asset.name === name && isImage(asset));
    if (image) return image;
    throw new Failure(
      `“${name}”不是当前资产库中的图片，或已被改名。请先存入资产库，再读取当前图片资产重新测试；示例不能用于生成。`,
    );
  }

  /** Hands the confirmed pictures to the target, without submitting anything. Returns whether that worked. */
  async apply(): Promise<boolean> {
    // Keeps the tested result, to compare it with `parts` after the wait below.
    const { parts: tried, target } = this;
    const refuseLocked = () => {
      if (target.isLocked()) throw new Failure('当前批次运行中或已有提交记录，请停止并清空自动运行面板后再应用。');
    };
    try {
      if (!tried || !this.canApply) throw new Failure('提示词或素材已变化，请重新测试。');
      refuseLocked();
      await target.reloadAssets();
      // During the reload the user may have edited something, which clears `parts`, or tested
      // again, which makes a new array. Comparing the objects detects both.
      if (this.parts !== tried) throw new Failure('测试内容已变化，请重新测试后应用。');
      // Checked a second time, because the batch may have started during the reload.
      refuseLocked();
      // `declined` is read only now, so ticks made during the reload count. Unticked pictures
      // aren't looked up and can't cause a refusal. If one ticked picture is refused, the error
      // leaves before `target.apply`, so nothing is applied in part.
      const parts = tried.map(({ text, matches, declined }) => ({
        text,
        images: matches.filter(({ asset }) => !declined.has(asset.id)).map(({ asset }) => this.libraryImage(asset)),
      }));
      // A trial in any mode other than `full` is handed over as `explicit`, including `strict`.
      target.apply({
        parts,
        mode: this.input.mode === 'full' ? 'full' : 'explicit',
        label: `已应用确认的图片关联 · ${parts.length} 段（修改识别方式将重新匹配）`,
        message: '已应用确认的图片列表，请检查图片数量并点击开始。尚未提交生成。',
      });
      return true;
    } catch (error) {
      this.say(messageOf(error));
      return false;
    }
  }
}
