// The public art styles, and the working copy of the one that is being edited. One operation runs at a time.
import { Failure } from '../../../rules/failure.ts';
import type { StylePrompts } from '../../../rules/studio-styles.ts';
import { cut, isFilled } from '../../../rules/text.ts';
import { shrinkToFit } from '../../kit/media/picture.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { AdminConsole } from '../frame/console.ts';
import type { Message } from '../frame/parts.tsx';
import { isUnanswered, request, statusOf, withQuery } from '../frame/request.ts';

export const PURPOSES = {
  base: '纯风格',
  character: '人物生图',
  scene: '场景生图',
  prop: '道具生图',
  storyboard: '分镜',
  video: '视频',
  extraction_character: '人物提取',
  extraction_scene: '场景提取',
  extraction_prop: '道具提取',
  adaptation: '网文转剧本',
};
export type Purpose = keyof typeof PURPOSES;

interface StyleSummary {
  id: string;
  /** 0 until it is saved. */
  version: number;
  name: string;
  enabled: boolean;
}

/** Other fields of the cloud's record are sent back unchanged. */
export interface StudioStyle extends StyleSummary {
  description: string;
  preview: string;
  prompts: StylePrompts;
  promptNames?: StylePrompts;
}

interface CatalogReply {
  studioStyles?: number;
  extractionTemplates?: number;
  styles?: StyleSummary[];
}

const PATH = '/api/admin/studio-styles';
export const PREVIEW_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const PREVIEW_BYTES = 8 * 1024 * 1024;

const isFull = (style: StyleSummary): style is StudioStyle => 'prompts' in style;

/** The fields that an administrator edits, as one text. It shows whether two versions of a style have the same content. */
const contentOf = ({ name, description, preview, enabled, prompts, promptNames }: StudioStyle): string =>
  JSON.stringify([
    ...[name.trim(), description.trim(), preview, enabled],
    ...Object.keys(PURPOSES).map(purpose => [prompts[purpose as Purpose] ?? '', promptNames?.[purpose as Purpose] ?? '']),
  ]);

/** A `SKILL.md` in an archive gets the name of its folder. Any other prompt gets the name of its own file. */
function importedName(fileName: string, candidateName: string): string {
  const name = /\.(?:zip|rar|skill)$/i.test(fileName)
    ? candidateName
        .replace(/\s*\/\s*SKILL\.md$/i, '')
        .split(/\s*\/\s*/)
        .at(-1)
    : fileName.replace(/\.[^.]*$/, '');
  return cut(name || fileName, 300);
}

export class StyleLibrary {
  /** Styles that have been read keep their prompts here until the catalog has another version. */
  styles: StyleSummary[] = [];
  current: StudioStyle | null = null;
  purpose: Purpose = 'base';
  previewName = '';
  busy = false;
  /** The cloud can store three separate extraction prompts. */
  categorySupported = false;
  status: Message | null = null;
  /** The catalog was read. */
  private listed = false;
  /** The content of `current` when it was opened. */
  private opened = '';
  /** The last save whose reply never came. */
  private unanswered: StudioStyle | null = null;

  constructor(private readonly admin: AdminConsole) {}

  /** The operator has changed the style and not saved it yet. */
  get dirty(): boolean {
    return this.current !== null && contentOf(this.current) !== this.opened;
  }

  edit(change: Partial<StudioStyle>): void {
    if (this.current) Object.assign(this.current, change);
    this.admin.redraw();
  }

  editPrompt(field: 'prompts' | 'promptNames', text: string): void {
    this.edit({ [field]: { ...this.current?.[field], [this.purpose]: text } });
  }

  tell(status: Message | null): void {
    this.status = status;
    this.admin.redraw();
  }

  showPurpose(purpose: Purpose): void {
    this.purpose = purpose;
    this.admin.redraw();
  }

  async reload(): Promise<void> {
    if (!(await this.mayDiscard('放弃当前未保存修改并重新加载？'))) return;
    await this.readCatalog(() => {
      const same = this.styles.find(style => style.id === this.current?.id);
      return this.readAndOpen(same ?? this.styles[0], same && this.purpose);
    });
  }

