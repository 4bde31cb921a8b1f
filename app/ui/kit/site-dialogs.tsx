// The dialog in which a page asks the user: confirmations, notices and short names. Only one question is open at a time. A second
// one doesn't wait. It is answered with "no" immediately, so that it never gets a click that was meant for the first.
import { render, type VNode } from 'preact';
import { publish } from './publish.ts';
import { notice } from '../../rules/notice.ts';
import type { ConfirmOptions, DialogVariant, SiteConfirm } from './contracts/page.ts';
import { DialogClose, giveFocusBack, keepTabInside, playCloseAnimation, onBackdropPress } from './design/dialog.tsx';
import { Button } from './design/button.tsx';
import { Icon, type IconName } from './design/icon.tsx';

interface Variant {
  eyebrow: string;
  title: string;
  accept: string;
  note?: string;
  icon: IconName;
}

const VARIANTS: Record<DialogVariant, Variant> = {
  image: { eyebrow: '图片生成', title: '重新生成这张图片？', accept: '重新生成', icon: 'rotate-cw' },
  external: { eyebrow: '外部链接', title: '在浏览器中打开？', accept: '打开浏览器', icon: 'external-link' },
  refresh: { eyebrow: '工作台', title: '刷新当前工作台？', accept: '确认刷新', icon: 'rotate-cw' },
  unsaved: { eyebrow: 'API 配置', title: '放弃尚未保存的修改？', accept: '放弃修改', icon: 'file-text' },
  notice: { eyebrow: '操作提示', title: '请先完成上一步', accept: '前往处理', icon: 'info' },
  danger: {
    eyebrow: '删除确认',
    title: '确认删除？',
    accept: '确认删除',
    note: '删除后无法恢复，请确认后再继续。',
    icon: 'trash-2',
  },
  style: {
    eyebrow: '画风设置',
    title: '应用画风前缀？',
    accept: '应用画风',
    note: '将覆盖当前前缀设置，应用后仍可编辑。',
    icon: 'palette',
  },
  rewrite: { eyebrow: '提示词更新', title: '重新编写提示词？', accept: '重新编写', icon: 'rotate-cw' },
};

type Options = ConfirmOptions & { prompt?: boolean };
type Answer = string | boolean | null;

/** For a request that is only a text. If the text mentions deleting, the question looks like one about a deletion. */
const optionsForText = (description: string): Options =>
  description.includes('删除')
    ? { variant: 'danger', title: '确认删除？', description, note: '', confirmText: '确认删除' }
    : { variant: 'notice', title: '确认操作？', description, note: '', confirmText: '确认继续' };

/** The URL of an external link, or null if the address must not be opened in a browser. */
function destinationOf(address: string | undefined): URL | null {
  if (!address || !URL.canParse(address)) return null;
  const url = new URL(address);
  return /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null;
}

interface AskProps {
  options: Options;
  variant: DialogVariant;
  destination: URL | null;
  closing: boolean;
  finish(accepted: boolean): void;
}

function Ask({ options, variant, destination, closing, finish }: AskProps): VNode {
  const usual = VARIANTS[variant];
  const note = notice.text(options.note ?? usual.note ?? '');
  const enter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.isComposing) return;
    event.preventDefault();
    finish(true);
  };
  return (
    <>
      <DialogClose label="关闭确认弹窗" onPress={() => finish(false)} />
      <div class="asks">
        <span class="who">
          <img src="/playful-davedu.svg" alt="" />
          <Icon name={usual.icon} />
        </span>
        <div>
          <span class="eyebrow">{usual.eyebrow}</span>
          <h2 id="siteConfirmTitle">{notice.text(options.title ?? usual.title)}</h2>
          <p id="siteConfirmDescription">{notice.text(options.description ?? '')}</p>
          {destination && (
            <div class="going">
              <small>即将前往</small>
              <b>{destination.host}</b>
              <details>
                <summary>查看完整链接</summary>
                <span>{destination.href}</span>
              </details>
            </div>
          )}
          <p id="siteConfirmNote" class="note" hidden={!note}>
            {note}
          </p>
          <label class="field" hidden={!options.prompt}>
            <span>{options.inputLabel || '名称'}</span>
            <input
              id="siteConfirmInput"
              class="input"
              type="text"
              autocomplete="off"
              inputMode={(options.inputMode || 'text') as 'text'}
              maxLength={options.maxLength ?? 200}
              onKeyDown={enter}
            />
          </label>
        </div>
      </div>
      <div class="actions">
        <Button data-answer="cancel" hidden={options.alertOnly} disabled={closing} onClick={() => finish(false)}>
          {options.cancelText ?? '取消'}
        </Button>
        <button
          type="button"
          class={`btn ${variant === 'danger' ? 'danger' : 'primary'}`}
          data-answer="accept"
          disabled={closing}
          onClick={() => finish(true)}
        >
          {options.confirmText ?? usual.accept}
        </button>
      </div>
    </>
  );
}

interface Request {
  props: AskProps;
  resolve(answer: Answer): void;
  focusedBefore: Element | null;
  overflowBefore: string;
}

