/**
 * Creates a project. The page chooses the id and stores it before the request is sent. If the answer is lost, the next try uses
 * the same id, so that no second project is created.
 */
import type { VNode } from 'preact';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { LocalProject } from '../contracts/projects.ts';
import { Button, IconButton } from '../design/button.tsx';
import { DialogClose, openDialog } from '../design/dialog.tsx';
import { Field } from '../design/field.tsx';
import { bridgeMessage, desktop, localMode } from '../desktop.ts';
import { RequestFailure } from '../request.ts';
import { stored } from '../stored.ts';
import { addressOf, destination, go, type ProjectContext } from './context.ts';

/** A creation that isn't confirmed yet. */
interface PendingCreation {
  id: string;
  name: string;
  /**
   * An entry without a kind counts as 'studio', see `kindOf`.
   */
  projectKind?: 'studio' | 'canvas';
  /**
   * Goes to the library with the request, whereas `folder` stays in the browser.
   */
  folderToken?: string;
  /** The path of the chosen folder, shown to the user. */
  folder?: string;
}

/**
 * Token and path come from one choice and are kept together, so that the path on the screen
 * belongs to the token that is sent.
 */
interface Location {
  folderToken: string;
  folder: string;
}

/** Errors after which the library never accepts this id again, so that the next try needs a new one. */
const USED_ID_ERRORS = new Set(['此项目已删除，请使用新编号创建', '创建请求编号已用于其他项目']);

/**
 * The keys are the `stage` values of a failed reply. `placeOf` falls back to a general text for a
 * stage that isn't listed here.
 */
const STAGES: Record<string, string> = {
  project_records_read: '读取项目记录',
  asset_index_read: '读取素材索引',
  account_write_check: '检查账号目录写入',
  project_folders: '建立项目文件夹',
  project_files_write: '保存项目文件',
  asset_index_write: '保存素材索引',
  project_records_write: '保存项目记录',
};

const kindOf = (pending: PendingCreation | null) => pending?.projectKind ?? 'studio';

/**
 * Returns null for text that isn't JSON and for an entry without id or name, so the next creation
 * starts with a new id. The other fields aren't checked.
 */
function readPending(owner: string): PendingCreation | null {
  try {
    const value: unknown = JSON.parse(stored(storedKeys.projectCreate(owner)).get());
    return isObject(value) && value['id'] && value['name'] ? (value as unknown as PendingCreation) : null;
  } catch {
    return null;
  }
}

/**
 * Throws if the entry can't be stored. `createProject` calls this before its request, so a full
 * storage stops the creation while nothing has been sent.
 */
function keepPending(owner: string, pending: PendingCreation): void {
  if (!stored(storedKeys.projectCreate(owner)).set(JSON.stringify(pending)))
    throw new Failure('本机记录空间不足，项目尚未创建。请清理不再使用的本机资料后重试。');
}

/** Says where on the disk the creation failed: the step, the folder and the system's code. */
function placeOf(error: unknown): string[] {
  const place = error instanceof RequestFailure ? error.reply['localFailure'] : null;
  if (!isObject(place) || !place['folder']) return [];
  const stage = STAGES[stringOf(place['stage'])] ?? '访问本地文件';
  // Empty parts are left out: a stage and a folder with an empty code give two lines.
  return [stage, stringOf(place['folder']), stringOf(place['code'])].filter(Boolean);
}

/**
 * Compares `name` exactly with the stored one, so a retry must pass it in the same form. `submit`
 * trims it each time for this.
 */
export async function createProject(
  context: ProjectContext,
  name: string,
  projectKind: 'studio' | 'canvas',
  location: Location | null,
): Promise<LocalProject> {
  const { owner } = context;
  const earlier = readPending(owner);
  // There is one entry per account. Starting "B" while "A" is unconfirmed would overwrite the id
  // of "A", and a retry of "A" could then make a second project.
  if (earlier && (earlier.name !== name || kindOf(earlier) !== projectKind))
    throw new Failure('请先确认上次创建结果，再创建其他项目');
  if (projectKind === 'canvas' && !context.can.projectKinds)
    throw new Failure('画布项目需要更新后的开发版，请等待当前任务完成后重新打开开发版');
  // The earlier id survives, and a newly chosen folder replaces the earlier one: id `a` with token
  // `t1`, retried with token `t2`, sends `a` and `t2`. Spreading a null `location` adds nothing,
  // so an earlier folder stays.
  const pending: PendingCreation = { ...(earlier ?? { id: crypto.randomUUID(), name, projectKind }), ...location };
  keepPending(owner, pending);
  const { folder: _shown, ...asked } = pending;
  try {
    const { project } = await context.request<{ project?: LocalProject }>('/workflow', { method: 'POST', json: asked });
    // A reply without a project id confirms nothing, so it takes the failure path and the entry
    // stays for a retry.
    if (!project?.id) throw new Failure('项目操作未完成');
    stored(storedKeys.projectCreate(owner)).remove();
    context.adopt(project);
    return project;
  } catch (error) {
    // Changes the id alone and keeps name, kind and folder. The error is still thrown, so the new
    // id is first used when the user submits again.
    if (USED_ID_ERRORS.has(messageOf(error))) keepPending(owner, { ...pending, id: crypto.randomUUID() });
    throw error;
  }
}