  /** Choosing the tab keeps unsaved changes. If the list was emptied after an expired sign-in, only the list is read again. */
  async chosen(): Promise<void> {
    if (!this.dirty) await this.reload();
    else if (!this.listed) await this.readCatalog();
  }

  forget(): void {
    this.styles = [];
    this.listed = false;
    this.categorySupported = false;
    this.status = null;
  }

  private readCatalog(open?: () => Promise<void>): Promise<void> {
    return this.run('正在读取公共画风…', async () => {
      const reply = await request<CatalogReply>(`${PATH}?view=catalog`);
      if (reply.studioStyles !== 1) throw new Failure('当前服务器尚未支持画风管理，请更新服务后重试');
      this.categorySupported = reply.extractionTemplates === 1;
      const known = (style: StyleSummary) =>
        this.styles.find(old => old.id === style.id && old.version === style.version && isFull(old));
      this.styles = (reply.styles ?? [])
        .filter(style => style.id !== 'none')
        .map(style => (isFull(style) ? style : (known(style) ?? style)));
      this.listed = true;
      await open?.();
      const extraction = this.categorySupported
        ? '原资产提取提示词保留在人物提取中。'
        : '当前服务尚未支持分类模板，已显示原人物提取内容；更新服务后可保存三类模板。';
      return `已读取 ${this.styles.length} 种画风。${extraction}`;
    });
  }

  async choose(style: StyleSummary): Promise<void> {
    if (!(await this.mayDiscard('当前画风尚未保存，放弃修改并切换？'))) return;
    await this.run('正在读取画风…', () => this.readAndOpen(style).then(() => '画风已读取。'));
  }

  async create(): Promise<void> {
    if (!(await this.mayDiscard('放弃当前未保存修改并新增画风？'))) return;
    const prompts = Object.fromEntries(Object.keys(PURPOSES).map(purpose => [purpose, '']));
    this.open({
      id: `style-${crypto.randomUUID()}`,
      version: 0,
      name: '新画风',
      description: '',
      preview: '',
      enabled: true,
      prompts,
    });
    this.tell(null);
  }

  save(): Promise<void> {
    return this.run('正在保存…', async () => {
      if (!this.categorySupported) throw new Failure('请先更新后台分类提取模板服务，当前内容尚未保存。');
      const { current } = this;
      if (!current) throw new Failure('请先选择画风');
      if (this.unanswered?.id === current.id) await this.followSave(current, this.unanswered);
      const sent = structuredClone(current);
      const { style } = await request<{ style: StudioStyle }>(PATH, { method: 'PUT', json: sent }).catch(error => {
        if (isUnanswered(error)) this.unanswered = sent;
        throw error;
      });
      this.unanswered = null;
      this.styles = [...this.styles.filter(other => other.id !== style.id), style];
      this.open(style);
      return '公共画风已保存，用户刷新画风库后可选择。已有任务保留原画风版本。';
    });
  }

  remove(current: StudioStyle): Promise<void> {
    return this.run('', async () => {
      const { id, name } = current;
      const description = '删除后不再显示在画风列表中。已有任务保留原画风版本。';
      if (!(await siteConfirm({ variant: 'danger', title: `删除画风「${name}」？`, description, confirmText: '删除画风' })))
        return '';
      const arrived = this.unanswered?.id === id && (await this.followSave(current, this.unanswered));
      const { version } = current;
      if (version || arrived) {
        await request(PATH, { method: 'DELETE', json: { id, version } }).catch(error => {
          // The reply to an earlier deletion may have been lost.
          if (statusOf(error) !== 404) throw error;
        });
      }
      this.styles = this.styles.filter(style => style.id !== id);
      this.open(null);
      await this.readAndOpen(this.styles[0]);
      return '画风已删除，用户刷新画风库后生效。已有任务保留原版本。';
    });
  }

