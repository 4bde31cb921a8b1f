// The settings of the independent service that upscales finished videos.
import type { VNode } from 'preact';
import { Failure } from '../../../../rules/failure.ts';
import { type JsonObject, parseJson, stringOf } from '../../../../rules/records.ts';
import { NIMBUS_DOCUMENTATION_URL } from '../../../../rules/upstream-addresses.ts';
import { KEY_NEEDED_AGAIN } from '../../../../rules/video-models.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Field } from '../../../kit/design/field.tsx';
import { changesOrigin } from '../../../kit/design/secret-field.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { latestRunOnly } from '../../../kit/scope.ts';
import { mayDiscard } from '../../../kit/design/dialog.tsx';
import { controlsOf, done, failed, Group, optionsOf, plainChoices } from '../../forms/controls.tsx';
import type { AdminConsole } from '../../frame/console.ts';
import { Fold, type Message, StatusLine, submitting } from '../../frame/parts.tsx';
import { request, statusOf } from '../../frame/request.ts';
import { bringIntoView } from '../catalog.ts';

/**
 * One entry of the list that discover() receives. chooseModel() uses `resolutions` to decide
 * whether the drafted resolution still fits.
 */
interface UpscaleCatalogModel {
  id: string;
  name: string;
  resolutions: string[];
}

const PATH = '/api/admin/video-upscale-settings';
/**
 * Name, label and placeholder of the generic protocol's text settings. TEXT_NAMES spreads the
 * names, so a row added here gets a control in Generic(), a string in the draft and a value in the
 * saved body.
 */
const GENERIC_FIELDS = [
  ['authHeader', '鉴权 Header', '例如 Authorization 或 X-API-Key'],
  ['authPrefix', '鉴权前缀', 'Bearer；无前缀则留空'],
  ['createPath', '提交路径', '以 / 开头'],
  ['queryPath', '查询路径', '以 / 开头，任务编号用 {id}'],
  ['queryMethod', '查询方法', ''],
  ['queryIdField', '查询任务 ID 字段（路径已有 {id} 可留空）', ''],
  ['videoField', '提交视频 URL 字段', ''],
  ['modelField', '提交模型字段', ''],
  ['taskIdPath', '返回任务 ID 路径', ''],
  ['statusPath', '返回状态路径', ''],
  ['resultPath', '返回视频超分结果 URL 路径', ''],
  ['idempotencyHeader', '幂等 Header（接口支持时填写）', ''],
] as const;
/**
 * Settings held as plain strings, which draftOf() reads and bodyOf() trims and sends. The JSON
 * fields, the switches and the key are handled separately.
 */
const TEXT_NAMES = ['endpoint', 'apiModel', 'resolution', ...GENERIC_FIELDS.map(([name]) => name)] as const;
const STATES = [
  ['false', '停用'],
  ['true', '启用'],
] as const;

/**
 * Turns settings into the form's editable state and also gives the baseline for isChanged(). With
 * `{}`, as before the first read, the JSON fields become `[]`, `[]` and `{}`, and `enabled`
 * becomes 'false'.
 */
function draftOf(settings: JsonObject) {
  const texts = Object.fromEntries(TEXT_NAMES.map(name => [name, stringOf(settings[name])]));
  // The spread must stay first, so that GET can replace an empty query method. `savedEndpoint`
  // keeps the address as loaded while `endpoint` follows the typing, and the key starts empty
  // because the settings only tell whether one is stored.
  return {
    ...(texts as Record<(typeof TEXT_NAMES)[number], string>),
    queryMethod: texts.queryMethod || 'GET',
    successValues: JSON.stringify(settings.successValues ?? [], null, 2),
    failedValues: JSON.stringify(settings.failedValues ?? [], null, 2),
    fixed: JSON.stringify(settings.fixed ?? {}, null, 2),
    nimbus: settings.protocol === 'nimbus',
    enabled: String(settings.enabled === true),
    apiKey: '',
    apiKeyConfigured: settings.apiKeyConfigured === true,
    savedEndpoint: texts.endpoint ?? '',
  };
}

type Draft = ReturnType<typeof draftOf>;

/** Throws if the address has a new origin and no key was typed, because the cloud would send the stored key to that origin. */
function connectionOf({ endpoint, apiKey, ...stored }: Draft) {
  // An empty key field means that the stored key will be used. A cleared address has no origin to
  // compare, so it skips the check below.
  const usesStored = stored.apiKeyConfigured && !apiKey.trim() && endpoint.trim();
  // The comparison is with the address as last loaded, not with the one typed before, so going
  // back to the old origin needs no key.
  if (usesStored && changesOrigin(stored.savedEndpoint, endpoint)) throw new Failure(KEY_NEEDED_AGAIN);
  return { endpoint: endpoint.trim(), apiKey };
}

