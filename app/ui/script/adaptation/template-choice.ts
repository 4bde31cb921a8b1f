// The template that a project's adaptations use. Each draft has its own choice, so work begun for one draft can't change
// another.
import { Failure } from '../../../rules/failure.ts';
import { promptRows } from '../../../rules/library-items.ts';
import { TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { cut } from '../../../rules/text.ts';
import type { LibraryAsset } from '../../kit/contracts/projects.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { choosePromptFile } from '../../kit/prompt-import/picker.tsx';
import { failureText, request } from '../../kit/request.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import { adaptationSettings, validateAdaptationTemplate } from '../core/adaptation.ts';
import { studioSettings } from '../core/settings.ts';
import type { AdaptationTemplate, NovelScriptDraft } from '../core/types.ts';
import type { StudioContext } from '../studio/contract.ts';

const DEFAULT_NAME = '默认模板';

export interface TemplateEntry {
  key: string;
  label: string;
  selected: boolean;
  choose(): void;
}

async function checkSiteSkills(owner: string): Promise<void> {
  const outdated = '本站 Skill 调用服务尚未更新';
  const { siteSkills } = await request('/api/skill-runtime', { owner, timeoutMs: 15_000, message: () => outdated });
  if (siteSkills !== 1) throw new Failure(outdated);
}

/**
 * Picks and imports change only `chosen`; the draft keeps its old template until `save` writes the
 * new one. They run through `work`, which holds the lock and shows failures in the note. `save`
 * does neither by itself: it throws to its caller.
 */
export class TemplateChoice {
  chosen!: AdaptationTemplate;
  note = { text: '', error: false };
  /** Set while a file or a library template is being read, or while the choice is being saved. */
  working: 'loading' | 'saving' | null = null;

  private saved = '';
  /**
   * The key is the name, so a second upload with the same name replaces the first.
   */
  private files = new Map<string, AdaptationTemplate>();
  private library: LibraryAsset[] = [];
  private libraryRead = false;
  private readonly reads = latestRunOnly();

  constructor(
    private readonly studio: StudioContext,
    readonly draft: NovelScriptDraft,
  ) {
    this.reset();
  }

  /** Drops unsaved changes. */
  reset(): void {
    this.chosen = structuredClone(adaptationSettings(this.draft).template);
    this.saved = JSON.stringify(this.chosen);
    // `save` leaves the chosen file out of `adaptationFiles`, so it has to be added back here. It
    // comes last because a later entry of the map wins: the chosen file replaces a kept file of
    // the same name.
    const files = [...(this.draft.studio?.adaptationFiles ?? []), ...(this.chosen.source === 'file' ? [this.chosen] : [])];
    this.files = new Map(files.map(file => [file.name, file]));
    this.note = { text: '', error: false };
  }

  changed = (): boolean => JSON.stringify(this.chosen) !== this.saved;
  adminName = (): string => this.studio.plugins.assets.style.templateName('adaptation') || DEFAULT_NAME;
  name = (): string => (this.chosen.source === 'admin' ? this.adminName() : this.chosen.name);

  check(): void {
    this.studio.guard();
    // Drafts are compared by identity, so another object for the same project also counts as a
    // change.
    if (this.studio.closed() || this.studio.draft() !== this.draft) throw new Failure('当前项目已变化，请重新选择');
  }

  say(text: string, error = false): void {
    this.note = { text, error };
    this.studio.render();
  }

  /** Does nothing while other work is running. A failure is shown in the note. */
  async work(kind: 'loading' | 'saving', work: () => unknown): Promise<void> {
    if (this.working || this.studio.locked()) return;
    this.working = kind;
    this.studio.render();
    try {
      await work();
    } catch (error) {
      this.say(failureText(error), true);
    } finally {
      // A note set by `say` is drawn while `working` is still set. The second render is needed to
      // show that the work has ended.
      this.working = null;
      this.studio.render();
    }
  }

  async readLibrary({ again }: { again: boolean }): Promise<void> {
    if (this.libraryRead && !again) return;
    // Set before the request, so a second call during the read returns at once. It stays set after
    // a failure, so a retry has to pass `again`.
    this.libraryRead = true;
    const turn = this.reads.begin();
    try {
      const items = (await window.rozudovuLibrary?.list()) ?? [];
      if (turn.current()) this.library = promptRows(items);
      this.studio.render();
    } catch {
      if (turn.current()) this.say('模板库读取失败，可重新展开列表重试。', true);
    }
  }

  /** The entries of the list: first the default, the user's files and the chosen template, then the rest of the library. */
  entries(): { own: TemplateEntry[]; library: TemplateEntry[] } {
    const { chosen } = this;
    const pick = (template: AdaptationTemplate) => () => this.pick(async () => structuredClone(template));
    // The stored name is fixed. The label and `name` ask for the current admin name instead, so a
    // rename shows without a change to the draft.
    const admin = pick({ source: 'admin', name: DEFAULT_NAME });
    const own: TemplateEntry[] = [{ key: 'admin', label: this.adminName(), selected: chosen.source === 'admin', choose: admin }];
    for (const [name, file] of this.files)
      own.push({
        key: `file:${name}`,
        label: name,
        selected: chosen.source === 'file' && chosen.name === name,
        choose: pick(file),
      });
    // This row comes from the copy in the draft, so it is there even before the library has been
    // read. The filter below removes the library's row with the same id, which would otherwise
    // list the template twice.
    if (chosen.source === 'library') own.push({ key: 'library', label: chosen.name, selected: true, choose: () => {} });
    const library = this.library
      .filter(row => row.id !== chosen.skill?.id)
      .map(row => ({ key: row.id, label: row.name, selected: false, choose: () => this.pick(() => this.fromLibrary(row)) }));
    return { own, library };
  }

  private pick(read: () => Promise<AdaptationTemplate>): void {
    void this.work('loading', async () => {
      const template = await read();
      // The project may have changed during the read. `chosen` is set only after this check, so a
      // failed or late read leaves the previous choice in place.
      this.check();
      this.chosen = template;
      this.say('');
    });
  }

  private async fromLibrary({ id, name, prompt = '' }: LibraryAsset): Promise<AdaptationTemplate> {
    // A prompt with only this preview marker doesn't match the marker tested further down, so
    // without this line it would skip the check of the service.
    if (prompt.includes('【本站Skill预览:')) throw new Failure('演示 Skill 不能用于实际制作，请先领取正式模板');
    const template: AdaptationTemplate = { source: 'library', name, prompt, skill: { id, name } };
    validateAdaptationTemplate(template);
    if (prompt.includes('【本站Skill:')) await checkSiteSkills(this.studio.owner());
    return template;
  }

  importFile(file: File): Promise<void> {
    const guard = () => {
      this.studio.guard();
      if (this.studio.draft() !== this.draft) throw new Failure('项目已变化，请重新导入');
    };
    return this.work('loading', async () => {
      const found = await choosePromptFile(file, { guard, maxCharacters: TEMPLATE_LIMIT });
      if (!found) return;
      this.check();
      const template: AdaptationTemplate = { source: 'file', name: cut(found.name, 300), prompt: found.content };
      validateAdaptationTemplate(template);
      this.files.set(template.name, template);
      this.chosen = template;
      this.say('已导入，保存后用于本项目。');
    });
  }

  async save(): Promise<void> {
    const { draft, chosen } = this;
    this.check();
    validateAdaptationTemplate(chosen);
    // The chosen prompt is stored as `adaptationTemplate`, so files with the same text are left
    // out, whatever their names. With an upload in `files` and the admin template chosen,
    // `chosen.prompt` is undefined, no file matches, and the upload is kept for later.
    const adaptationFiles = structuredClone([...this.files.values()].filter(({ prompt }) => prompt !== chosen.prompt));
    const write = () => {
      draft.studio = { ...studioSettings(draft), adaptationTemplate: structuredClone(chosen), adaptationFiles };
      delete draft.studio.adaptationPrompt;
      delete draft.studio.adaptationSeconds;
    };
    await changeDraft([remember(draft, 'studio')], write, () => this.studio.save());
    this.check();
    // Uses the template that was written, not `this.chosen`, which may have been replaced during
    // the save and would then still count as changed.
    this.saved = JSON.stringify(chosen);
    this.say('');
  }
}
