// A short message that disappears automatically. Anything that must not be missed belongs in the page itself.
import { render } from 'preact';
import { Icon, type IconName } from './icon.tsx';

interface ToastOptions {
  kind?: 'ok' | 'fail' | 'info';
  ms?: number;
  action?: { label: string; press(): void };
  /** Shows the toast in a corner of this element instead of at the bottom of the page. The element needs a CSS `position`. */
  within?: HTMLElement;
}

const PICTURES: Record<NonNullable<ToastOptions['kind']>, IconName> = {
  ok: 'circle-check',
  fail: 'triangle-alert',
  info: 'info',
};

/** The element for the toasts at the bottom of the page. It is in the top layer, so that no dialog hides a toast. */
function place(): HTMLElement {
  const found = document.getElementById('toasts');
  const list = found ?? document.createElement('div');
  if (!found) {
    list.id = 'toasts';
    list.className = 'toasts';
    list.popover = 'manual';
    document.body.append(list);
  } else if (list.matches(':popover-open')) list.hidePopover();
  list.showPopover();
  return list;
}

export function toast(text: string, { kind = 'info', ms = 2400, action, within }: ToastOptions = {}): () => void {
  const element = document.createElement('div');
  const list = within ?? place();
  const close = () => {
    clearTimeout(timer);
    element.remove();
    if (!within && !list.childElementCount && list.matches(':popover-open')) list.hidePopover();
  };
  const timer = setTimeout(close, ms);
  element.className = `toast ${kind}${within ? ' within' : ''}`;
  element.setAttribute('role', kind === 'fail' ? 'alert' : 'status');
  render(
    <>
      <Icon name={PICTURES[kind]} />
      <span>{text}</span>
      {action && (
        <button
          type="button"
          class="btn quiet s"
          onClick={() => {
            close();
            action.press();
          }}
        >
          {action.label}
        </button>
      )}
    </>,
    element,
  );
  list.append(element);
  return close;
}
