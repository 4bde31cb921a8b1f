// The top-up tab with sample data, for the demonstration.
import '../admin.css';
import { render } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { failed } from '../forms/controls.tsx';
import { createPaymentsTab } from './payments.tsx';
import { sampleRequest } from './sample-payments.ts';

/**
 * Without the demonstration's global, the page draws just its heading and a disabled refresh
 * button; the tab is neither shown nor loaded.
 */
const demonstration = window.RozudovuDemo !== undefined;
/**
 * `redraw` is hoisted, so it can be passed before its definition. It uses `tab`, though, so it
 * can't run until this assignment is done.
 */
const tab = createPaymentsTab({ redraw, failure: failed }, sampleRequest);

function redraw(): void {
  render(
    <div class="admin-content">
      <header class="admin-top">
        <h1>在线充值后台预览</h1>
        <span class="muted one-line">
          {demonstration
            ? '仅使用本地模拟数据。不保存真实密钥，不开通真实收款。'
            : '此页面仅供桌面模拟体验使用。实际配置请进入管理后台 → 在线充值。'}
        </span>
        <div class="admin-top-actions row">
          <a class="btn quiet" href="/">
            ← 返回模拟体验
          </a>
          <Button id="pageRefreshBtn" icon="refresh-cw" disabled={!demonstration} onClick={() => tab.load('refresh')}>
            刷新
          </Button>
        </div>
      </header>
      {demonstration && (
        <section class="admin-page active" id="page-payments">
          <tab.View />
        </section>
      )}
    </div>,
    document.getElementById('adminRoot') as HTMLElement,
  );
}

// Draws once before any data is there; loading then calls `redraw` as its state changes.
redraw();
if (demonstration) void tab.load('chosen');
