/*
 * Asks the user before a refresh or before an address opens outside the program, and runs the
 * application menu. The menu exists in two forms: items with their click functions stay here, and
 * plain entries are pushed to the page on the channel 'desktop:menu'. The page answers on the same
 * channel with a path of indexes, which is looked up in the items kept here. Questions use a
 * dialog of the page, but the refresh question moves to a native dialog when the page hangs or is
 * gone.
 */
import { userMessageOf } from '../road/user-message.ts';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { REFRESH_TEXTS } from '../bridges/exit-texts.ts';
import type { ConnectionDiagnostics } from '../road/diagnostics.ts';
import { external, isTrusted } from './addresses.ts';
import type { Leaving } from './leaving.ts';
import type { MenuEntry } from './messages.ts';
import type { Channels, DesktopApp, MenuItem, MessageBox, NativeDialogs, ShellOperations } from './types.ts';
import type { EditCommand, MainWindow } from './window.ts';

export { isPicture as imagePreviewUrl } from './addresses.ts';

interface QuestionOptions {
  getWindow(): MainWindow | null;
  origin: string;
  leaving: Leaving;
  dialogs: NativeDialogs;
  operations: Pick<ShellOperations, 'openExternal'>;
  demo: boolean;
}

/** Asks the user with the page's own dialog. Returns true only if the user agrees. */
const ask = async (window: MainWindow, options: object): Promise<boolean> =>
  (await window.run('options => typeof siteConfirm === "function" ? siteConfirm(options) : false', options)) === true;

/** The two questions that the main process asks through the page. Nothing is reloaded or opened without a clear yes. */
export function createQuestions({ getWindow, origin, leaving, dialogs, operations, demo }: QuestionOptions) {
  // While a question is open, its flag drops further requests of the same kind instead of stacking
  // dialogs. The flag stays set until the reload or the opening has settled, and `finally` clears
  // it after a failure too.
  let refreshPending = false;
  let externalPending = false;
  // The page itself gives the answer, so a question is asked only while the window exists and
  // `isTrusted` accepts its address for `origin`. Otherwise the result is null and the request is
  // dropped.
  const current = (): MainWindow | null => {
    const window = getWindow();
    return window && !window.isDestroyed() && isTrusted(window.url(), origin) ? window : null;
  };

  const askRefresh = (window: MainWindow): Promise<boolean> => {
    const { title, description, note, cancel, accept } = REFRESH_TEXTS;
    // The result is an index into `buttons`: 0 is cancel and 1 is accept, so only 1 counts as a
    // yes.
    const natively = async () =>
      (await dialogs.message({
        type: 'question',
        title,
        message: title,
        detail: `${description}\n${note}`,
        buttons: [cancel, accept],
        cancelId: 0,
      })) === 1;
    // A page that already hangs would never show its own dialog.
    if (!window.isResponsive()) return natively();
    // The first outcome wins. Once `natively()` has been passed to `resolve`, a late answer or a
    // failure of the page changes nothing, and the native dialog decides.
    return new Promise((resolve, reject) => {
      // The page may stop answering while it shows the question.
      const stops = (['unresponsive', 'gone'] as const).map(event => window.on(event, () => resolve(natively())));
      ask(window, { variant: 'refresh', title, description, note, cancelText: cancel, confirmText: accept })
        .then(resolve, reject)
        .finally(() => {
          // A listener that stayed would open the native dialog at a later hang, long after this
          // question was settled.
          for (const stop of stops) stop();
        });
    });
  };

  return {
    async confirmRefresh(): Promise<void> {
      const window = current();
      if (refreshPending || !window) return;
      refreshPending = true;
      try {
        // The window may have been closed between the answer and this point, so a yes alone isn't
        // enough to reload.
        if (!(await askRefresh(window)) || window.isDestroyed()) return;
        // Set this before the reload starts: `leaving` is shared, and the approval has to be
        // visible while the old page is still unloading.
        leaving.refreshApproved = true;
        await window.reload();
      } catch {
        // The page may have been closed while it asked. That doesn't count as a yes.
      } finally {
        refreshPending = false;
      }
    },

    async openExternal(address: string): Promise<void> {
      if (demo) {
        const box = { message: '模拟体验不打开外部服务。', detail: '可以在体验导航里继续浏览本地功能。' };
        await dialogs.message(box).catch(() => {});
        return;
      }
      const window = current();
      if (!external(address) || externalPending || !window) return;
      externalPending = true;
      try {
        const accepted = await ask(window, {
          variant: 'external',
          title: '在浏览器中打开？',
          description: '即将使用默认浏览器访问以下网站。',
          externalUrl: address,
          cancelText: '取消',
          confirmText: '打开浏览器',
        });
        // The question can stay open for long. If the window was replaced or has moved to another
        // origin meanwhile, `current()` no longer returns the same window and the yes is void.
        if (accepted && current() === window) await operations.openExternal(address);
      } catch {
        // The page may have been closed while it asked. That doesn't count as a yes.
      } finally {
        externalPending = false;
      }
    },
  };
}