  setPreview(file: File): Promise<void> {
    return this.run('', async () => {
      const refusal = new Failure('请选择不超过 8 MB 的 PNG、JPG 或 WebP 图片');
      if (!PREVIEW_TYPES.includes(file.type) || file.size > PREVIEW_BYTES) throw refusal;
      const encoding = {
        type: 'image/jpeg',
        whiteGround: true,
        maxSides: [1200],
        qualities: [0.82],
        maxLength: 1_500_000,
      } as const;
      const preview = await shrinkToFit(file, encoding).catch(() => Promise.reject(refusal));
      if (!preview) throw new Failure('预览图过大，请压缩后重试');
      this.previewName = file.name;
      this.edit({ preview });
      return '预览图已选，保存后供用户查看。';
    });
  }

  /** Returns a function that imports a prompt for the style and purpose shown now. It imports nothing if either has changed. */
  aimImport(): (file: File) => Promise<void> {
    const { current, purpose } = this;
    const guard = () => {
      if (this.current !== current || this.purpose !== purpose || this.admin.tab !== 'studioStyles')
        throw new Failure('当前画风或分类已变化，请回到需要的分类重新导入');
    };
    return file =>
      this.run(`正在读取${PURPOSES[purpose]}提示词…`, async () => {
        const { choosePromptFile } = await import('../../kit/prompt-import/picker.tsx');
        guard();
        const chosen = await choosePromptFile(file, { guard, maxCharacters: Number.MAX_SAFE_INTEGER });
        guard();
        if (!chosen) return '已取消导入，原提示词保留。';
        this.editPrompt('prompts', chosen.content);
        this.editPrompt('promptNames', importedName(file.name, chosen.name));
        return `已导入${PURPOSES[purpose]}提示词（${chosen.content.length.toLocaleString('zh-CN')} 字），点击“保存公共画风”后生效。`;
      });
  }

  private async mayDiscard(question: string): Promise<boolean> {
    return !this.busy && (!this.dirty || (await siteConfirm(question))) && !this.busy;
  }

  /** `work` returns the text for the status line. */
  private async run(progress: string, work: () => Promise<string>): Promise<void> {
    if (this.busy) return;
    this.busy = true;
    this.tell({ text: progress });
    try {
      this.status = { text: await work() };
    } catch (error) {
      this.status = this.admin.failure(error);
    }
    this.busy = false;
    this.admin.redraw();
  }

  /**
   * After a save without a reply: if the cloud did store it, continue from the stored version. If the cloud has something else,
   * keep the old version, so that another operator's change is reported as a conflict. Returns whether the cloud has the style.
   */
  private async followSave(current: StudioStyle, sent: StudioStyle): Promise<boolean> {
    const stored = await this.readStyle(current.id).catch(error => {
      if (statusOf(error) !== 404) throw error;
    });
    if (stored && contentOf(stored) === contentOf(sent)) current.version = stored.version;
    return Boolean(stored);
  }

  private async readStyle(id: string): Promise<StudioStyle> {
    const { style, studioStyleDetails } = await request<{ style?: StudioStyle; studioStyleDetails?: number }>(
      withQuery(PATH, { id }),
    );
    if (studioStyleDetails !== 1 || !style?.prompts || style.id !== id) throw new Failure('画风详情未能读取，请重新加载');
    return style;
  }

  private async readAndOpen(listed: StyleSummary | undefined, purpose?: Purpose): Promise<void> {
    if (!listed || isFull(listed)) return this.open(listed ?? null, purpose);
    const style = await this.readStyle(listed.id);
    this.styles = this.styles.map(other => (other.id === style.id ? style : other));
    this.open(style, purpose);
  }

  private open(style: StudioStyle | null, purpose: Purpose = 'base'): void {
    this.current = structuredClone(style);
    const prompts = this.current?.prompts;
    // Older styles have a single extraction prompt. It is now the one for characters.
    if (prompts && !isFilled(prompts.extraction_character) && isFilled(prompts.extraction))
      prompts.extraction_character = prompts.extraction;
    this.purpose = purpose;
    this.previewName = '';
    this.opened = this.current ? contentOf(this.current) : '';
  }
}