function createDialog(): (options: Options) => Promise<Answer> {
  const dialog = document.createElement('dialog');
  dialog.id = 'siteConfirmDialog';
  dialog.className = 'dialog site-confirm';
  dialog.setAttribute('aria-labelledby', 'siteConfirmTitle');
  dialog.setAttribute('aria-describedby', 'siteConfirmDescription siteConfirmNote');
  document.body.append(dialog);

  let active: Request | null = null;
  const draw = (props: AskProps) => render(<Ask {...props} />, dialog);
  const input = () => dialog.querySelector<HTMLInputElement>('#siteConfirmInput');
  const button = (answer: 'accept' | 'cancel') => dialog.querySelector<HTMLElement>(`[data-answer="${answer}"]`);

  const complete = (request: Request, accepted: boolean) => {
    if (active !== request) return;
    active = null;
    if (dialog.open) dialog.close();
    document.documentElement.style.overflow = request.overflowBefore;
    giveFocusBack(request.focusedBefore);
    const field = input();
    const text = field?.value ?? '';
    if (field) field.value = '';
    request.resolve(request.props.options.prompt ? (accepted ? text : null) : accepted);
  };

  const finish = (accepted: boolean) => {
    const request = active;
    if (!request || request.props.closing) return;
    request.props = { ...request.props, closing: true };
    draw(request.props);
    void playCloseAnimation(dialog).then(() => complete(request, accepted));
  };

  dialog.addEventListener('keydown', event => {
    keepTabInside(dialog, event);
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    finish(false);
  });
  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    finish(false);
  });
  // The browser itself may close the dialog, and the question must then still be answered. The event comes late: by then the next
  // question may be open.
  dialog.addEventListener('close', () => {
    if (active && !dialog.open) complete(active, false);
  });
  onBackdropPress(dialog, () => finish(false));

  return options =>
    new Promise(resolve => {
      const none = options.prompt ? null : false;
      if (active) return resolve(none);
      const variant = Object.hasOwn(VARIANTS, options.variant ?? '') ? (options.variant as DialogVariant) : 'danger';
      const destination = variant === 'external' ? destinationOf(options.externalUrl) : null;
      if (variant === 'external' && !destination) return resolve(false);

      const props: AskProps = { options, variant, destination, closing: false, finish };
      const root = document.documentElement;
      active = { props, resolve, focusedBefore: document.activeElement, overflowBefore: root.style.overflow };
      dialog.dataset.variant = variant;
      draw(props);
      dialog.querySelector('details')?.removeAttribute('open');
      const field = input();
      if (field) field.value = options.prompt ? String(options.defaultValue ?? '') : '';
      root.style.overflow = 'hidden';
      // The download notice moves into the last open dialog of the document. That must be this one, which covers all others.
      document.body.append(dialog);
      dialog.showModal();
      if (options.prompt) {
        field?.focus({ preventScroll: true });
        field?.select();
      } else button(options.alertOnly ? 'accept' : 'cancel')?.focus({ preventScroll: true });
    });
}

/** The image settings inside the script studio are a small frame: their questions are shown by the page around it. */
function studioAround(): { ask: SiteConfirm; stillOpen(): boolean } | null {
  try {
    if (!/^\/image(?:\.html)?$/.test(location.pathname) || new URLSearchParams(location.search).get('studioEmbed') !== '1')
      return null;
    const frame = window.frameElement;
    const settings = frame?.closest('#studioImageSettings');
    const { parent } = window;
    if (!frame?.classList.contains('studio-image-frame') || !settings?.hasAttribute('open')) return null;
    if (!/^\/novel-script(?:\.html)?$/.test(parent.location.pathname) || !parent.siteConfirm) return null;
    return { ask: parent.siteConfirm, stillOpen: () => frame.isConnected && settings.hasAttribute('open') };
  } catch {
    return null;
  }
}

let show: ReturnType<typeof createDialog> | null = null;

async function ask(request: string | Options = {}): Promise<Answer> {
  const around = studioAround();
  if (!around) {
    show ??= createDialog();
    return show(typeof request === 'string' ? optionsForText(request) : request);
  }
  const focused = document.activeElement;
  const answer = await (around.ask as typeof ask)(request);
  if (!around.stillOpen()) return typeof answer === 'boolean' ? false : null;
  giveFocusBack(focused);
  return answer;
}

/** Gives true if the user accepts. With `prompt`, gives the entered text, or null if the user doesn't accept. */
export const siteConfirm = ask as SiteConfirm;

/** True if the user pressed the button, false if they closed the notice in another way. */
export const siteAlert = (description: string): Promise<boolean> =>
  siteConfirm({ variant: 'notice', title: '暂时无法继续', description, confirmText: '知道了', alertOnly: true });

export const sitePrompt = (title: string, defaultValue = '', options: ConfirmOptions = {}): Promise<string | null> =>
  siteConfirm({
    variant: 'notice',
    title,
    description: '',
    note: '',
    confirmText: '保存名称',
    ...options,
    prompt: true,
    defaultValue,
  });

/** Publishes the dialog for other windows and for the main process, which asks in the top page. */
export function installSiteDialogs(): void {
  if (window.siteConfirm && window.sitePrompt) return;
  show ??= createDialog();
  publish('siteConfirm', siteConfirm);
  publish('siteAlert', siteAlert);
  publish('sitePrompt', sitePrompt);
}
