// Edits one shot's description, as free text or in the four template fields, and chooses the assets that the shot uses.
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { studioPromptText, studioShotDescription } from '../../../../rules/prompt-display.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { assertSingleVersions, assetLabel } from '../../core/catalog.ts';
import { joinShotFields, SHOT_FIELDS, SHOT_TEXT_LIMIT, shotFieldsPrompt, splitShotFields } from '../../core/shot-fields.ts';
import type { ShotFields, StudioEpisode, StudioShot } from '../../core/types.ts';
import type { StudioSession } from '../session.ts';
import { Choice } from '../views/choice.tsx';
import './dialogs.css';

const MODES = [
  { value: 'free', label: '完整提示词' },
  { value: 'fields', label: '画面 / 首帧 / 尾帧 / 视频' },
] as const;
type Mode = (typeof MODES)[number]['value'];
const BINDINGS = [
  { value: 'auto', label: '按本镜原文与所属场景自动匹配' },
  { value: 'manual', label: '手动选择本镜资产' },
] as const;

/** The same description in both ways of writing: typing in one of them also changes the other. */
interface Description {
  text: string;
  fields: ShotFields;
  /** The way in which the user typed last. The description is saved in this way, whichever is shown. */
  typed?: Mode;
}

interface ShotEntry extends Description {
  mode: Mode;
  binding: (typeof BINDINGS)[number]['value'];
  /** In the order of the episode's assets. */
  assetIds: string[];
}

/**
 * In such an episode the description has no length limit, and the shot's original text can stand
 * in for a missing description.
 */
const isManual = (episode: StudioEpisode) => episode.shotBatch?.method === 'manual';
const assetIdsOf = (episode: StudioEpisode) => (episode.assets ?? []).map(asset => asset.id);

/**
 * Fills the form from the shot. Stored fields decide the opening mode, and a missing field becomes
 * an empty string; without stored fields, the text is split. An empty `assetIds` array still means
 * a manual choice, as only a missing one means automatic. Ids that are no longer in the episode
 * drop out, and the rest take the episode's order: with assets a, b, c, a stored [c, x, a] becomes
 * [a, c].
 */
function entryOf(episode: StudioEpisode, shot: StudioShot): ShotEntry {
  const text = studioPromptText(shot.prompt);
  return {
    text,
    mode: shot.fields ? 'fields' : 'free',
    fields: shot.fields
      ? Object.fromEntries(SHOT_FIELDS.map(({ key }) => [key, shot.fields?.[key] ?? '']))
      : splitShotFields(text),
    binding: shot.assetIds ? 'manual' : 'auto',
    assetIds: assetIdsOf(episode).filter(id => shot.assetIds?.includes(id)),
  };
}

/**
 * The note about deleted assets comes first, because `entryOf` has already dropped their ids and
 * the form can't show which ones were lost.
 */
function firstNote(episode: StudioEpisode, shot: StudioShot): string {
  const present = assetIdsOf(episode);
  if (shot.assetIds?.some(id => !present.includes(id))) return '部分关联资产已删除，请重新选择并保存。';
  return isManual(episode) && !studioShotDescription(shot, episode) ? '当前以原文作为默认提示词，可在此基础上编写分镜描述。' : '';
}

/**
 * Compares only the side that was typed last, because the other side is derived from it. If
 * nothing was typed, the text is still the one from `before`, so the result is false. The
 * comparison of the fields depends on the order of their keys.
 */
const isRewritten = ({ typed, text, fields }: Description, before: Description): boolean =>
  typed === 'fields' ? JSON.stringify(fields) !== JSON.stringify(before.fields) : text !== before.text;

/**
 * An automatic choice gives "false" whatever is ticked, so ticks hidden by a switch back to
 * automatic don't count as a change. A manual choice without assets gives "[]", which differs from
 * automatic.
 */
const boundAssets = ({ binding, assetIds }: ShotEntry): string => JSON.stringify(binding === 'manual' && assetIds);

