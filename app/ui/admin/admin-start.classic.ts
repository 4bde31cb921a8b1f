// Runs before the console's modules: when they fail or never come, the operator gets a way to try again.
const START_LIMIT_MS = 20_000;

const started = new AbortController();
const timer = setTimeout(adminBootstrapFailed, START_LIMIT_MS);

function adminBootstrapFailed(): void {
  if (started.signal.aborted) return;
  const [view, title, line, retry] = ['View', 'Title', 'Message', 'Retry'].map(part =>
    document.getElementById(`adminSession${part}`),
  );
  if (!view || !title || !line || !retry) {
    document.addEventListener('DOMContentLoaded', adminBootstrapFailed, { once: true });
    return;
  }
  view.removeAttribute('aria-busy');
  view.querySelector('img')?.remove();
  title.textContent = '后台页面未能加载完成';
  line.textContent = '页面资源加载失败或等待过久，请点击重试重新加载。';
  retry.hidden = false;
  retry.onclick = () => location.reload();
}

// A script that can't be loaded tells only those who listen on the way down.
window.addEventListener(
  'error',
  (event: Event) => {
    if (event instanceof ErrorEvent || event.target instanceof HTMLScriptElement) adminBootstrapFailed();
  },
  { capture: true, signal: started.signal },
);

window.finishAdminBootstrap = () => {
  started.abort();
  clearTimeout(timer);
};
