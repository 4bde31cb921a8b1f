// Here the developers write what a release brings, look at it as users will see it, and publish it. The draft is stored on this
// computer. A publication keeps its id until the cloud has answered, so that a repeated attempt doesn't publish twice.
import type { VNode } from 'preact';
import { Failure } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { type AvailableUpdate, promptCatalog, type ReleaseKind, validateRelease } from '../../../rules/release-validation.ts';
import { type AppRelease, compareVersions, type PromptsRelease, type UpdateMode } from '../../../rules/releases.ts';
import { createActions } from '../../kit/action.ts';
import type { ClientReleaseInfo, DaveduClientRelease } from '../../kit/contracts/bridges.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';
import { bridgeMessage } from '../../kit/desktop.ts';
import { operationId } from '../../kit/one-time.ts';
import { request, RequestFailure, withUserMessage } from '../../kit/request.ts';
import { beijingTime } from '../../kit/times.ts';
import { ReleaseFields, type ReleaseForm } from './release-fields.tsx';
import { Notes } from './update-dialog.tsx';

const ADDRESS = '/api/admin/client-release';
/**
 * Reading gets 12 seconds and publishing 20. When a publish request runs out of time, the outcome
 * is unknown, which is the case that the stored `mutationId` covers.
 */
const READ_LIMIT_MS = 12_000;
const PUBLISH_LIMIT_MS = 20_000;

const MODE_NAMES: Record<UpdateMode, string> = { optional: '普通可选更新', required: '强制更新', urgent: '紧急修复' };
/**
 * `kind` always travels with its release, so a test of `kind` also tells TypeScript which fields
 * the release has.
 */
type Collected = { kind: 'app'; release: AppRelease } | { kind: 'prompts'; release: PromptsRelease };

type Draft = Collected & {
  /** The publication that the draft builds on; 0 when none is known. */
  revision: number;
  /** Names one attempt to publish exactly this content. */
  mutationId: string;
};

/**
 * Taken from the cloud's answer by a cast: `ask` checks only `ok` and `revision`, not the releases
 * inside.
 */
interface Published {
  revision: number;
  app?: AppRelease | null;
  prompts?: PromptsRelease | null;
}

interface CenterOptions {
  bridge: DaveduClientRelease;
  info: ClientReleaseInfo;
  preview(item: AvailableUpdate): void;
  onPublished(): Promise<void>;
}

/** The cloud's answer. `published` is set only if the answer confirms the request. */
async function ask(
  method: 'GET' | 'PUT',
  json?: Draft,
): Promise<{ status: number; answer: JsonObject; published: Published | null }> {
  const timeoutMs = method === 'GET' ? READ_LIMIT_MS : PUBLISH_LIMIT_MS;
  try {
    const answer = objectOf(await request<unknown>(ADDRESS, { method, json, timeoutMs, okFalse: 'passes' }));
    // `ok` alone is not enough. Without a whole-number revision the answer counts as unconfirmed,
    // because the next draft stores that revision as its base.
    const confirmed = answer['ok'] === true && Number.isSafeInteger(answer['revision']);
    return { status: 200, answer, published: confirmed ? (answer as unknown as Published) : null };
  } catch (error) {
    // A failed request becomes an ordinary result, so that `publish` can tell status 409 from the
    // rest; status 0 means that there was none. Errors of other types are thrown on.
    if (!(error instanceof RequestFailure)) throw withUserMessage(error);
    return { status: error.status ?? 0, answer: error.reply, published: null };
  }
}

const versionOf = (release: { version: string } | null | undefined) => (release ? `v${release.version}` : '暂无');

/**
 * The center that is now on the screen. It is set once the dialog exists and cleared in `onClose`,
 * so a second call in between does nothing.
 */
let open: OpenDialog | null = null;

