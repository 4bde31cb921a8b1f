// The tab "API配置": the upstream providers and the video models that are sold through them.
import './api.css';
import type { VNode } from 'preact';
import { useMemo } from 'preact/hooks';
import { Select } from '../../kit/design/select.tsx';
import { done } from '../forms/controls.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { ActionButton, StatusLine } from '../frame/parts.tsx';
import { createModelForm } from './models/model-form.tsx';
import { openModelOrder } from './models/order-dialog.tsx';
import { createDiscovery } from './providers/discovery.tsx';
import { MODEL_FILTERS, type ModelFilter, ProviderGroups } from './providers/groups.tsx';
import { createProviderForm } from './providers/provider-form.tsx';
import { createUpscalePanel } from './upscale/upscale-panel.tsx';

/**
 * Object.entries types its keys as plain strings, so the cast restores the narrow type that
 * `filter` and chooseFilter work with.
 */
const FILTER_OPTIONS = Object.entries(MODEL_FILTERS).map(([value, { label }]) => ({ value: value as ModelFilter, label }));

/**
 * The forms and panels are built once here, so their state, like `filter` and `notices`, lives in
 * this closure and outlasts a redraw of View.
 */
export function createApiTab(admin: AdminConsole): ConsoleTab {
  let filter: ModelFilter = 'active';
  /** Only the latest success is shown. */
  let notices: { provider?: string; order?: string } = {};

  // Replaces both notices at once: a saved provider removes the notice of a saved order, and
  // `tell({})`, which the rows call through `began`, clears both.
  const tell = (next: typeof notices) => {
    notices = next;
    admin.redraw();
  };
  const upscale = createUpscalePanel(admin);
  const modelForm = createModelForm(admin, {
    saved: provider => tell({ provider }),
    openUpscaleService: () => upscale.open(),
  });
  // Comes after modelForm because a saved provider is handed straight to that form, before the
  // notice is set and the tab redrawn.
  const providerForm = createProviderForm(admin, (saved, provider) => {
    modelForm.offerProvider(saved);
    tell({ provider });
  });
  const discovery = createDiscovery(admin, modelForm);

  function chooseFilter(next: ModelFilter): void {
    filter = next;
    admin.redraw();
  }

  // The memo compares its inputs by identity, so a change to the lists must put a new array into
  // `admin.data`, as updateProviderList does. A push into the old array would leave the rows
  // stale. `filter` is an input too, so the redraw in chooseFilter rebuilds them.
  function View(): VNode {
    // Typing in a form redraws the tab. Without this memo, each key press would also redraw hundreds of rows.
    const groups = useMemo(
      () => (
        <ProviderGroups
          admin={admin}
          filter={filter}
          editProvider={providerForm.fillApiForm}
          editModel={modelForm.edit}
          discover={discovery.openModelDiscovery}
          began={() => tell({})}
        />
      ),
      [admin.data.apis, admin.data.models, admin.error, filter],
    );
    return (
      <>
        <div class="tools" data-unsaved="false">
          <ActionButton admin={admin} id="modelOrderBtn" run={() => openModelOrder(admin, order => tell({ order }))}>
            模型排序
          </ActionButton>
          <StatusLine id="providerNotice" message={{ ...done(notices.provider ?? ''), verbatim: true }} />
          <StatusLine id="modelOrderNotice" message={done(notices.order ?? '')} />
          <label class="end" htmlFor="modelFilter">
            <span class="label one-line filter-label">模型显示</span>
            <Select id="modelFilter" value={filter} options={FILTER_OPTIONS} onChange={chooseFilter} />
          </label>
        </div>
        <div class="admin-scroll api-tab">
          <upscale.View />
          <providerForm.View />
          <modelForm.View />
          {groups}
        </div>
      </>
    );
  }

  return {
    View,
    // The form's own load is started but not awaited; the returned promise covers the tab's data
    // alone.
    load() {
      modelForm.load();
      return admin.data.loadData({ reuse: true, scope: 'api' });
    },
    leave: discovery.stop,
    // Keeps `filter` as it is and doesn't redraw by itself.
    forget() {
      notices = {};
      upscale.forget();
      providerForm.forget();
      modelForm.forget();
    },
  };
}
