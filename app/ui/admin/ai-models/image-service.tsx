// The settings of the image service, with a price for each tier, and its self-test.
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { changesIn } from '../../kit/design/dialog.tsx';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { controlsOf, done, failed, Group } from '../forms/controls.tsx';
import type { AdminConsole } from '../frame/console.ts';
import { bind, Fold, type Message, StatusLine, submitting } from '../frame/parts.tsx';
import { request } from '../frame/request.ts';
import { enabledTiersOf, type ImageGenerationSettings, imageBody, imageDraftOf, type TierDraft } from './image-draft.ts';
import { testImageService } from './image-test.ts';

const PATH = '/api/admin/image-settings';
const UNTESTED = '配置已保存，尚未执行自检。';
const PROVIDERS = [
  ['openai', 'OpenAI 兼容 Images API'],
  ['cloudflare', 'Cloudflare Workers AI'],
] as const;
const FORMATS = [
  ['', '接口默认（推荐）'],
  ['b64_json', 'Base64'],
  ['url', '图片 URL'],
] as const;
const QUALITIES = [
  ['omit', '不发送（兼容模式）'],
  ['gpt-image', 'GPT Image：低 / 中 / 高'],
  ['dall-e-3', 'DALL·E 3：标准 / 高清'],
] as const;

/**
 * An unreadable key is reported first, even if the settings also say that a key is configured.
 */
function keyHint(saved: ImageGenerationSettings | null): string {
  if (saved?.keyUnreadable) return '原密钥无法读取，请重新填写 API Key。';
  return saved?.apiKeyConfigured
    ? 'API Key 已加密保存；原接口留空可保留，更换接口须重新填写。'
    : 'API Key 仅在服务端使用，前台不会显示。';
}

/**
 * Edits one tier's row of the draft in place. Switching the tier off only disables its fields: the
 * values stay in the draft, so a tier with a price is still sent when saving.
 */
function Tier({ page, tier }: { page: { redraw(): void }; tier: TierDraft }): VNode {
  const { text, check } = controlsOf(page, tier);
  const name = tier.key.toUpperCase();
  const price = { type: 'number', min: 0, max: 1_000_000, step: 0.000001, placeholder: '填写单价', required: true } as const;
  return (
    <div class="admin-group card" data-tier={tier.key} data-disabled={tier.enabled ? undefined : ''}>
      {check('enabled', <b>{name}</b>)}
      <Group disabled={!tier.enabled}>
        {text('price', '本站售价（元 / 张）', price)}
        {text('model', '上游模型（可选）', { maxLength: 200, placeholder: '留空沿用上方模型' })}
        <Fold title="画面比例与实际尺寸">
          <div class="admin-group">
            <p class="hint">勾选可用比例，填写上游接受的宽×高像素。4K 方图并非所有模型都支持。</p>
            {tier.sizes.map(option => (
              <div class="image-size" key={option.ratio}>
                {controlsOf(page, option).check('chosen', option.ratio)}
                <input
                  class="input"
                  placeholder="1024x1024"
                  aria-label={`${name} ${option.ratio} 像素尺寸`}
                  {...bind(page, option, 'size')}
                />
              </div>
            ))}
          </div>
        </Fold>
      </Group>
    </div>
  );
}

