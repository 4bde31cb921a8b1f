// Gives characters a reference voice from the project's library, with a speed and a note on what the clip says. The voice belongs
// to the character's version, so all episodes with that version use it.
import './voices.css';
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { usable } from '../../../../rules/library-items.ts';
import { createActions } from '../../../kit/action.ts';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import { FileButton } from '../../../kit/design/file-button.tsx';
import { Button } from '../../../kit/design/button.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { changeDraft, remember } from '../../../kit/draft-change.ts';
import { capture } from '../../../kit/scope.ts';
import { assetLabel } from '../../core/catalog.ts';
import type { StudioAsset } from '../../core/types.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { type AssetHost, assetsInView } from '../host.ts';
import { listProject } from '../images/library-check.ts';
import { DialogHead, failed, NO_STATUS, panelDialog, StatusLine } from '../parts.tsx';
import { importVoice, matchStudioVoice, VOICE_ACCEPT } from './voice-files.ts';
import { SPEEDS, type VoiceDirection, VoiceRow } from './voice-row.tsx';

const MAX_FILES = 50;
const SPEED_OPTIONS = SPEEDS.map(speed => ({ value: String(speed), label: `${speed.toFixed(1)} 倍` }));

type VoiceFields = Pick<StudioAsset, 'voiceId' | 'voiceName' | 'voiceText' | 'voiceSpeed'>;
/** Throws when the account, the draft or the listed assets are no longer those that the action began with. */
type Check = () => void;

/**
 * Without a voice both fields become empty strings, so assigning the result overwrites the old id
 * and name.
 */
const binding = (voice: LibraryAsset | undefined): VoiceFields => ({ voiceId: voice?.id ?? '', voiceName: voice?.name ?? '' });

/**
 * The dialog, its actions and the label share the state in this closure. An action goes through
 * run, which hands it a check; the action waits for a read or a save, calls check, and only then
 * changes the state and reports with say. Typed text and speeds stay in edits until store writes
 * them to the draft.
 */