function writeDescription(episode: StudioEpisode, shot: StudioShot, { typed, text, fields }: Description): void {
  const prompt = typed === 'fields' ? shotFieldsPrompt(fields) : text;
  // The text areas limit each field separately, so the joined prompt can still be too long: two
  // fields of 7000 characters each come to more than 12000. The check comes before the first
  // assignment, so a refused description leaves the shot unchanged.
  if (!isManual(episode) && prompt.length > SHOT_TEXT_LIMIT) throw new Failure('分镜描述合计最多 12000 字');
  shot.prompt = prompt;
  // `entryOf` prefers stored fields to the prompt, so old fields left beside a newly typed free
  // text would come back at the next opening.
  if (typed === 'fields') shot.fields = fields;
  else delete shot.fields;
}

/**
 * Both steps that can throw run before the binding and `edited` are written. An unchanged
 * description isn't written at all, since `entry.text` is the display form of the prompt and could
 * differ from what is stored.
 */
function writeShot(episode: StudioEpisode, shot: StudioShot, entry: ShotEntry, before: ShotEntry): void {
  if (entry.binding === 'manual') assertSingleVersions((episode.assets ?? []).filter(asset => entry.assetIds.includes(asset.id)));
  if (isRewritten(entry, before)) writeDescription(episode, shot, entry);
  shot.edited = true;
  if (entry.binding === 'manual') shot.assetIds = entry.assetIds;
  else delete shot.assetIds;
}

interface FormProps {
  episode: StudioEpisode;
  entry: ShotEntry;
  disabled: boolean;
  change(change: Partial<ShotEntry>): void;
}

function DescriptionForm({ episode, entry, disabled, change }: FormProps): VNode {
  const { text, mode, fields } = entry;
  // Text and fields go into one change, so a redraw can't show them out of step. `typed` records
  // which side the user wrote.
  const typeText = (typed: string) => change({ typed: 'free', text: typed, fields: splitShotFields(typed) });
  const typeField = (typed: ShotFields) => {
    // `typed` holds just the one field that was edited; the others come from the current entry.
    const all = { ...fields, ...typed };
    change({ typed: 'fields', text: joinShotFields(all), fields: all });
  };
  return (
    <div>
      <span class="filter" role="group" aria-label="编辑方式">
        {MODES.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            aria-pressed={value === mode}
            disabled={disabled}
            onClick={() => change({ mode: value })}
          >
            {label}
          </button>
        ))}
      </span>
      {mode === 'free' ? (
        <label class="field grows">
          <span>分镜提示词</span>
          <textarea
            id="studioShotText"
            class="input"
            maxLength={isManual(episode) ? undefined : SHOT_TEXT_LIMIT}
            disabled={disabled}
            value={text}
            onInput={event => typeText(event.currentTarget.value)}
          />
        </label>
      ) : (
        SHOT_FIELDS.map(({ key, label }) => (
          <Field key={key} label={label}>
            <textarea
              class="input"
              name={key}
              rows={key === 'video' ? 4 : 2}
              maxLength={SHOT_TEXT_LIMIT}
              disabled={disabled}
              value={fields[key]}
              onInput={event => typeField({ [key]: event.currentTarget.value })}
            />
          </Field>
        ))
      )}
    </div>
  );
}

function Binding({ episode, entry, disabled, change }: FormProps): VNode {
  const assets = episode.assets ?? [];
  // Rebuilds the list from the episode's assets instead of appending. With assets a, b, c and c
  // ticked, ticking a gives [a, c]. Unticking and ticking an asset again therefore restores the
  // same list, and `boundAssets` sees no change.
  const tick = (ticked: string, on: boolean) =>
    change({ assetIds: assetIdsOf(episode).filter(id => (id === ticked ? on : entry.assetIds.includes(id))) });
  return (
    <div class="ruled">
      <Field label="关联资产">
        <Choice
          id="studioShotBinding"
          label="关联资产"
          value={entry.binding}
          options={BINDINGS}
          disabled={disabled}
          onChange={binding => change({ binding })}
        />
      </Field>
      {entry.binding === 'manual' && (
        <div class="bound-assets">
          {assets.map(asset => (
            <Checkbox
              key={asset.id}
              checked={entry.assetIds.includes(asset.id)}
              disabled={disabled}
              onChange={on => tick(asset.id, on)}
            >
              {assetLabel(asset)}
            </Checkbox>
          ))}
          {assets.length === 0 && <p class="hint">本集还没有资产</p>}
        </div>
      )}
    </div>
  );
}

