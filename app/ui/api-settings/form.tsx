/*
 * Draws the settings form for one purpose from a PurposeEditor and sends the user's input back to
 * it. The components keep no state of their own: each edit goes through `editor.edit`, and the
 * values, messages and locks shown are read from the editor on the next draw. The chosen source
 * decides which group of fields appears below the radio buttons. Saving and testing share one path
 * that checks the lock, the browser's field validation and the key, in that order, before the
 * editor sends a request.
 */
import type { VNode } from 'preact';
import { MessageLine } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { Field } from '../kit/design/field.tsx';
import { SecretField } from '../kit/design/secret-field.tsx';
import { focusOn, ModelControl } from './model-list.tsx';
import type { PurposeEditor } from './purpose-editor.ts';
import { ownService, PURPOSES } from './settings.ts';

/**
 * `custom` has no id, so its label is rendered without that attribute.
 */
const SOURCES = {
  site: { id: 'apiSiteChoice', label: '站内 API' },
  custom: { id: undefined, label: '自定义 API' },
  inherit: { id: 'apiInheritChoice', label: '跟随通用推理' },
};

/**
 * Settings are null until the first read succeeds. The model line then shows its fallback text, as
 * it does for an empty model name.
 */
const SiteFields = ({ editor: { settings } }: { editor: PurposeEditor }): VNode => (
  <div id="apiSiteFields">
    <p id="apiSiteModel">{settings?.site?.model || '暂无可用站内模型'}</p>
    <p id="apiSiteHint" class="hint">
      {settings?.site?.configured
        ? '站内生图接口已就绪，无需填写密钥，生成按站内生图价格计费。'
        : '站内接口尚未上架，请选择自定义 API，或等待站点开通。'}
    </p>
  </div>
);

/**
 * The key field starts empty after each read, because the draft never receives a stored key. Only
 * `keyConfigured` tells the user that one exists, through the placeholder.
 */
const CustomFields = ({ editor }: { editor: PurposeEditor }): VNode => (
  <div id="apiCustomFields" class="account-section">
    <Field label="API 地址">
      <input
        id="apiEndpoint"
        class="input"
        type="url"
        required
        value={editor.draft.endpoint}
        onInput={event => editor.edit({ endpoint: event.currentTarget.value })}
      />
    </Field>
    <SecretField
      id="apiKey"
      label="API Key"
      value={editor.draft.apiKey}
      placeholder={ownService(editor.settings).keyConfigured ? '已保存，留空保留原 Key' : '填写 API Key'}
      onInput={apiKey => editor.edit({ apiKey })}
    />
    <ModelControl editor={editor} />
    <p id="apiCustomHint" class="hint">
      {editor.purpose === 'image'
        ? '支持 OpenAI 兼容 Images 接口；参考图需要服务商支持 images/edits。自定义生图由服务商计费，不扣本站生图余额。'
        : '推理仅支持自己的 API。支持 OpenAI 兼容 Chat Completions 接口，模型需支持 JSON 输出，由你的服务商计费。'}
    </p>
  </div>
);

/**
 * `inherited` is shown only while the draft's source is `inherit`. The reload button depends on
 * `work` alone, not on `locked`, so a purpose whose settings failed to load can be read again.
 */
export function SettingsForm({ editor, inherited }: { editor: PurposeEditor; inherited: string }): VNode {
  const { title, about, sources } = PURPOSES[editor.purpose];
  const { draft, locked } = editor;

  function send(action: 'save' | 'test'): void {
    // The editor itself refuses a request only while another one runs, so this check also stops
    // sending when settings are unread or unsupported. `reportValidity` makes the browser point at
    // the first bad field.
    if (editor.locked || !document.querySelector<HTMLFormElement>('#apiSettingsForm')?.reportValidity()) return;
    // `hasKey` has already put the reason on the page when it returns false, so only the focus is
    // left to move. That happens only for the custom source, where the key field is present.
    if (editor.hasKey()) void editor[action]();
    else focusOn('apiKey');
  }
  async function reload(): Promise<void> {
    const question = {
      variant: 'unsaved',
      title: '重新读取已保存的配置？',
      description: '当前用途中尚未保存的修改将被放弃。',
      confirmText: '放弃并重新读取',
      cancelText: '继续编辑',
    };
    // A form without changes reloads at once. With changes, a missing `siteConfirm` gives
    // undefined, which counts as a refusal and keeps the draft.
    if (!editor.dirty || (await window.siteConfirm?.(question))) await editor.load();
  }
  const submit = (event: Event) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    send('save');
  };

  return (
    <form id="apiSettingsForm" class="card account-section" onSubmit={submit}>
      <header>
        <div>
          <h2 id="apiPurposeTitle">{title}</h2>
          <p id="apiPurposeDescription" class="hint">
            {about}
          </p>
        </div>
        <span id="apiSaveState" class={editor.saveState === '已保存' ? 'badge ok' : 'badge'}>
          {editor.saveState}
        </span>
      </header>
      <p id="apiCurrentModel">{editor.unsupported ? '当前沿用通用推理；独立设置待服务端更新' : editor.inForce}</p>
      <fieldset id="apiFields" class="account-section" disabled={locked}>
        <div class="row api-sources">
          {sources.map(source => (
            <label key={source} id={SOURCES[source].id} class="check-label">
              <input
                type="radio"
                name="source"
                value={source}
                checked={draft.source === source}
                onChange={() => editor.edit({ source })}
              />
              {SOURCES[source].label}
            </label>
          ))}
        </div>
        {draft.source === 'site' && <SiteFields editor={editor} />}
        {draft.source === 'inherit' && (
          <div id="apiInheritFields">
            <p id="apiInheritedModel" class="muted">
              {inherited}
            </p>
          </div>
        )}
        {draft.source === 'custom' && <CustomFields editor={editor} />}
      </fieldset>
      <MessageLine id="apiFeedback" message={editor.message} />
      <div class="row">
        <Button id="apiReload" disabled={editor.work !== ''} onClick={() => void reload()}>
          重新读取
        </Button>
        <Button id="apiTest" class="end" disabled={locked} onClick={() => send('test')}>
          测试连接
        </Button>
        <Button id="apiSave" type="submit" kind="primary" disabled={locked}>
          {editor.work ? '处理中…' : '保存配置'}
        </Button>
      </div>
    </form>
  );
}