export function createStudioVoices(host: AssetHost) {
  /** The voices in the library. Undefined until the library has been read. */
  let audios: LibraryAsset[] | undefined;
  // Set while open reads the library; the view leaves out the rows and the hint about an empty
  // list meanwhile.
  let listing = false;
  // Set by close and not reset. It is among the values that run captures for its check.
  let disposed = false;
  let status = NO_STATUS;
  let speedForAll = '1';
  // Keyed by the asset object itself. An entry stays even when the user types the old value back,
  // so its presence alone doesn't mean a change.
  const edits = new Map<StudioAsset, VoiceDirection>();
  // Keyed by id and not cleared by open, so unfolded notes are still unfolded when the dialog
  // opens again.
  const unfolded = new Set<string>();

  const actions = createActions({
    onChange: () => host.render(),
    report(error) {
      status = failed(error);
    },
  });
  // Compares with the stored values under the same defaults as directionOf, so a note that was
  // typed and removed again counts as unchanged.
  const unsaved = () =>
    [...edits].some(
      ([{ voiceText = '', voiceSpeed = 1 }, edit]) => edit.voiceText !== voiceText || edit.voiceSpeed !== voiceSpeed,
    );
  const dialog = panelDialog(view, {
    id: 'studioVoiceDialog',
    label: '角色音色',
    class: 'wide voices',
    unsaved,
    onClose() {
      for (const player of dialog.element?.querySelectorAll('audio') ?? []) player.pause();
    },
  });
  // Evaluated on each call, so the rows, the matching and the batch speed follow the assets in
  // view at that moment.
  const characters = () => assetsInView(host).filter(asset => asset.kind === 'character');
  const directionOf = (character: StudioAsset): VoiceDirection =>
    edits.get(character) ?? { voiceText: character.voiceText ?? '', voiceSpeed: character.voiceSpeed ?? 1 };

  function say(text: string, error = false): void {
    status = { text, error };
    dialog.redraw();
  }

  // Does nothing while the host is blocked. Otherwise it captures the owner, the draft, the listed
  // ids and the disposed flag before the action starts, and the action has to call check after
  // each wait, before it relies on them again.
  async function run(action: (check: Check) => Promise<void>): Promise<void> {
    if (host.blocked()) return;
    // A string can be compared by value, while two arrays built at different times would never be
    // equal.
    const listed = () => JSON.stringify(assetsInView(host).map(asset => asset.id));
    const began = capture(host.owner, host.draft, listed, () => disposed);
    const check = () => {
      host.guard();
      began.guard('账号或项目已变化');
    };
    // The first check runs inside actions.run, so that its error takes the same way to the status
    // line as the action's own.
    await actions.run(() => {
      check();
      return action(check);
    });
  }

  function setLibrary(list: readonly LibraryAsset[]): void {
    audios = list.filter(item => usable(item, { projectId: host.projectId, type: 'audio' }));
  }

  async function readVoices(check: Check): Promise<void> {
    const list = await listProject(host.projectId);
    // Without this check, a list read for one project could replace the voices of another that was
    // opened during the wait.
    check();
    setLibrary(list);
  }

  // All changes share one save. The old values are remembered before apply runs, so that a failed
  // save can restore them. Only the fields given are assigned: { voiceSpeed: 1.5 } leaves the
  // voice and the note alone.
  async function store(changes: [StudioAsset, VoiceFields][], check: Check): Promise<void> {
    const undos = changes.map(([character]) => remember(character, 'voiceId', 'voiceName', 'voiceText', 'voiceSpeed'));
    const apply = () => changes.map(([character, fields]) => Object.assign(character, fields));
    await changeDraft(undos, apply, host.save);
    // If this throws, the caller skips its remaining steps, such as clearing edits, though the
    // save itself has gone through.
    check();
  }

  async function open(asset?: StudioAsset): Promise<void> {
    if (host.blocked() || actions.busy) return;
    // Drops entries left from a dialog that was closed without saving; directionOf would otherwise
    // show them again.
    edits.clear();
    listing = true;
    say('正在读取当前项目音色…');
    dialog.open();
    await run(async check => {
      await readVoices(check);
      say('按角色名匹配；已有明确关联会保留。');
    });
    // The rows are missing while this flag is set, so they have to be drawn again before the query
    // below looks for one.
    listing = false;
    dialog.redraw();
    // The id is escaped because a quote in it would break the selector.
    const list = asset && dialog.element?.querySelector<HTMLElement>(`[data-asset-id="${CSS.escape(asset.id)}"] .choice`);
    list?.scrollIntoView({ block: 'nearest' });
    list?.focus();
  }

  const bind = (character: StudioAsset, voiceId: string) =>
    run(async check => {
      const voice = audios?.find(audio => audio.id === voiceId);
      // An empty id is allowed and unbinds the character. The row's option for an unavailable
      // voice ends here, as its id isn't in the list.
      if (voiceId && !voice) throw new Failure('音色已失效');
      await store([[character, binding(voice)]], check);
      say(`已保存 ${character.name} 的音色关联。`);
    });

  const saveDirection = (character: StudioAsset) =>
    run(async check => {
      await store([[character, directionOf(character)]], check);
      // Only after the save, so a failure leaves the typed text in the row for another try.
      edits.delete(character);
      say(`已保存 ${character.name} 的声音参考。`);
    });

  const importFiles = (files: File[]) =>
    run(async check => {
      // Checked before the first file, so a selection that is too large imports nothing.
      if (files.length > MAX_FILES) throw new Failure('请每次导入不超过 50 份音色');
      const failures: string[] = [];
      // Files go one after another. One that fails is noted and the rest continue, but a failed
      // check ends the whole import. With 3 files and 1 failure the message says 2 were imported,
      // lists the failed one and is shown as an error.
      for (const [index, file] of files.entries()) {
        check();
        say(`正在导入 ${index + 1} / ${files.length} · ${file.name}`);
        await importVoice(host.owner(), host.projectId, file).catch(error => failures.push(`${file.name}：${messageOf(error)}`));
      }
      await readVoices(check);
      const imported = files.length - failures.length;
      say(`已导入 ${imported} 份音色。点击“一键关联音色”匹配角色。${failures.join('；')}`, failures.length > 0);
    });

  /** Chooses a matching voice for each character without one. If several voices match, the user has to choose. */
  const matchAll = () =>
    run(async check => {
      await readVoices(check);
      // A chosen voice that is no longer available still counts as chosen, so matching doesn't
      // replace it.
      const unbound = characters().filter(character => !character.voiceId);
      const found = unbound.map(character => ({ character, voices: matchStudioVoice(character, audios ?? []) }));
      // With one match for 林悦, one for 裴青 and two for 陆风, matched has 2 entries and ambiguous is
      // 1. Nothing stops two characters from getting the same voice.
      const matched = found.filter(({ voices }) => voices.length === 1);
      const ambiguous = found.filter(({ voices }) => voices.length > 1).length;
      await store(
        matched.map(({ character, voices }) => [character, binding(voices[0])]),
        check,
      );
      const rest = ambiguous ? `${ambiguous} 位有多个同名音色，请手动选择。` : '未匹配的角色可手动选择。';
      say(`本次关联 ${matched.length} 位角色；${rest}`);
    });

  const applySpeed = () =>
    run(async check => {
      const voiceSpeed = Number(speedForAll);
      await store(
        characters().map(character => [character, { voiceSpeed }]),
        check,
      );
      // directionOf prefers an edit to the stored value. Without this, a row with an unsaved note
      // would keep its old speed, and saving the note would write that speed back.
      for (const edit of edits.values()) edit.voiceSpeed = voiceSpeed;
      say('已保存当前列表人物的语速参考。');
    });

  async function finish(): Promise<void> {
    // With no edits there is nothing to save, so this path skips run and its checks.
    if (!edits.size) return dialog.finish();
    await run(async check => {
      // If the save fails, the next two lines don't run: the dialog stays open and keeps the
      // edits.
      await store([...edits], check);
      edits.clear();
      dialog.finish();
    });
  }

  function view(): VNode {
    const disabled = actions.busy || host.blocked();
    const listed = listing ? [] : characters();
    return (
      <>
        <DialogHead
          title="角色音色"
          hint="音色需先存入当前项目资产库，可在下方导入。按角色名或别名匹配，如“林悦音色”；名称不同请手动选择。同一版本的关联全剧共用。"
          closeLabel="关闭音色设置"
          onClose={dialog.close}
        />
        <div class="voice-tools">
          <div class="row">
            <FileButton
              icon="upload"
              accept={VOICE_ACCEPT}
              multiple
              disabled={disabled}
              onFiles={(_, files) => importFiles(files)}
            >
              导入音色
            </FileButton>
            <Button disabled={disabled} onClick={matchAll}>
              一键关联音色
            </Button>
            <span class="scope end">
              <span class="label">批量语速参考</span>
              <Choice
                label="批量语速参考"
                value={speedForAll}
                options={SPEED_OPTIONS}
                disabled={disabled}
                onChange={speed => {
                  speedForAll = speed;
                  dialog.redraw();
                }}
              />
            </span>
            <Button disabled={disabled} onClick={applySpeed}>
              应用到当前列表人物
            </Button>
          </div>
          <p class="hint">语速用于试听与视频描述参考；参考文本不作为本镜新增台词。实际声音表现由视频模型决定。</p>
        </div>
        <ul class="voice-rows">
          {listed.map(character => (
            <VoiceRow
              key={character.id}
              character={character}
              audios={audios ?? []}
              direction={directionOf(character)}
              unfolded={unfolded.has(character.id)}
              disabled={disabled}
              onBind={voiceId => bind(character, voiceId)}
              onEdit={direction => {
                // Only the map changes here; the draft stays as it is until one of the save
                // buttons is pressed.
                edits.set(character, direction);
                dialog.redraw();
              }}
              onUnfold={isOpen => (isOpen ? unfolded.add(character.id) : unfolded.delete(character.id))}
              onSave={() => saveDirection(character)}
            />
          ))}
          {!listing && !listed.length && <li class="list-empty">请先提取人物资产，再关联音色。</li>}
        </ul>
        <footer>
          <StatusLine status={status} />
          <Button kind="primary" onClick={finish}>
            完成
          </Button>
        </footer>
      </>
    );
  }

  function bindingOf({ voiceId, voiceName }: StudioAsset): [state: string, text: string] {
    if (!voiceId) return ['unbound', '音色未绑定'];
    // Until the library has been read, audios is undefined and a voice can't be called missing, so
    // the label shows it as bound.
    if (audios && !audios.some(audio => audio.id === voiceId)) return ['missing', `音色失效：${voiceName || '需重新关联'}`];
    return ['bound', `音色已绑定：${voiceName || '未命名音色'}`];
  }

  function VoiceLabel({ asset }: { asset: StudioAsset }): VNode | null {
    if (asset.kind !== 'character') return null;
    const [state, text] = bindingOf(asset);
    const name = `${assetLabel(asset)} · ${text}`;
    return (
      <span class="voice" role="img" data-state={state} title={name} aria-label={name}>
        <Icon name="audio-lines" />
        <span class="one-line">{text}</span>
      </span>
    );
  }

  return {
    VoiceLabel,
    open,
    setLibrary,
    update: dialog.redraw,
    // A running action counts as unsaved even when the dialog is closed.
    unsaved: () => actions.busy || (dialog.isOpen && unsaved()),
    close(): void {
      // Comes before finish, so that an action still waiting sees the flag at its next check.
      disposed = true;
      dialog.finish();
    },
  };
}
