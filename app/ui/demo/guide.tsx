// The demonstration's guide: a bar under the title bar, and a dialog with tours, samples and a way to see a failure.
import { render, type VNode } from 'preact';
import { notice } from '../../rules/notice.ts';
import { DialogClose, type OpenDialog, openDialog } from '../kit/design/dialog.tsx';
import { Button } from '../kit/design/button.tsx';
import { bridgeMessage } from '../kit/desktop.ts';
import { exportJianying, videoInfo } from '../kit/media/jianying-export.ts';
import { request } from '../kit/request.ts';
import { sampleClip } from './clips.ts';
import { readScript, shownFrame, type Tour, tours } from './tours.ts';

/** `real`: the desktop program writes real drafts; otherwise the export is simulated. */
export function startGuide(real: boolean): void {
  document.documentElement.classList.add('demo-host');
  // Holds the keys of the actions in progress: a tour's key, or 'jianying' for the export. Like
  // `status`, it is a plain variable and outlives the dialog, so each change needs a `draw` to
  // become visible, and a reopened guide still shows the current state.
  const running = new Set<string>();
  let status = '';
  let guide: OpenDialog | null = null;
  // Does nothing while the dialog is closed. An action that is still running can therefore report
  // its progress at any time.
  const draw = () => guide?.update(<Guide />);
  const say = (text: string) => {
    status = text;
    draw();
  };

  /** Runs one action at a time for each button and shows its error in the status line. */
  async function run(key: string, work: () => Promise<void>): Promise<void> {
    // Nothing is awaited between this check and the `add`, so a second click can't slip in.
    // Actions with different keys may overlap.
    if (running.has(key)) return;
    running.add(key);
    draw();
    try {
      await work();
    } catch (error) {
      status = notice.text(bridgeMessage(error)) || '操作没有完成，请重试。';
    }
    // Reached after success and failure alike, since the error of `work` was caught above. Without
    // it the button would stay disabled.
    running.delete(key);
    draw();
  }

  const start = (tour: Tour) =>
    run(tour.key, async () => {
      say('正在准备你的体验…');
      await tour.start(await readScript());
      // The text outlives the dialog, so the preparing message would otherwise still be there when
      // the guide is opened again.
      status = '';
      // The tour continues in the page, so the keyboard focus goes there too.
      guide?.element.addEventListener('close', () => shownFrame()?.focus());
      // The listener has to be in place before this call. If the user has closed the guide in the
      // meantime, `guide` is null and neither line does anything, so the focus isn't moved.
      guide?.close();
    });

  const exportSamples = () =>
    run('jianying', async () => {
      const { signal } = new AbortController();
      await exportJianying({
        name: '星光旅行 本地体验',
        items: [1, 2, 3],
        signal,
        status: say,
        // Item 2, for example, loads the second sample clip and passes it on as 星光旅行-2.webm,
        // together with what `videoInfo` reads from it.
        async load(number) {
          const file = await sampleClip(number);
          return { file, name: `星光旅行-${number}.webm`, ...(await videoInfo(file, signal)) };
        },
      });
    });

  async function failNext(): Promise<void> {
    try {
      await request('/api/demo/scenario', { method: 'POST', json: { result: 'failed' } });
    } catch {
      return;
    }
    say('已设置：下一条视频会模拟失败并退回模拟费用，你可以体验重新生成。');
  }

  // Takes no props but reads `running` and `status` when it is rendered. It is created once for
  // each call of `startGuide` and not inside `draw`, because a new component type at each redraw
  // would make Preact replace the elements instead of updating them.
  const Guide = (): VNode => (
    <>
      <DialogClose label="关闭体验导航" onPress={() => guide?.close()} />
      <header>
        <img src="/playful-davedu.svg" alt="" />
        <div>
          <p class="eyebrow">Davedu的创作游乐场</p>
          <h2>随便点，放心试。</h2>
          <p>这是你熟悉的完整界面。我们准备了剧本、图片和三段样片，带你体验从灵感到成片。</p>
        </div>
      </header>
      <div class="tours">
        {tours.map((tour, index) => (
          <button
            key={tour.key}
            type="button"
            class="card pressable"
            data-demo-tour={tour.key}
            disabled={running.has(tour.key)}
            onClick={() => void start(tour)}
          >
            <small class="number">{String(index + 1).padStart(2, '0')}</small>
            <b>{tour.title}</b>
            <span>{tour.text}</span>
          </button>
        ))}
      </div>
      <div class="tools">
        <Button disabled={running.has('jianying')} onClick={() => void exportSamples()}>
          {real ? '样片导出剪映（本地）' : '模拟样片导出剪映'}
        </Button>
        <Button onClick={() => void failNext()}>让下一条视频模拟失败</Button>
        <a class="btn quiet" href="/demo-media/星光旅行.txt" download="星光旅行.txt">
          下载示例剧本
        </a>
        <a class="btn quiet" href="/demo-media/scene-1.webm" download="模拟样片.webm">
          下载示例视频
        </a>
        <Button kind="quiet" onClick={() => location.assign('/payment-settings-preview.html')}>
          支付后台预览
        </Button>
      </div>
      <p id="demoStatus" role="status">
        {status}
      </p>
      <p class="note">
        AI 返回的是预置样片与规则模拟，不代表真实生成质量；剪辑与文件下载使用真实本地功能。
        {real
          ? '导出剪映会在你选择的文件夹中创建真实草稿和三段样片，不扣费。'
          : '当前浏览器仅模拟剪映传送；真实草稿导出请使用桌面开发版。'}
        体验数据会保留，关闭窗口可回到原开发版。
      </p>
    </>
  );

  function open(): void {
    // A dialog that is already open is reused. A new one starts with an empty body, because `draw`
    // can fill it only once `guide` is assigned.
    guide ??= openDialog({
      id: 'demoGuide',
      label: '体验导航',
      unsaved: false,
      body: null,
      onClose() {
        // Lets the next `open` create a new dialog and turns later calls of `draw` into no-ops.
        guide = null;
      },
    });
    draw();
    // The tour buttons exist only after the first `draw`, so the focus can't be set earlier.
    guide.element.querySelector<HTMLElement>('[data-demo-tour]')?.focus();
  }

  const bar = document.createElement('section');
  bar.id = 'demoBar';
  bar.setAttribute('aria-label', '模拟体验');
  render(
    <>
      <b>✦ 模拟体验</b>
      <span>独立示例数据 · 不扣费 · 不连接真实云端</span>
      <Button size="s" icon="layout-dashboard" onClick={open}>
        全部功能 / 体验导航
      </Button>
    </>,
    bar,
  );
  document.body.prepend(bar);
  open();
}
