// Runs before the console's modules, and shows a retry button if they fail or don't load in time.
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

// Needs `capture`: the error event of a script that can't be loaded doesn't bubble up to the window.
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