/**
 * Opens the dialog and keeps its state in the local variables below, not in hooks. A change shows
 * up when `draw` runs. An unconfirmed creation fills in the name, the kind and the folder.
 */
export function openCreation(context: ProjectContext): void {
  const { owner } = context;
  if (!owner) {
    context.showError(new Failure('请先登录'));
    return;
  }
  if (document.getElementById('projectCreateDialog')) return;

  // Read once on opening, so the new project is entered at the destination the user had then.
  const next = destination();
  const pending = readPending(owner);
  const projectKind = kindOf(pending);
  const folders = localMode() ? desktop.folders() : null;
  let name = pending?.name ?? '';
  let location: Location | null =
    pending?.folderToken && pending.folder ? { folderToken: pending.folderToken, folder: pending.folder } : null;
  let folder = location?.folder ?? '桌面 / Davedu素材区 / 当前账号';
  let status = pending ? '上次创建未确认，请使用原名称重试。' : '';
  let failed = false;
  let place: string[] = [];

  // Passing an error, even together with an ordinary text, marks the status as failed. A call
  // without one also clears the place of the last failure.
  const say = (text: string, error?: unknown) => {
    status = text;
    failed = error !== undefined;
    place = placeOf(error);
    draw();
  };

  async function choose(): Promise<void> {
    try {
      const chosen = await folders?.choose();
      if (!chosen || chosen.cancelled) return;
      location = { folderToken: chosen.token, folder: chosen.folder };
      folder = chosen.folder;
      say('已选择新位置，请点击“创建并进入”重试。');
    } catch (error) {
      say(bridgeMessage(error), error);
    }
  }

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    // The flag lives in the context, not in this dialog, and is set before the first `await`, so a
    // second submit ends here.
    if (context.creating) return;
    context.creating = true;
    say('正在创建项目…');
    try {
      // Another account may have signed in while the dialog was open.
      if (context.owner !== owner) throw new Failure('账号已切换');
      if (!name.trim()) throw new Failure('请输入项目名称');
      const project = await createProject(context, name.trim(), projectKind, location);
      dialog.finish();
      go(addressOf(project, next));
    } catch (error) {
      say(messageOf(error), error);
    } finally {
      // The order matters: the flag is cleared first, then `draw` enables the field again, and
      // only then can it take the focus.
      context.creating = false;
      draw();
      // The name field lost the focus when it was disabled.
      focusName();
    }
  }

  const Body = (): VNode => {
    const busy = context.creating;
    return (
      <form class="project-creation" onSubmit={event => void submit(event)}>
        <DialogClose disabled={busy} onPress={() => dialog.close()} />
        <h2>创建新项目</h2>
        <p class="muted">
          {projectKind === 'canvas'
            ? '独立的无限画布，连接文字、图片与视频。内容与创作项目分开保存。'
            : '生成视频、画布、AI 生图与 AI 对话，共用这个项目的素材。'}
        </p>
        <Field label="项目名称">
          <input
            class="input"
            name="name"
            required
            maxLength={120}
            autocomplete="off"
            placeholder="给灵感起个名字，例如：山海奇遇记"
            value={name}
            disabled={busy}
            onInput={event => {
              // Doesn't draw. The variable keeps the text, so that the next draw, for example
              // after choosing a folder, doesn't bring back an old value.
              name = event.currentTarget.value;
            }}
          />
        </Field>
        {localMode() && (
          <div class="field">
            <span>项目目录</span>
            <div class="location">
              <span class="one-line" title={folder}>
                <bdi>{folder}</bdi>
              </span>
              <IconButton
                size="s"
                icon="folder-open"
                label="选择项目保存目录"
                title="选择保存目录"
                disabled={busy || !folders}
                onClick={() => void choose()}
              />
            </div>
            <small class="muted">在此新建项目文件夹，收好图片、音频、视频和剧本。</small>
          </div>
        )}
        <p class={failed ? 'status failed' : 'status'} role="status">
          {status}
        </p>
        {place.length > 0 && !busy && (
          <details>
            <summary>查看失败位置</summary>
            {place.map(line => (
              <p key={line}>{line}</p>
            ))}
          </details>
        )}
        <div class="actions">
          <Button disabled={busy} onClick={() => dialog.close()}>
            取消
          </Button>
          <Button type="submit" kind="primary" busy={busy}>
            创建并进入
          </Button>
        </div>
      </form>
    );
  };

  // Starts without a body because `Body` and `draw` refer to `dialog`, which exists only after
  // this call. The first `draw` below fills it.
  const dialog = openDialog({
    id: 'projectCreateDialog',
    label: '创建新项目',
    unsaved: false,
    body: null,
    busy: () => context.creating,
    // The next dialog may open, with the same id, while this one is still closing.
    onClose: () => dialog.element.removeAttribute('id'),
  });
  const draw = () => {
    // Answers can arrive after the dialog has closed, such as the one from `folders.default()`.
    // They are then not drawn.
    if (dialog.open) dialog.update(<Body />);
  };
  const focusName = () => dialog.element.querySelector<HTMLInputElement>('input[name="name"]')?.focus();
  draw();
  focusName();

  if (!folders || location) return;
  folders.default().then(
    found => {
      // The user may have chosen a folder while this answer was on its way. The default is only
      // shown: `location` stays null, so no token is added to the request.
      if (!location) folder = found.folder;
      draw();
    },
    error => say(bridgeMessage(error), error),
  );
}
