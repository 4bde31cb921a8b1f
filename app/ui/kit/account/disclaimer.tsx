/**
 * Shows the usage notes in a dialog. It can be closed once the notes have been visible for five seconds, or if they can't be
 * loaded. Users have to read the notes each time they open the registration form.
 */
import './disclaimer.css';
import type { VNode } from 'preact';
import { deadline } from '../../../rules/deadline.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { isWindowHidden } from '../page/visible.ts';
import { publish } from '../publish.ts';
import { DialogClose, type OpenDialog, openDialog } from '../design/dialog.tsx';
import { Button } from '../design/button.tsx';
import { Icon } from '../design/icon.tsx';

const READ_MS = 5000;
const TICK_MS = 100;
/** The most that one tick may count. After a longer gap the page was suspended and showed nothing. */
const LONGEST_TICK_MS = 250;
const LOAD_LIMIT_MS = 12_000;

interface Paragraph {
  kind: 'h1' | 'h2' | 'p';
  text: string;
}
interface Text {
  version: string;
  paragraphs: Paragraph[];
}

/** Only the words of headings and paragraphs are taken over, never markup. */
async function readText(signal: AbortSignal): Promise<Text> {
  // One limit covers both the request and the reading of its body, because both waits go through
  // it. It is closed in `finally`, whatever the outcome.
  const limit = deadline(signal, { totalMs: LOAD_LIMIT_MS });
  try {
    const reply = await limit.wait(() => fetch('/disclaimer.html', { cache: 'no-store', signal: limit.signal }));
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
    const page = new DOMParser().parseFromString(await limit.wait(() => reply.text()), 'text/html');
    const article = page.getElementById('disclaimerDocument');
    const version = article?.dataset.version;
    // A reply without a heading or a version counts as a failure. An unrelated page served with
    // status 200 therefore can't start the reading time.
    if (!article?.querySelector('h2') || !version) throw new Error('The document holds no text');
    // Takes direct children only. A list or a wrapper element around paragraphs is dropped with
    // its words, so the notes must stay flat.
    const paragraphs = [...article.children]
      .map(child => ({ kind: child.localName as Paragraph['kind'], text: child.textContent.trim() }))
      .filter(({ kind }) => ['h1', 'h2', 'p'].includes(kind));
    return { version, paragraphs };
  } finally {
    limit.close();
  }
}

/** Whether the user can see the page: a page that the workspace keeps in the background doesn't count. */
function isVisible(): boolean {
  // Inside a frame the window's own state isn't enough: a frame that isn't laid out has no client
  // rectangles, and one with `data-active="false"` is in the background.
  const frame = window.frameElement as HTMLElement | null;
  return !isWindowHidden() && (!frame || (frame.getClientRects().length > 0 && frame.dataset.active !== 'false'));
}

const nextFrame = (): Promise<unknown> => new Promise(resolve => requestAnimationFrame(resolve));

interface Reading {
  registration: boolean;
  done: Promise<boolean>;
  close(): void;
}
/**
 * At most one dialog exists at a time. It is set back to null when the dialog closes, so the next
 * `open` starts from zero.
 */
let reading: Reading | null = null;
let registrationRead = false;