export function openReleaseCenter({ bridge, info, preview, onPublished }: CenterOptions): void {
  if (open) return;
  let form: ReleaseForm = {
    ...{ kind: 'app', version: '', notes: '', size: '', downloadUrl: '', updateMode: 'optional' },
    ...{ minClientVersion: info.version, catalog: promptCatalog(), promptKey: 'style:film' },
  };
  /** The form as it was last read or saved. */
  let kept = form;
  // What the cloud last confirmed. While it is null the submit button is disabled and `publish`
  // refuses to run.
  let published: Published | null = null;
  // The draft as last stored or loaded. `isRetry` compares new content with it to decide whether
  // its id may be used again.
  let draft: Draft | null = null;
  /** The installer of a loaded draft. Its hashes and signature are valid until one of the fields that they cover changes. */
  let prepared: AppRelease | null = null;
  let cloudLine = '';
  let status = '';

  const actions = createActions({
    onChange: redraw,
    report: error => say(bridgeMessage(error)),
  });
  // `Body` reads the variables of this closure directly, so a change to one of them shows only
  // after a redraw. `dialog` is declared further down, so nothing may redraw before `openDialog`
  // has returned.
  function redraw(): void {
    dialog.update(<Body />);
  }
  function say(text: string): void {
    status = notice.text(text);
    redraw();
  }
  function change(part: Partial<ReleaseForm>): void {
    // These fields decide which installer is meant, so the hashes go as soon as one of them is
    // passed, even with an equal value. A change of `updateMode` keeps the hashes; `collect` then
    // drops only the signature.
    if ('kind' in part || 'version' in part || 'downloadUrl' in part) prepared = null;
    form = { ...form, ...part };
    redraw();
  }

  // Builds the release from the form and validates it, so saving, previewing and publishing all
  // work on the same checked content and stop at the same errors.
  function collect(): Collected {
    const { kind, notes, downloadUrl, size, updateMode, minClientVersion, catalog } = form;
    const version = form.version.trim();
    if (kind === 'prompts')
      return { kind, release: validateRelease(kind, { version, notes, minClientVersion: minClientVersion.trim(), ...catalog }) };
    const { sha256, bytes, signature } = prepared ?? {};
    // A missing hash is left out entirely instead of being passed as an undefined field.
    const hashes = { ...(sha256 !== undefined && { sha256 }), ...(bytes !== undefined && { bytes }) };
    const release = validateRelease(kind, { version, notes, downloadUrl, size, updateMode, ...hashes });
    // The signature stays only if all five fields still equal those of the loaded installer. If
    // `updateMode` goes from optional to required, `sha256` and `bytes` are kept but the signature
    // is left out; new notes leave it in place.
    const signed = signature && (['version', 'downloadUrl', 'sha256', 'bytes', 'updateMode'] as const);
    return { kind, release: signed?.every(key => release[key] === prepared?.[key]) ? { ...release, signature } : release };
  }

  // An attempt counts as repeated only if the draft has an id and its kind and release give the
  // same JSON text. One changed character in the notes makes it a new publication.
  const isRetry = ({ kind, release }: Collected) =>
    Boolean(draft?.mutationId) &&
    JSON.stringify({ kind, release }) === JSON.stringify({ kind: draft?.kind, release: draft?.release });

  async function store(collected: Collected, identity: Pick<Draft, 'revision' | 'mutationId'>): Promise<Draft> {
    if (!bridge.saveDraft) throw new Failure('仅本机开发版可以管理发布草稿');
    const { kind, release } = collected;
    const { revision, mutationId } = identity;
    // `draft` and `kept` change only after the bridge has stored the content. If it fails, the
    // form still counts as unsaved and the earlier draft stays in use.
    draft = (await bridge.saveDraft({ kind, release, revision, mutationId })) as Draft;
    kept = form;
    return draft;
  }
  // Unchanged content keeps the revision and id of its draft. Other content starts with an empty
  // id on the revision last read, or on 0 if none was read.
  const saveDraft = (collected: Collected): Promise<Draft> =>
    store(collected, draft && isRetry(collected) ? draft : { revision: published?.revision ?? 0, mutationId: '' });

  function load(value: unknown): void {
    if (!isObject(value)) return;
    const kind = value['kind'] as ReleaseKind;
    // The stored release is validated again before anything is taken over, so a malformed draft
    // leaves the form as it was.
    const release = validateRelease(kind, value['release']);
    // The spread carries over the stored revision and id, so an attempt that was cut short can be
    // repeated after the dialog has been reopened.
    draft = { ...value, kind, release } as Draft;
    const { version, notes } = release;
    if ('styles' in release) {
      const { styles, templates, minClientVersion } = release;
      change({ kind, version, notes, minClientVersion, catalog: { styles, templates } });
    } else {
      const { size, downloadUrl, updateMode } = release;
      change({ kind, version, notes, size, downloadUrl, updateMode });
      // Must follow `change`, which clears `prepared` whenever it is given a kind, version or
      // address.
      prepared = release;
    }
    kept = form;
  }

  async function readPublished(): Promise<void> {
    // Forget the old state first. If the reading fails, publishing stays disabled instead of
    // relying on outdated versions.
    published = null;
    redraw();
    const { answer, published: found } = await ask('GET');
    if (!found) throw new Failure(stringOf(answer['error']) || '云端尚未接入版本发布功能，需要先更新云端服务。');
    published = found;
    cloudLine = `云端已发布：客户端 ${versionOf(found.app)}；提示词 ${versionOf(found.prompts)}。当前客户端 v${info.version}。`;
  }

  async function publish(): Promise<void> {
    if (!published) throw new Failure('请先读取云端版本');
    const collected = collect();
    const { kind, release } = collected;
    // Outside the demo, a program release goes no further than the stored draft. The thrown
    // message reaches the status line through `actions`.
    if (kind === 'app' && !info.demo) {
      await saveDraft(collected);
      throw new Failure('此窗口仅用于本地模拟更新。正式版本须先完成构建、上传和线上验收；当前草稿已保留。');
    }
    // Only a publication of the same kind counts. With 1.0.3 published, 1.0.2 and 1.0.3 are
    // refused and 1.0.4 passes; with none published, there is nothing to compare.
    const before = published[kind];
    // A retry skips this check, because its first attempt may already have published this version.
    if (!isRetry(collected) && before && compareVersions(before.version, release.version) >= 0)
      throw new Failure(`云端已有此类型 v${before.version}，请填写更高版本号。`);
    // Asked before anything is stored, so going back leaves the draft untouched and creates no id.
    if (!(await confirmPublication(collected, info.demo))) return;

    // For a repeated attempt the returned draft already has its id, and the next step creates
    // none.
    let sent = await saveDraft(collected);
    // Store the id before sending: if the outcome stays unknown, the attempt is repeated with the same id.
    if (!sent.mutationId) sent = await store(sent, { revision: sent.revision, mutationId: operationId() });
    const { status: code, answer, published: now } = await ask('PUT', sent);
    if (!now) {
      const reason = stringOf(answer['error']);
      // Any other unconfirmed outcome leaves the stored id alone, so that pressing the button
      // again repeats this same attempt.
      if (code !== 409) throw new Failure(reason || '发布结果未确认，请保留草稿重试');
      // After a conflict the known state is out of date. The developer has to read the cloud again
      // before the button works.
      published = null;
      // The empty id ends this attempt. The next one is compared with the published version again
      // and gets a new id and the revision that was read by then.
      await store(sent, { revision: 0, mutationId: '' });
      throw new Failure(`${reason || '发布记录冲突'}。请点击“读取云端版本”，核对版本号后重试；草稿已保留。`);
    }
    published = now;
    cloudLine = `已发布记录 ${now.revision} · ${beijingTime(answer['publishedAt'], '')}`;
    say(`${info.demo ? '已发布到本地模拟客户端' : '发布成功'}：v${release.version}。`);
    await onPublished();
  }

  const saveLocally = () =>
    actions.run(async () => {
      await saveDraft(collect());
      say('草稿已保存到本机，尚未发布。');
    });
  // Needs a valid form, but stores and sends nothing. The release is marked as compatible whatever
  // its `minClientVersion` says.
  const showPreview = () =>
    actions.run(() => {
      const { kind, release } = collect();
      preview({ kind, ...release, compatible: true } as AvailableUpdate);
    });
  const readAgain = () =>
    actions.run(async () => {
      await readPublished();
      say('已读取云端版本。本地编辑内容保持不变。');
    });

  // Replaces only the templates. Version and notes stay, and the form counts as unsaved if the
  // templates differ.
  const resetPrompts = () => {
    change({ catalog: promptCatalog() });
    say('已载入本地代码中的模板，尚未发布。');
  };

  function Body(): VNode {
    // Fields and buttons are disabled during an action, so that the form doesn't change between
    // `collect` and the moment when `store` marks it as saved.
    const disabled = actions.busy;
    return (
      <form
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void actions.run(publish);
        }}
      >
        <DialogClose label="关闭更新测试" disabled={disabled} onPress={() => dialog.close()} />
        <header>
          <small class="eyebrow">仅本机开发版可见</small>
          <h2 id="clientReleaseCenterTitle">提示词与客户端更新通知</h2>
          <p class="hint">
            {info.demo
              ? '模拟发布：仅修改这台电脑的测试数据，不连接真实云端。'
              : '本地保存不会推送给用户。只有核对并确认发布后，客户端才会收到更新提醒。'}
          </p>
        </header>
        <ReleaseFields form={form} disabled={disabled} change={change} resetPrompts={resetPrompts} />
        <footer>
          <p class="hint">{cloudLine}</p>
          <p class="status" role="status">
            {status}
          </p>
          <div class="actions">
            <Button disabled={disabled} onClick={saveLocally}>
              保存本地草稿
            </Button>
            <Button disabled={disabled} onClick={showPreview}>
              预览用户弹窗
            </Button>
            <Button disabled={disabled} onClick={readAgain}>
              读取云端版本
            </Button>
            <Button kind="primary" type="submit" disabled={disabled || !published}>
              核对并发送通知
            </Button>
          </div>
        </footer>
      </form>
    );
  }

  const dialog = openDialog({
    id: 'clientReleaseCenter',
    label: '提示词与客户端更新通知',
    class: 'release-center',
    dismiss: 'escape',
    busy: () => actions.busy,
    // Compares content, so typing something and undoing it leaves nothing unsaved.
    unsaved: () => JSON.stringify(form) !== JSON.stringify(kept),
    body: <Body />,
    onClose() {
      open = null;
    },
  });
  open = dialog;
  dialog.element.dataset.updateDialog = '';
  // The local draft comes first, so it is on the screen even if the cloud can't be read. If
  // loading it throws, the cloud isn't read either until the developer asks for it.
  void actions.run(async () => {
    load(await bridge.readDraft?.());
    await readPublished();
  });
}