interface MenuOptions {
  app: DesktopApp;
  window: MainWindow;
  channels: Channels;
  dialogs: NativeDialogs;
  diagnostics: Pick<ConnectionDiagnostics, 'report'>;
  connectionMenu: MenuItem;
  demo: boolean;
  development: boolean;
  openDownloadFolder(): Promise<unknown>;
  requestClose(): void;
  confirmRefresh(): Promise<void>;
  previewSite(): Promise<void>;
}

const SEPARATOR: MenuItem = { type: 'separator' };

/**
 * The items capture `window` and the other options, so a template belongs to one window.
 */
function template(options: MenuOptions): MenuItem[] {
  const { app, window, dialogs, demo } = options;
  const command = process.platform === 'darwin' ? '⌘' : 'Ctrl+';
  // A dialog that fails is ignored, so click functions can call this without handling a rejection.
  const show = (box: MessageBox) => dialogs.message(box).catch(() => {});
  const notInDemo = (work: () => Promise<unknown>) => () => (demo ? show({ message: '模拟体验未连接真实云端' }) : work());
  // `keys` is only the text beside the label, such as '⌘Z' on macOS or 'Ctrl+Z' elsewhere. Nothing
  // here binds the key itself.
  const edit = (label: string, name: EditCommand, key: string): MenuItem => ({
    label,
    keys: command + key,
    click: () => window.edit(name),
  });

  // The report takes a while, so the window is checked again before the result is shown. An
  // unreachable cloud is described by its reason, or by the HTTP status if there is none. Without
  // an error code, `trim` removes the empty first line and leaves just the hint.
  const checkConnection = async () => {
    const { probe } = await options.diagnostics.report();
    if (window.isDestroyed()) return;
    const message = probe.reachable ? '云端连接正常' : (probe.reason ?? `云端返回 HTTP ${probe.status}`);
    const hint = '本次检查只反映当前连接；历史异常可通过“导出连接诊断”核对。';
    await show({ message, detail: `${probe.code ?? ''}\n${hint}`.trim() });
  };
  const exportDiagnostics = async () => {
    const path = await dialogs.saveFile({
      title: '导出连接诊断',
      path: join(app.folder('downloads'), `Davedu连接诊断-${Date.now()}.json`),
      filter: { name: '连接诊断', extensions: ['json'] },
    });
    // An empty path means that no place was chosen, so nothing is written and no message appears.
    if (!path) return;
    try {
      const report = { ...(await options.diagnostics.report()), clientVersion: app.version };
      await writeFile(path, JSON.stringify(report, null, 2));
      await show({ message: '连接诊断已导出', detail: '包含连接错误码、任务编号和当前连通性，不包含密码、登录凭据或提示词。' });
    } catch {
      await show({ type: 'error', message: '连接诊断导出失败，请选择其他保存位置后重试。' });
    }
  };

  return [
    {
      label: '文件',
      submenu: [
        {
          label: '打开下载文件夹',
          click: () => options.openDownloadFolder().catch(error => show({ type: 'error', message: userMessageOf(error) })),
        },
        {
          label: '本地文件',
          // The page does the work: it gets a DOM event, and a failure to deliver it is ignored.
          click: () => window.run("() => void dispatchEvent(new Event('desktop:open-local-files'))").catch(() => {}),
        },
        SEPARATOR,
        { label: '退出', click: options.requestClose },
      ],
    },
    {
      label: '编辑',
      submenu: [
        edit('撤销', 'undo', 'Z'),
        edit('重做', 'redo', process.platform === 'win32' ? 'Y' : 'Shift+Z'),
        SEPARATOR,
        edit('剪切', 'cut', 'X'),
        edit('复制', 'copy', 'C'),
        edit('粘贴', 'paste', 'V'),
        edit('全选', 'selectAll', 'A'),
      ],
    },
    {
      label: '视图',
      submenu: [
        { label: '刷新工作台', keys: 'F5', click: options.confirmRefresh },
        { label: '实际大小', keys: `${command}0`, click: () => window.zoom('reset') },
        { label: '放大', keys: `${command}+`, click: () => window.zoom('in') },
        { label: '缩小', keys: `${command}-`, click: () => window.zoom('out') },
        { label: '全屏', keys: 'F11', click: () => window.toggleFullScreen() },
        { label: '最小化', click: () => window.minimize() },
      ],
    },
    {
      label: '帮助',
      submenu: [
        options.connectionMenu,
        ...(options.development ? [{ label: '预览官网下载页', click: options.previewSite }] : []),
        { label: '检查云端连接', click: notInDemo(checkConnection) },
        { label: '导出连接诊断', click: notInDemo(exportDiagnostics) },
        {
          label: '关于DaveduAI',
          click: () =>
            show({
              title: 'DaveduAI',
              message: `DaveduAI ${app.version}`,
              detail:
                '本地创作工作台 · 云端 AI 服务\n登录、云端素材与 AI 生成需要联网。\n桌面草稿独立保存，不与浏览器草稿自动同步。',
            }),
        },
      ],
    },
  ];
}