/** Sends the fields of both protocols, so that switching to the other one and back loses nothing. */
function bodyOf(draft: Draft): JsonObject {
  // A field with nothing but spaces is parsed as `blank`, so a cleared status list is sent as `[]`
  // and cleared fixed parameters as `{}`.
  const json = (text: string, blank: string) =>
    parseJson(text.trim() || blank, 'JSON 参数格式不正确，请检查状态数组和固定参数。');
  // connectionOf() runs while the body is being built, so its refusal comes before any request.
  // Being spread later, it also supplies the final `endpoint`.
  return {
    ...Object.fromEntries(TEXT_NAMES.map(name => [name, draft[name].trim()])),
    successValues: json(draft.successValues, '[]'),
    failedValues: json(draft.failedValues, '[]'),
    fixed: json(draft.fixed, '{}'),
    protocol: draft.nimbus ? 'nimbus' : 'generic',
    enabled: draft.enabled === 'true',
    ...connectionOf(draft),
    optionalEnabled: false,
  };
}

/**
 * The state lives in closure variables instead of component hooks, so it survives folding the
 * panel, and a change becomes visible only through admin.redraw(). Edits change `draft` in place,
 * whereas exchange() replaces the whole object.
 */
export function createUpscalePanel(admin: AdminConsole) {
  // Marks replies as outdated: discover() takes a turn and checks it after waiting, and
  // clearCatalog() ends the current one.
  const discoveries = latestRunOnly();
  // The settings as the server last returned them, with which isChanged() and forget() compare the
  // draft.
  let saved: JsonObject = {};
  let draft = draftOf(saved);
  let open = false;
  // True after a successful read. Until then save() does nothing, so an empty draft can't
  // overwrite settings that were never loaded.
  let available = false;
  let running = false;
  let message: Message | null = null;
  let catalog: UpscaleCatalogModel[] = [];
  let discovering = false;
  let discoveryStatus: Message | null = null;

  // A 404 or 405 is taken to mean that the server doesn't know this path or method, so the
  // caller's own text replaces the error.
  const failure = (error: unknown, unknownPath: string) =>
    admin.failure([404, 405].includes(statusOf(error)) ? unknownPath : error);

  // Also ends a pending discovery, so that a late reply can't refill the list. The ended run
  // returns without resetting `discovering`, which is why that happens here.
  function clearCatalog(): void {
    discoveries.end();
    catalog = [];
    discovering = false;
    discoveryStatus = null;
  }

  // Reads without a body and saves with one. Either way the reply becomes the new baseline and the
  // draft is rebuilt from it, which empties the key field. Errors go to the caller, which must
  // also redraw, since `finally` only resets the flag.
  async function exchange(json?: JsonObject): Promise<void> {
    running = true;
    admin.redraw();
    try {
      const { settings } = await request<{ settings?: JsonObject }>(PATH, json && { method: 'PUT', json });
      // Checked before the assignments, so that an incomplete reply leaves `saved` and `draft` as
      // they were.
      if (!settings) throw new Failure('服务端尚未提供独立视频超分配置');
      clearCatalog();
      saved = settings;
      draft = draftOf(saved);
    } finally {
      running = false;
    }
  }

  // Replaces the draft without asking; reload() is the variant that asks first. Failures end up in
  // `message`, so toggle() can call this without waiting for it.
  async function load(): Promise<void> {
    if (running) return;
    try {
      await exchange();
      available = true;
      message = done('配置已读取。启用仅影响之后提交的任务，已提交任务保留原配置。');
    } catch (error) {
      // After a failed reload the draft stays, but saving is blocked until a read succeeds.
      available = false;
      message = failure(error, '独立视频超分配置界面已就绪；请更新配套服务端后保存。');
    }
    admin.redraw();
  }

  // Comparing texts makes the key order count. Both sides come from draftOf(), and assigning to an
  // existing key keeps its place. A typed key alone already counts as a change, because the
  // baseline has an empty one.
  const isChanged = () => JSON.stringify(draft) !== JSON.stringify(draftOf(saved));

  async function reload(): Promise<void> {
    if (!isChanged() || (await mayDiscard())) await load();
  }

  async function save(): Promise<void> {
    if (running || !available) return;
    try {
      // bodyOf() runs before exchange() but inside the `try`, so malformed JSON or a missing key
      // becomes a message and nothing is sent.
      await exchange(bodyOf(draft));
      // The draft has been rebuilt from the reply by now, so the text tells the state that the
      // server returned, not the one that was typed.
      message = done(
        draft.enabled === 'true'
          ? '独立视频超分 API 已启用。请在模型中选择“视频超分 → 独立 API”。'
          : '视频超分配置已保存，当前停用。',
      );
    } catch (error) {
      message = admin.failure(error);
    }
    admin.redraw();
  }

  // Uses the address and key in the form, saved or not, and leaves the stored settings alone.
  async function discover(): Promise<void> {
    clearCatalog();
    const turn = discoveries.begin();
    discovering = true;
    discoveryStatus = { text: '正在读取可用模型…' };
    admin.redraw();
    try {
      // Built inside the `try`, so that a demand for the key appears in the discovery status.
      const json = { protocol: 'nimbus', ...connectionOf(draft) };
      const { models = [], unsupported } = await request<{ models?: UpscaleCatalogModel[]; unsupported?: number }>(
        '/api/admin/video-upscale-models',
        { method: 'POST', json },
      );
      // Another run or clearCatalog() owns the state now, so an outdated reply must not even touch
      // `discovering`.
      if (!turn.current()) return;
      catalog = models;
      const skipped = unsupported ? `已跳过 ${unsupported} 个不支持当前接入方式的模型。` : '';
      // An empty list is shown as a failure although the request succeeded. The skipped count is
      // added only if some model is usable: 3 models with 2 unsupported ones report both numbers.
      discoveryStatus = models.length
        ? { text: `已读取 ${models.length} 个可用模型，请选择模型和清晰度。${skipped}` }
        : { ...failed('该账户没有可用于公网视频超分的模型，请向 Nimbus 确认可用权限。'), verbatim: true };
    } catch (error) {
      if (!turn.current()) return;
      discoveryStatus = failure(error, '请更新配套服务端后读取模型。');
    }
    discovering = false;
    admin.redraw();
  }

  // The empty entry matches no model and leaves the draft unchanged. A resolution that the new
  // model also offers is kept. Otherwise a single offer is taken and several empty the field: with
  // '1080p' drafted, ['4k'] gives '4k', but ['2k', '4k'] gives ''.
  function chooseModel(id: string): void {
    const resolutions = catalog.find(model => model.id === id)?.resolutions;
    if (resolutions) draft.apiModel = id;
    if (resolutions && !resolutions.includes(draft.resolution))
      draft.resolution = resolutions.length === 1 ? String(resolutions[0]) : '';
    admin.redraw();
  }

  function chooseResolution(resolution: string): void {
    draft.resolution = resolution;
    admin.redraw();
  }

  // Made anew for each rendering, because exchange() replaces `draft` and older controls would
  // still hold the previous object. The model list was read with a certain address, key and
  // protocol, so changing one of these drops it.
  const controls = () => controlsOf(admin, draft, name => ['endpoint', 'apiKey', 'nimbus'].includes(name) && clearCatalog());

  function Nimbus(): VNode {
    // A typed ID that isn't in the list finds nothing. The select then shows its empty entry while
    // the text field keeps the ID.
    const model = catalog.find(({ id }) => id === draft.apiModel);
    const resolutions = model?.resolutions ?? [];
    const models = optionsOf([['', '请选择视频超分模型'], ...catalog.map(({ id, name }) => [id, `${name} · ${id}`] as const)]);
    return (
      <div class="admin-group">
        <div class="row">
          <Button disabled={!available} busy={discovering} onClick={discover}>
            读取可用视频超分模型
          </Button>
          <p class="hint">
            填写地址和密钥后点击读取，按名称选择模型即可自动填写 ID。只读取模型目录，不创建视频超分任务，也不保存配置。
          </p>
        </div>
        <StatusLine message={discoveryStatus} />
        <div class="fields">
          {catalog.length > 0 && (
            <>
              <Field label="选择视频超分模型">
                <Select value={model?.id ?? ''} options={models} onChange={chooseModel} />
              </Field>
              <Field label="选择目标清晰度">
                <Select
                  value={resolutions.includes(draft.resolution) ? draft.resolution : ''}
                  options={optionsOf([['', model ? '请选择目标清晰度' : '请先选择模型'], ...plainChoices(resolutions)])}
                  onChange={chooseResolution}
                />
              </Field>
            </>
          )}
          {controls().text('resolution', '目标清晰度', { placeholder: '可从读取后的列表选择' })}
        </div>
        <p class="hint">
          {
            '自动读取模型能力、查询报价、提交和鉴权取片。请选择支持公网视频链接的模型；目标清晰度以当前账户目录为准。供应商按实际时长结算，公网链接暂按 60 秒预占余额；这不是裁剪时长。提交结果不明确时保留原幂等键与报价，继续核对同一任务。'
          }
          <a class="link" href={NIMBUS_DOCUMENTATION_URL} target="_blank" rel="noopener noreferrer">
            查看 Nimbus 视频超分接口文档
          </a>
        </p>
      </div>
    );
  }

  // The three JSON fields are edited as text and parsed only by bodyOf(), so half-typed JSON can
  // stay in the draft.
  function Generic(): VNode {
    const { text, area, select } = controls();
    return (
      <Fold title="提交与查询规则">
        <div class="admin-group">
          <p class="hint">
            按接口文档填写。支持 JSON 提交公网视频
            URL、异步查询和直接返回结果；不支持文件上传或自定义签名。改变地址不会覆盖以下草稿。
          </p>
          <div class="fields">
            {GENERIC_FIELDS.map(([name, label, placeholder]) =>
              name === 'queryMethod' ? select(name, label, plainChoices(['GET', 'POST'])) : text(name, label, { placeholder }),
            )}
          </div>
          <div class="fields three">
            {area('successValues', '成功状态（JSON 数组）')}
            {area('failedValues', '失败状态（JSON 数组）')}
            {area('fixed', '固定参数（JSON 对象，如接口要求的倍数或分辨率）', { placeholder: '按接口文档填写' })}
          </div>
        </div>
      </Fold>
    );
  }

  // The group is disabled during an exchange, because the reply replaces the draft and would drop
  // anything typed meanwhile.
  function Form(): VNode {
    const { text, secret, select, check } = controls();
    return (
      <form class="long-form" data-unsaved={String(isChanged())} onSubmit={submitting(save)}>
        <Group disabled={running}>
          <p class="hint">
            {
              '为已生成的视频提升清晰度。填写独立服务的地址、密钥和模型，再在下方模型配置中选择“视频超分 → 独立 API”。原片保留，视频超分结果另存。内置视频超分费用由此密钥承担，请将成本计入模型售价。'
            }
          </p>
          <div class="fields">
            {text('endpoint', '接口地址（Base URL）', { type: 'url', placeholder: '填写视频超分服务地址' })}
            {secret('apiKey', 'API Key', { placeholder: '首次启用必填；留空保留已存密钥' })}
            {text('apiModel', '视频超分模型 ID', { placeholder: '可通过下方“读取可用视频超分模型”选择' })}
            {select('enabled', '内置视频超分服务状态', STATES)}
          </div>
          <div>{check('nimbus', '使用 Nimbus 视频超分协议')}</div>
          {draft.nimbus ? <Nimbus /> : <Generic />}
          {available && (
            <p class="hint">{draft.apiKeyConfigured ? '密钥已保存且不会回显。修改地址时需重新填写密钥。' : '尚未保存密钥。'}</p>
          )}
          <div class="row">
            <Button kind="primary" type="submit" disabled={!available}>
              保存视频超分 API
            </Button>
            <Button onClick={reload}>重新加载</Button>
            <StatusLine id="upscaleServiceMsg" message={message} />
          </div>
        </Group>
      </form>
    );
  }

  function toggle(now: boolean): void {
    open = now;
    // Folding and reopening keeps the draft and sends no request, unless the last read failed or
    // forget() has reset the panel.
    if (open && !available) void load();
    admin.redraw();
  }

  return {
    View: (): VNode => (
      <Fold id="upscaleService" class="card" title="视频超分 API（独立服务）" open={open} onToggle={toggle}>
        {open && <Form />}
      </Fold>
    ),
    open(): void {
      toggle(true);
      bringIntoView('upscaleService');
    },
    /** Without unsaved changes the panel closes, and reads the settings again when it is next opened. */
    forget(): void {
      clearCatalog();
      // Emptied before the comparison, so that a typed key neither stays in memory here nor counts
      // as an unsaved change.
      draft.apiKey = '';
      message = null;
      // With other unsaved edits both flags stay as they are, so the draft isn't overwritten by a
      // new read.
      if (JSON.stringify(draft) === JSON.stringify(draftOf(saved))) open = available = false;
    },
  };
}
