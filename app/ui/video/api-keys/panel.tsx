// "对外 API": the account's API keys. Their cards never show a full key.
import './panel.css';
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { formatDateTime } from '../dates.ts';
import type { ApiKey, ApiKeys } from './keys.ts';

/**
 * The order of the checks decides what is shown. A reading in progress hides an earlier failure,
 * and a failure hides the counts, even when keys are already listed.
 */
function statusText({ reading, readFailure, loaded, keys, total }: ApiKeys['state']): string {
  if (reading) return '正在读取...';
  if (readFailure) return readFailure;
  // An empty list has two wordings, because before a completed load it proves nothing about the
  // account.
  if (!keys.length) return loaded ? '尚未创建 API Key，创建数量不限' : '尚未创建 API Key';
  // The larger of the two numbers is shown, so a total that lags behind the list can't give a
  // count below the cards on screen. With a total of 12 and 10 keys loaded, the text says 12 and
  // adds that 10 are shown; with a total of 0 and 3 keys, it says 3 and adds nothing.
  return `已创建 ${Math.max(total, keys.length)} 个 Key，数量不限${total > keys.length ? `（已显示 ${keys.length} 个）` : ''}`;
}

function KeyCard({ apiKey: key, keys }: { apiKey: ApiKey; keys: ApiKeys }): VNode {
  const { quotaSupported, values, busy } = keys.state;
  // The full key comes from a separate map by id, since the key's record supplies only a prefix
  // here. Without an entry, the copy button is disabled and its title says why.
  const value = values.get(key.id);
  // The buttons spread these props first, so a later `disabled` replaces this one. The quota
  // button repeats the busy check and adds its own condition. The copy button depends on the value
  // alone, so a key can still be copied while a change to it is running.
  const action = { kind: 'quiet', size: 's', disabled: busy.has(key.id) } as const;
  return (
    <li class="card api-key" data-key-id={key.id} data-disabled={!key.enabled || undefined}>
      <header class="row">
        <b class="one-line" title={key.name}>
          {key.name || '未命名 Key'}
        </b>
        <Badge kind={key.enabled ? 'ok' : 'waiting'}>{key.enabled ? '已启用' : '已停用'}</Badge>
        <code class="end muted">{key.prefix}</code>
      </header>
      <p class="facts number">
        <span>创建于 {formatDateTime(key.createdAt)}</span>
        <span>{key.lastUsedAt ? `最近调用 ${formatDateTime(key.lastUsedAt)}` : '尚未调用'}</span>
      </p>
      {quotaSupported ? (
        <p class="facts number">
          <span>累计额度：{key.quotaLimit ?? '不限额'}</span>
          <span>已用：{key.quotaUsed}</span>
          <span>剩余：{key.quotaRemaining ?? '不限额'}</span>
        </p>
      ) : (
        <p class="hint">单 Key 额度需要服务端更新后使用</p>
      )}
      <div class="task-actions">
        <Button {...action} disabled={action.disabled || !quotaSupported} onClick={() => void keys.limit(key)}>
          设置额度
        </Button>
        <Button
          {...action}
          disabled={!value}
          title={value ? undefined : '此设备未保存该 Key 的完整值，无法还原；请创建新 Key'}
          onClick={() => void keys.copyUserApiKey(value)}
        >
          复制
        </Button>
        <Button {...action} onClick={() => void keys.rename(key)}>
          重命名
        </Button>
        <Button {...action} onClick={() => void keys.updateApiKeyForUser(key.id, { enabled: !key.enabled })}>
          {key.enabled ? '停用' : '启用'}
        </Button>
        <Button {...action} class="removes" onClick={() => void keys.deleteApiKeyForUser(key)}>
          删除
        </Button>
      </div>
    </li>
  );
}

/**
 * Keeps no state of its own: it draws `keys.state`, and its controls call methods of `keys`. A
 * change therefore shows only once the panel is rendered again.
 */
export function ApiKeyPanel({ keys }: { keys: ApiKeys }): VNode {
  const { state } = keys;
  // The empty string does two jobs: it hides the row with the new key, and it empties the field in
  // that row.
  const revealed = state.revealed?.value ?? '';
  const create = (event: Event) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    // The name isn't passed, because each input event has already put it into the state through
    // `setNewName`. While a creation runs the submit button is disabled, which also stops Enter in
    // the field from submitting.
    void keys.createApiKeyForUser();
  };
  return (
    <section id="apiKeyPanel" aria-labelledby="apiKeyTitle">
      <header>
        <div class="row">
          <h3 id="apiKeyTitle">对外 API</h3>
          <a class="btn quiet s end" href="/api-docs" target="_blank" rel="noopener">
            查看文档
          </a>
        </div>
        <p class="hint">可创建多个 API Key，全部共用当前账号余额与限流</p>
      </header>
      <form class="row" onSubmit={create}>
        <input
          class="input"
          id="apiKeyNameInput"
          aria-label="新 API Key 名称"
          placeholder="Key 名称，例如：生产服务器"
          autocomplete="off"
          maxLength={40}
          value={state.newName}
          onInput={event => keys.setNewName(event.currentTarget.value)}
        />
        <Button id="createApiKeyBtn" type="submit" kind="primary" disabled={state.creating}>
          创建 Key
        </Button>
      </form>
      <div class="row" id="apiKeyReveal" hidden={!revealed}>
        {/* Without autocomplete="off" the browser would store the field's text in its profile. */}
        <input
          class="input"
          id="apiKeyValue"
          aria-label="新生成的 API Key"
          autocomplete="off"
          readOnly
          value={revealed}
          onFocus={event => event.currentTarget.select()}
        />
        <Button id="copyApiKeyBtn" icon="copy" onClick={() => void keys.copyUserApiKey(revealed)}>
          复制
        </Button>
      </div>
      <p id="apiKeyStatus" class="hint" role="status" data-failed={state.readFailure !== '' || undefined}>
        {statusText(state)}
      </p>
      <ul id="apiKeyList">
        {state.keys.map(key => (
          <KeyCard key={key.id} apiKey={key} keys={keys} />
        ))}
        {state.loaded && !state.keys.length && <li class="blank">暂无 Key</li>}
      </ul>
      {state.nextCursor && (
        <Button disabled={state.reading} onClick={() => void keys.loadApiKeyStatus({ append: true })}>
          加载更多 Key
        </Button>
      )}
    </section>
  );
}