/**
 * Turns items into plain data, since click functions can't be sent to the page, and fills in the
 * defaults. Keep every item in its place, separators included: the page reports a choice by index,
 * and a skipped entry would shift the ones after it.
 */
const drawn = (items: MenuItem[]): MenuEntry[] =>
  items.map(({ type = 'normal', label = '', keys = '', enabled = true, checked = false, submenu }) => ({
    type,
    label,
    keys,
    enabled,
    checked,
    ...(submenu && { submenu: drawn(submenu) }),
  }));

/** Returns a function that opens the menu over the window. */
export function installMenu(options: MenuOptions): () => void {
  const items = template(options);
  // The entries are drawn anew at each opening, so a changed `checked` or `enabled` of an item
  // shows the next time.
  const popUp = () => options.channels.push('desktop:menu', drawn(items));
  // A value that isn't an array asks for the menu itself. An array is a path with one index for
  // each level: [2, 0] leads to '视图' and then to '刷新工作台', whose click asks about the refresh. [0,
  // 2] ends on a separator, which has no click, so nothing happens.
  options.channels.listen('desktop:menu', value => {
    if (!Array.isArray(value)) return popUp();
    let item: MenuItem | undefined;
    for (const place of value) item = (item ? item.submenu : items)?.[Number(place)];
    // The page's drawing may be out of date, so `enabled` is checked again here. A missing value
    // counts as enabled, as in `drawn`.
    if (item?.enabled !== false) item?.click?.();
  });
  return popUp;
}