/** Resolves with true only if the developer confirms. Closing the dialog in any other way publishes nothing. */
function confirmPublication({ kind, release }: Collected, demo: boolean): Promise<boolean> {
  const mode = kind === 'app' ? ` · ${MODE_NAMES[release.updateMode]}` : '';
  const reach = demo ? '仅本地测试' : '面向所有用户';
  return new Promise(resolve => {
    const dialog = openDialog({
      label: '确认发送更新通知？',
      class: 'update-dialog',
      dismiss: 'escape',
      unsaved: false,
      onClose: () => resolve(false),
      body: (
        <>
          <header>
            <h2>确认发送更新通知？</h2>
            <p class="number">
              {kind === 'app' ? '客户端' : '提示词'} v{release.version}
              {mode} · {reach}
            </p>
          </header>
          <Notes text={release.notes} />
          <p class="hint">
            这一步只发送更新通知。请确认对应内容已准备好；软件功能更新还需网站已上线、EXE
            已上传且可下载。客户端会在下次检查时收到提醒。
          </p>
          <div class="actions">
            <Button onClick={() => dialog.close()}>返回修改</Button>
            <Button
              kind="primary"
              onClick={() => {
                // Must come before `finish`: a promise keeps its first result, so a later
                // `resolve(false)` from `onClose` has no effect.
                resolve(true);
                dialog.finish();
              }}
            >
              确认发布
            </Button>
          </div>
        </>
      ),
    });
    dialog.element.dataset.updateDialog = '';
  });
}
