// "API 管理": the account's keys, the calls made with them, and the documentation.
import './api.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../../../rules/events.ts';
import { publicNoticeText } from '../../../../rules/notice.ts';
import { Notice } from '../../../kit/design/marks.tsx';
import { Tabs } from '../../../kit/design/tabs.tsx';
import { poll } from '../../../kit/page/visible.ts';
import { showConfigMsg } from '../../account/form.ts';
import { apiAccessAllowed } from '../../account/state.ts';
import { ApiKeys } from '../../api-keys/keys.ts';
import { ApiKeyPanel } from '../../api-keys/panel.tsx';
import { currentView } from '../../current-view.ts';
import { element } from '../../elements.ts';
import type { ViewFeature } from '../../views.ts';
import { ApiCalls, ApiTotals } from './calls.tsx';
import { ApiRecords } from './records.ts';

/**
 * Used twice: as the interval of the automatic refresh and as the least age that the last read
 * must have. A list that was read 5 seconds ago is therefore not read again just because the
 * window gets the focus.
 */
const REFRESH_MS = 15_000;
const DOCS = '/api-docs.html?embedded=api';
const TABS = [
  { value: 'manage', label: '接口管理', id: 'studioApiManageTab' },
  { value: 'docs', label: '接口文档', id: 'studioApiDocsTab' },
] as const;

export function createApiView(): ViewFeature {
  // Both objects keep their own state and call `draw` when it changes. `draw` is a function
  // declaration, so it can be passed before the line that defines it.
  const records = new ApiRecords(draw);
  const keys = new ApiKeys({ say: showConfigMsg, changed: draw });
  // `docsOpened` stays true after the first visit to the documentation, so the iframe is merely
  // hidden on later tab changes and doesn't load again.
  const shown = { tab: 'manage' as 'manage' | 'docs', docsOpened: false, message: '', messageIsError: false };

  // The object is changed in place and Preact doesn't watch it, so without the `draw` call nothing
  // on the page would follow.
  function change(fields: Partial<typeof shown>): void {
    Object.assign(shown, fields);
    draw();
  }
  const say = (message: string, messageIsError = false) => change({ message: publicNoticeText(message), messageIsError });

  function refresh(): void {
    void records.loadApiTasks(true);
    void keys.loadApiKeyStatus();
  }

  function View(): VNode {
    const { tab, docsOpened, message, messageIsError } = shown;
    return (
      <>
        <header>
          <h2>API 管理</h2>
          <Tabs
            label="API 管理"
            value={tab}
            choices={TABS}
            onChange={next => change({ tab: next, docsOpened: docsOpened || next === 'docs' })}
          />
        </header>
        <div class="api-manage" role="tabpanel" aria-labelledby="studioApiManageTab" hidden={tab !== 'manage'}>
          <ApiTotals records={records} />
          <div id="studioApiKeyHost">
            <ApiKeyPanel keys={keys} />
          </div>
          <ApiCalls records={records} say={say} refresh={refresh} />
        </div>
        <div class="api-docs" role="tabpanel" aria-labelledby="studioApiDocsTab" hidden={tab !== 'docs'}>
          {docsOpened && <iframe id="studioApiDocsFrame" title="接口文档" src={DOCS} />}
        </div>
        <footer id="studioApiMessage" hidden={!message || tab !== 'manage'}>
          <Notice kind={messageIsError ? 'fail' : 'info'}>{message}</Notice>
        </footer>
      </>
    );
  }

  // Without API access the tree is replaced by nothing, which also removes the iframe. Each call
  // creates a new `View` element, so Preact runs `View` again although it has no props.
  function draw(): void {
    const section = element('studioApiView');
    if (section) render(apiAccessAllowed() ? <View /> : null, section);
  }

  onPageEvent(window, 'rozudovu:config-message', ({ text, error }) => say(text, error));
  element('configModal')?.addEventListener('toggle', event => event.newState === 'open' && void keys.loadApiKeyStatus());
  poll(() => records.loadApiTasks(true, true), {
    everyMs: REFRESH_MS,
    // `refreshedAt` is set when a read starts, so a failed read also waits the full 15 seconds.
    // After `forget` it is 0 and this condition no longer holds anything back.
    when: () => currentView() === 'api' && apiAccessAllowed() && Date.now() - records.state.refreshedAt >= REFRESH_MS,
    on: ['focus'],
  });

  return {
    show(entered) {
      // Messages that the account dialog has shown before don't belong to this view.
      if (entered) say('');
      // A repeated call for a view that is already open reads only if no read has succeeded yet.
      if (entered) refresh();
      else if (!records.state.loaded) void records.loadApiTasks(true);
    },
    // `forget` has to come before `refresh`: `loadApiTasks` returns at once while its state says
    // `loading`, and only the new state object lets the next account's read start beside the old
    // one.
    syncAccount(isAnother) {
      if (!apiAccessAllowed()) Object.assign(shown, { tab: 'manage', docsOpened: false });
      if (isAnother) records.forget();
      keys.syncUserApiKeyOwner();
      if (isAnother && currentView() === 'api' && apiAccessAllowed()) refresh();
      draw();
    },
  };
}
