// The project's art style. New results follow it; existing ones don't change with it.
import { Failure } from '../../../../rules/failure.ts';
import { own } from '../../../../rules/records.ts';
import { STYLE_CATALOG, type StyleChoice, validateStyleChoice } from '../../../../rules/studio-styles.ts';
import { createActions } from '../../../kit/action.ts';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { installedPrompts, onInstalledPrompts } from '../../../kit/published-prompts.ts';
import { capture } from '../../../kit/scope.ts';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import { episodeBatches, studioStale } from '../../core/batches.ts';
import { studioSettings } from '../../core/settings.ts';
import type { NovelScriptDraft, StudioEpisode, StudioSettings } from '../../core/types.ts';
import { type AssetHost, requireDraft } from '../host.ts';
import { failed, NO_STATUS, type Status } from '../parts.tsx';
import { createStyleCatalog } from './catalog.ts';
import { createStyleDetail } from './detail.tsx';

export type StyleSettings = ReturnType<typeof createStudioStyleSettings>;

export function createStudioStyleSettings(host: AssetHost) {
  let status = NO_STATUS;
  let disposed = false;

  // The catalog and the save share this one status line, so the later message replaces the earlier
  // one.
  function tell(next: Status): void {
    status = next;
    host.render();
  }

  const catalog = createStyleCatalog(host, tell);
  const saving = createActions({
    onChange(busy) {
      host.busy(busy);
      host.render();
    },
    // Shown in the dialog too, since the save may have been started there. `detail` is declared
    // further down, which works because this runs no earlier than the first save.
    report(error) {
      tell(failed(error));
      detail.tell(status);
    },
  });
  const locked = () => saving.busy || host.locked();
  const choice = () => host.draft()?.studio?.styleChoice ?? undefined;
  // A chosen custom style is itself the own style. The separate field holds it while a public
  // style is chosen, and `save` clears that field again for a custom choice, so there is one copy
  // at a time.
  const ownStyle = () => (choice()?.type === 'custom' ? choice() : host.draft()?.studio?.ownStyle);
  const presetName = (id: string | undefined) => (id === 'none' ? undefined : catalog.entry(id)?.name);

  /** Asks before storyboards and extractions that were paid for become outdated. */
  async function mayOutdate(draft: NovelScriptDraft, studio: StudioSettings): Promise<boolean> {
    // Counts an episode if one of its batches has a result, is current now, and would be outdated
    // under the new settings. One whose results were outdated before costs nothing more, so it
    // doesn't trigger the question.
    const outdated = (episode: StudioEpisode) =>
      episodeBatches(episode).some(
        batch =>
          batch.jobs.some(job => job.result) &&
          !studioStale(batch, episode, draft) &&
          studioStale(batch, episode, { episodes: draft.episodes, studio }),
      );
    const count = draft.episodes.filter(outdated).length;
    if (!count) return true;
    return siteConfirm({
      variant: 'style',
      title: '更改画风？',
      description: `${count} 集已生成的分镜或提取结果会过期，继续制作前需要重新生成，并再次计费。`,
      note: '已有图片与视频任务保留。',
      confirmText: '更改画风',
    });
  }

  /** Returns true when the style is saved. */
  async function save(proposed: StyleChoice): Promise<boolean> {
    if (locked()) return false;
    // Remembers the account and draft of the click. `check` has to run again after each wait that
    // precedes a change, since the user may have switched projects meanwhile.
    const began = capture(host.owner, host.draft, () => disposed);
    const check = () => {
      host.guard();
      began.guard('账号或项目已变化，请重新选择画风');
    };
    // Set on the last steps only, so a refusal, a declined question or an error leaves it false
    // and the dialog stays open.
    let saved = false;
    await saving.run(async () => {
      check();
      const styleChoice = validateStyleChoice(proposed);
      const presetId = styleChoice?.type === 'preset' ? styleChoice.id : undefined;
      if (!styleChoice || presetId === 'none') throw new Failure('请先选择具体画风');
      // A custom style skips this, so it can be saved even when the server has no public styles.
      if (presetId && !(await catalog.supported())) throw new Failure('公共画风需要服务器支持，更新服务后再选择');
      await host.flush();
      check();
      const draft = requireDraft(host);
      // The plain `style` field takes built-in ids only. A cloud style such as `paper` gives
      // `none` here and is identified by `styleChoice` alone.
      const style = STYLE_CATALOG.find(entry => entry.id === presetId)?.id ?? 'none';
      // A function, because it is evaluated twice: for the question, and again when the change is
      // made. Other settings that changed while the user was answering are thus kept.
      const changed = () => ({ ...studioSettings(draft), style, styleChoice, ownStyle: presetId ? ownStyle() : undefined });
      if (!(await mayOutdate(draft, changed()))) return;
      check();
      tell({ text: '正在保存画风…' });
      await changeDraft([remember(draft, 'studio')], () => Object.assign(draft, { studio: changed() }), host.save);
      check();
      saved = true;
      tell({ text: '画风已保存，新生成使用所选画风；已有图片与任务保留。' });
    });
    return saved;
  }

  // Returns the function that ends the subscription; `close` must call it, or a closed panel would
  // go on rendering.
  const forget = onInstalledPrompts(host.render);
  const detail = createStyleDetail(host, { locked, saving: () => saving.busy, ownStyle, save });

  /** The name of the chosen style, or undefined while none is chosen. */
  function chosenName(): string | undefined {
    const chosen = choice();
    return chosen?.type === 'custom' ? chosen.name : presetName(chosen?.id);
  }

  return {
    catalog,
    locked,
    choice,
    ownStyle,
    chosenName,
    save,
    status: () => status,
    openDetail: detail.open,
    // Wrapped, because the panel uses it as a click handler and `open` would take the event for a
    // style.
    openCustom: () => detail.open(),
    published: installedPrompts,
    openPublished: detail.openPublished,
    refresh: catalog.refresh,
    ensureLoaded: catalog.ensureLoaded,
    // A draft without `styleChoice` falls back to its plain `style` field.
    name: (): string => (choice() ? chosenName() : presetName(host.draft()?.studio?.style)) || '选择画风',
    /** The name of the administrator's template. Empty if the chosen style has a newer version now, except for "adaptation". */
    templateName(purpose: string): string {
      const chosen = choice();
      const preset = chosen?.type === 'preset' ? chosen : undefined;
      // Custom styles and projects without a choice use the template names of the entry `none`.
      const entry = catalog.entry(preset?.id ?? 'none');
      // With version 1 chosen and version 2 in the catalog, `extraction_prop` gives an empty name
      // but `adaptation` still gives its own. A style that has left the catalog is treated like
      // one with another version.
      if (preset && purpose !== 'adaptation' && entry?.version !== preset.version) return '';
      return own(entry?.promptNames ?? {}, purpose) ?? '';
    },
    update: detail.update,
    unsaved: detail.unsaved,
    close(): void {
      // Makes the `check` of a save that is still running fail, so it stops at its next step.
      disposed = true;
      forget();
      catalog.close();
      detail.close();
    },
  };
}