function startReading(registration: boolean): Reading {
  const ended = new AbortController();
  let text: Text | null = null;
  let failed = false;
  let ready = false;
  let accepted = false;
  let elapsed = 0;
  let clock: ReturnType<typeof setInterval> | undefined;
  let settle: (accepted: boolean) => void = () => {};
  const done = new Promise<boolean>(resolve => {
    // The promise runs this function at once, so `settle` is the real resolver before the dialog
    // can close.
    settle = resolve;
  });

  const leave = (confirmed: boolean) => {
    // Confirming needs the full reading time, while leaving needs either that or a failed load.
    // Three seconds into the text both are refused; after a failed load only `leave(false)`
    // passes.
    if (!ready && (confirmed || !failed)) return;
    // Set before the dialog finishes, because `onClose` reads it to settle the promise.
    accepted = confirmed;
    dialog.finish();
  };

  // Also runs when the user presses the reload button, so it first clears the earlier failure. The
  // clock hasn't started by then and the full time is still to come.
  async function load(): Promise<void> {
    failed = false;
    draw();
    dialog.element.querySelector<HTMLElement>('.reading')?.focus();
    try {
      text = await readText(ended.signal);
    } catch {
      // Closing the dialog aborts the request. That is no failure to show, and there is nothing
      // left to draw.
      if (ended.signal.aborted) return;
      failed = true;
      return draw();
    }
    draw();
    dialog.element.querySelector('.reading')?.scrollTo(0, 0);
    // The first frame callback runs before the new text is painted and the second after it, so the
    // time starts only once the words are on the screen.
    await nextFrame();
    await nextFrame();
    // The dialog may have closed during the two frames. `onClose` has then already cleared the
    // clock, and an interval started now would never be stopped by it.
    if (!ended.signal.aborted) startClock();
  }

  function startClock(): void {
    let last = performance.now();
    const tick = () => {
      const now = performance.now();
      // A tick 100 ms after the last adds 100, and one after a minute's sleep adds 250. Since
      // `last` moves on while the page is hidden too, that time isn't added later.
      if (isVisible()) elapsed += Math.min(now - last, LONGEST_TICK_MS);
      last = now;
      ready = elapsed >= READ_MS;
      if (ready) clearInterval(clock);
      draw();
    };
    clock = setInterval(tick, TICK_MS);
    tick();
  }

  function Body(): VNode {
    // Rounded up, so 3200 ms read shows 2 seconds left and 0 appears only when the time is
    // complete.
    const seconds = Math.max(0, Math.ceil((READ_MS - elapsed) / 1000));
    const state = failed
      ? '正文未加载，暂不能确认已阅读'
      : !text
        ? '正文载入后开始计时'
        : ready
          ? '阅读时间已满，可继续查看全文'
          : `请阅读内容 · ${seconds} 秒后可关闭`;
    // Must agree with the condition in `leave`, or a button would look usable and do nothing.
    const leavable = ready || failed;
    return (
      <>
        <header>
          <img src="/playful-davedu.svg" alt="" />
          <p class="eyebrow">Rezove DA · 创作之前</p>
          <h2 id="disclaimerTitle">先了解，再安心创作</h2>
          <p class="muted">使用说明与免责声明</p>
          <DialogClose label="关闭免责声明" disabled={!leavable} onPress={() => leave(false)} />
        </header>
        <ul>
          {['尊重原创与授权', '生成后人工核验', '及时保存作品'].map(highlight => (
            <li key={highlight}>
              <Icon name="check" />
              {highlight}
            </li>
          ))}
        </ul>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a text that scrolls must be reachable by keyboard */}
        <div class="reading" tabIndex={0} role="region" aria-label="免责声明正文">
          {failed ? (
            <div class="blank fail" role="alert">
              <p>使用说明加载失败，请检查网络后重试。</p>
              <Button onClick={() => void load()}>重新加载</Button>
            </div>
          ) : text ? (
            <article id="disclaimerContent" class="disclaimer-text" data-version={text.version}>
              {text.paragraphs.map(({ kind: Kind, text: words }, index) => (
                <Kind key={index}>{words}</Kind>
              ))}
            </article>
          ) : (
            <p class="muted">正在载入使用说明…</p>
          )}
        </div>
        <footer>
          <progress class="progress" max={READ_MS} value={Math.min(elapsed, READ_MS)} aria-label="阅读进度" />
          <div class="row">
            <p role="status">{state}</p>
            {registration && (
              <Button disabled={!leavable} onClick={() => leave(false)}>
                暂不注册
              </Button>
            )}
            <Button kind="primary" disabled={!ready} onClick={() => leave(true)}>
              {!text ? '请先阅读 5 秒' : !ready ? `请先阅读 ${seconds} 秒` : registration ? '已阅读，继续注册' : '已阅读，关闭'}
            </Button>
          </div>
        </footer>
      </>
    );
  }
  // The state is held in plain variables, so a change to them becomes visible only after a call of
  // this.
  const draw = () => dialog.update(<Body />);

  const dialog: OpenDialog = openDialog({
    id: 'disclaimerDialog',
    label: '先了解，再安心创作',
    dismiss: 'refused',
    unsaved: false,
    body: null,
    // Every end of the dialog settles the promise here. Unless `leave(true)` went through,
    // `accepted` is false, so closing it from outside counts as not read.
    onClose() {
      clearInterval(clock);
      ended.abort();
      reading = null;
      if (registration && accepted) registrationRead = true;
      settle(accepted);
    },
  });
  dialog.element.setAttribute('aria-labelledby', 'disclaimerTitle');
  // Escape takes the same path as the close button and is refused until leaving is allowed.
  dialog.element.addEventListener('keydown', event => event.key === 'Escape' && leave(false));
  // Has to follow the creation of `dialog`, because `load` draws into it right away.
  void load();
  return { registration, done, close: dialog.finish };
}

/**
 * While a dialog is open, further calls share its promise, and the `registration` of the first
 * call stands.
 */
export function open({ registration = false } = {}): Promise<boolean> {
  reading ??= startReading(registration);
  return reading.done;
}

/** Resolves to true if the notes have been read for a registration. Opens them if they haven't. */
export const ensureRegistration = (): Promise<boolean> =>
  registrationRead ? Promise.resolve(true) : open({ registration: true });

export function resetRegistration(): void {
  registrationRead = false;
  // A dialog opened just for reading stays open.
  if (reading?.registration) reading.close();
}

export function installDisclaimer(): void {
  const forget = () => {
    registrationRead = false;
    reading?.close();
  };
  publish('DaveduDisclaimer', Object.freeze({ open, ensureRegistration, resetRegistration }));
  // Listening on the document also covers links that are added to the page later.
  document.addEventListener('click', event => {
    if (event.target instanceof Element && event.target.closest('[data-disclaimer]')) void open();
  });
  onPageEvent(window, 'workspace:session-end', forget);
  // The browser may keep the page and show it again, so the consent is forgotten on leaving as
  // well.
  window.addEventListener('pagehide', forget);
}