export function createImageService(admin: AdminConsole) {
  let savedConfig: ImageGenerationSettings | null = null;
  // Empty settings give the controls something to bind to before the first load. `draft` and
  // `isChanged` must be replaced together, since the check belongs to one draft object.
  let draft = imageDraftOf({});
  let isChanged = changesIn(draft);
  // False until a load succeeds, and again while a reload runs or after it fails, which keeps the
  // form locked. A failed save leaves it true, so the operator can correct the edits and try
  // again.
  let usable = false;
  let busy = false;
  let testing = false;
  let status: Message | null = null;
  let test: { line: Message; preview?: string } = { line: { text: '保存完整配置后可测试。' } };
  const testChoice = { resolution: '' };

  /** Given to the form's controls instead of `admin`, so that each change also replaces the result of the last test. */
  const editing = {
    redraw() {
      test = { line: { text: isChanged() ? '配置已修改，请保存后再测试。' : UNTESTED } };
      admin.redraw();
    },
  };

  // The common path of loading and saving: with `json` it saves, without it it reads, and both
  // replies replace the whole form state. It leaves `busy` set, also when it throws; the caller
  // sets the final status, clears `busy` and redraws.
  async function requestSettings(progress: string, json?: object): Promise<ImageGenerationSettings> {
    busy = true;
    status = { text: progress };
    admin.redraw();
    const { settings } = await request<{ settings: ImageGenerationSettings }>(PATH, json && { method: 'PUT', json });
    // Nothing is replaced until the reply has arrived, so a failed request leaves the operator's
    // draft and its baseline as they were.
    draft = imageDraftOf(settings);
    savedConfig = settings;
    isChanged = changesIn(draft);
    test = { line: { text: UNTESTED } };
    // Preselects the first enabled tier for the self-test, or '' if no tier is enabled.
    testChoice.resolution = Object.keys(enabledTiersOf(settings))[0] ?? '';
    return settings;
  }

  async function loadSettings(): Promise<void> {
    if (busy || testing) return;
    const question = {
      title: '重新加载生图配置？',
      description: '尚未保存的修改会被替换为服务器上的配置。',
      confirmText: '重新加载',
    };
    // `busy` and `testing` are checked again after the question, because a save or a test may have
    // begun while the dialog was open.
    if (isChanged() && (!(await siteConfirm({ variant: 'unsaved', ...question })) || busy || testing)) return;
    // Locks the form until the new settings are in; only a successful load unlocks it.
    usable = false;
    try {
      const { configured } = await requestSettings('正在加载生图配置…');
      usable = true;
      status = done(configured ? '生图服务已启用。' : '请填写有效配置并启用生图。');
    } catch (error) {
      status = admin.failure(error, '生图配置加载失败，请点击页面刷新');
    }
    busy = false;
    admin.redraw();
  }

  async function save(): Promise<void> {
    // Without loaded settings there is no revision or stored address to compare the draft with, so
    // nothing is sent.
    if (busy || !savedConfig) return;
    try {
      // `imageBody` runs before `requestSettings` is entered, so a draft that it rejects goes
      // straight to the catch block without any request.
      const { configured } = await requestSettings('正在保存…', imageBody(draft, savedConfig));
      status = done(configured ? '已保存并启用，前台生图将使用此配置。' : '配置已保存，生图服务当前未启用。');
    } catch (error) {
      status = admin.failure(error, '保存失败');
    }
    busy = false;
    admin.redraw();
  }

  // The test uses the settings stored in the cloud, not the form, so it is offered only while the
  // two agree and the stored ones are complete.
  const mayTest = () => !busy && !testing && !isChanged() && savedConfig?.configured === true;

  async function runTest(): Promise<void> {
    // Taken before the question is asked, so the tier that is tested is the tier that the operator
    // confirmed.
    const { resolution } = testChoice;
    const question = `将使用已保存配置真实生成 1 张 ${resolution.toUpperCase()} 图片，服务商可能收费，具体金额以上游账单为准。确定开始测试？`;
    // The conditions are checked again once the operator has answered: an edit, a load or another
    // test may have come in between.
    if (!(await siteConfirm(question)) || !mayTest()) return;
    testing = true;
    test = { line: { text: '正在请求上游并验证图片，通常需要数十秒，请勿重复点击。' } };
    admin.redraw();
    try {
      const { preview, text } = await testImageService(savedConfig?.updatedAt, resolution);
      // The whole `test` object is replaced, here and on failure, so a picture from an earlier run
      // never stays beside a newer result.
      test = { line: done(text), preview };
    } catch (error) {
      test = { line: failed(error) };
    }
    testing = false;
    admin.redraw();
  }

  function Settings(): VNode {
    // Bound anew at each draw, because a load or a save puts a new object in `draft`. The controls
    // report to `editing`, so an edit also discards the last test result.
    const { text, secret, select, check } = controlsOf(editing, draft);
    // With Cloudflare, the address, key, reply format and quality fields are switched off; the
    // model and the tiers stay editable.
    const disabled = draft.provider === 'cloudflare';
    // Locks the fields and the save button. The reload button ignores `usable`, so a failed first
    // load can be repeated from here.
    const locked = !usable || busy || testing;
    const keyPlaceholder = savedConfig?.apiKeyConfigured ? '已保存，留空保留现有密钥' : '首次启用外部接口时必填';
    return (
      <form class="long-form" id="imageSettingsForm" data-unsaved={String(isChanged())} onSubmit={submitting(save)}>
        <div class="admin-group">
          <h2>AI 生图 API 配置</h2>
          <p class="hint">填写服务商提供的生图接口地址、API Key 和模型名称。保存后立即用于前台生图。</p>
        </div>
        <Group disabled={locked}>
          <div class="fields three">
            {select('provider', '接口类型', PROVIDERS)}
            {text('endpoint', '接口地址', {
              type: 'url',
              maxLength: 2048,
              disabled,
              placeholder: 'https://api.example.com/v1/images/generations',
            })}
            {secret('apiKey', 'API Key', { maxLength: 8192, disabled, placeholder: keyPlaceholder })}
            {text('model', '模型名称', { maxLength: 200, placeholder: '填写服务商的生图模型名称' })}
            {select('responseFormat', '返回格式', FORMATS, { disabled })}
            {select('qualityMode', '质量参数', QUALITIES, { disabled })}
          </div>
          <div class="choices">
            {check('enabled', '启用生图', { id: 'imageServiceEnabled' })}
            <span class="hint">{keyHint(savedConfig)}</span>
          </div>
          <Group legend="清晰度与每张价格">
            <p class="hint">
              分别启用 1K、2K、4K
              并填写本站售价。上游费用以服务商账单为准，不会自动换算。每档可指定模型，留空沿用上方模型；仅启用上游支持的尺寸。
            </p>
            <div class="image-tiers">
              {draft.tiers.map(tier => (
                <Tier key={tier.key} page={editing} tier={tier} />
              ))}
            </div>
          </Group>
        </Group>
        {savedConfig && !savedConfig.resolutionPricingSupported && (
          <p class="hint">当前云端尚未支持分档定价；可先填写预览，发布服务端更新后再保存。</p>
        )}
        <div class="row">
          <Button kind="primary" type="submit" disabled={locked}>
            保存生图配置
          </Button>
          <Button disabled={busy || testing} onClick={loadSettings}>
            重新加载
          </Button>
          <a class="btn quiet" href="/image" target="_blank" rel="noopener">
            打开生图页面
          </a>
          <StatusLine id="imageSettingsStatus" message={status} />
        </div>
      </form>
    );
  }

  function SelfTest(): VNode {
    // Offers the tiers enabled in the saved settings, not those ticked in the draft. The choice is
    // bound to `admin` instead of `editing`, so picking another tier leaves the last result on
    // screen.
    const tiers = Object.keys(savedConfig ? enabledTiersOf(savedConfig) : {}).map(key => [key, key.toUpperCase()] as const);
    return (
      <section class="admin-group" data-unsaved="false">
        <h2>接口自检</h2>
        <p class="hint">
          使用已保存的地址、密钥和模型，真实生成 1
          张测试图片。服务商可能收取费用（金额以上游价格为准）；管理员本站余额不扣费。点击确认后才发起请求。
        </p>
        <div class="fields">
          {controlsOf(admin, testChoice).select('resolution', '自检清晰度', tiers)}
          <div>
            <Button id="imageTestBtn" disabled={!mayTest()} busy={testing} onClick={runTest}>
              测试已保存配置（可能计费）
            </Button>
          </div>
        </div>
        <StatusLine id="imageTestStatus" message={test.line} />
        {test.preview && <img class="image-test-picture" src={test.preview} alt="接口自检返回图片" />}
      </section>
    );
  }

  /**
   * Called when the sign-in has ended. Keeps `savedConfig` if there are unsaved edits: its revision tells the cloud whether
   * another operator has saved since.
   */
  function forget(): void {
    // A typed key must not outlast the sign-in. It is emptied first, so that the check for unsaved
    // edits below sees the draft without it.
    draft.apiKey = '';
    status = null;
    // With `savedConfig` null, `loadOnce` reads the settings again and `save` does nothing until
    // then.
    if (!isChanged()) savedConfig = null;
  }

  return {
    forget,
    View: (): VNode => (
      <>
        <Settings />
        <SelfTest />
      </>
    ),
    reload: loadSettings,
    // Choosing the tab reads the settings again unless there are unsaved edits, so the operator
    // isn't asked about them just for returning. `reload` does ask.
    chosen: () => (isChanged() ? undefined : loadSettings()),
    loadOnce: () => (savedConfig ? undefined : loadSettings()),
  };
}