export interface ShotEditor {
  /** With `source`, the shot's original text is unfolded and gets the focus. Otherwise the description gets it. */
  open(episode: StudioEpisode, shot: StudioShot, index: number, source?: boolean): void;
  /** Closes the editor without a question. */
  close(): void;
  /**
   * Also true while a save is running.
   */
  unsaved(): boolean;
}

/**
 * Handles one dialog at a time. `dialog`, `saving` and `changed` are shared by successive
 * openings, and each opening replaces `changed` with a check on its own entry.
 */
export function createStudioShotEditor(session: StudioSession): ShotEditor {
  let dialog: OpenDialog | undefined;
  let saving = false;
  let changed = () => false;

  function open(episode: StudioEpisode, shot: StudioShot, index: number, source = false): void {
    if (session.locked() || dialog?.open) return;
    const draft = session.openDraft();
    const title = `${episode.title} · ${index + 1}. ${shot.title}`;
    // The stored prompt, not its display form, so that `save` can tell whether something else has
    // changed it meanwhile.
    const promptBefore = shot.prompt;
    const before = entryOf(episode, shot);
    // `change` replaces `entry` with a new object and doesn't modify it, so `before` stays as the
    // state to compare with.
    let entry = before;
    let note = { text: firstNote(episode, shot), error: false };
    // Does nothing once the dialog is closed, which matters at the end of a successful save.
    const redraw = () => dialog?.open && dialog.update(body());
    changed = () => isRewritten(entry, before) || boundAssets(entry) !== boundAssets(before);

    async function save(): Promise<void> {
      if (session.locked()) return;
      saving = true;
      redraw();
      try {
        session.host.guard();
        // Shots are compared as objects, so a reloaded shot with the same id also counts as
        // changed.
        if (!session.holds(draft, episode) || !episode.shots?.includes(shot) || shot.prompt !== promptBefore || shot.request) {
          throw new Failure('这条分镜已变化或仍有待确认请求，请查询后重新打开。');
        }
        // These are the four properties that `writeShot` can set or delete. If it comes to write
        // another one, add that here too.
        const undo = remember(shot, 'prompt', 'edited', 'fields', 'assetIds');
        await changeDraft(
          [undo],
          () => writeShot(episode, shot, entry, before),
          () => session.host.save(),
        );
        // `finish` closes without a question. At this point `saving` is still true and the entry
        // still differs from `before`, so the dialog would count as busy and unsaved.
        dialog?.finish();
        session.render();
      } catch (error) {
        // The dialog stays open with the user's input, so the save can be tried again.
        note = { text: messageOf(error), error: true };
      }
      saving = false;
      redraw();
    }

    // Runs again at each redraw and reads the current `entry`, `note` and `saving`.
    function body(): VNode {
      const change = (part: Partial<ShotEntry>) => {
        entry = { ...entry, ...part };
        redraw();
      };
      const form = { episode, entry, disabled: saving, change };
      const close = () => dialog?.close();
      return (
        <>
          <header>
            <h2 class="one-line">{title}</h2>
            <DialogClose disabled={saving} onPress={close} />
          </header>
          <div class="halves">
            <DescriptionForm {...form} />
            <div>
              <details class="fold">
                <summary>
                  <Icon name="chevron-right" class="turns" />
                  剧本原文
                </summary>
                <pre>{shot.text}</pre>
              </details>
              <Binding {...form} />
            </div>
          </div>
          <footer>
            <p class={note.error ? 'hint is-error' : 'hint'} role="status">
              {note.text}
            </p>
            <Button disabled={saving} onClick={close}>
              取消
            </Button>
            <Button id="studioShotSave" kind="primary" busy={saving} onClick={save}>
              保存提示词
            </Button>
          </footer>
        </>
      );
    }

    dialog = openDialog({
      id: 'studioShotEditor',
      class: 'wide studio-dialog shot-editor',
      label: title,
      body: body(),
      // A function, because `saving` changes while the dialog is open.
      busy: () => saving,
      unsaved: changed,
    });
    // `body` sets no `open` on this element, so a later redraw leaves it unfolded.
    if (source) dialog.element.querySelector('details')?.setAttribute('open', '');
    // In the fields mode, the first `textarea` is that of the first template field.
    dialog.element.querySelector<HTMLElement>(source ? 'summary' : 'textarea')?.focus();
  }

  return { open, close: () => dialog?.finish(), unsaved: () => dialog?.open === true && (saving || changed()) };
}
