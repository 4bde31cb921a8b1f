import type { ComponentChildren, VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { Icon } from '../../../kit/design/icon.tsx';

/** "更多": a menu of a bar's less used buttons. They stay in the page while the menu is closed. */
export function MoreMenu({ id, label, children }: { id?: string; label?: string; children: ComponentChildren }): VNode {
  const menu = useRef<HTMLDetailsElement>(null);
  const holds = (target: EventTarget | null) => target instanceof Node && Boolean(menu.current?.contains(target));
  const close = (refocus = false) => {
    if (!menu.current?.open) return;
    menu.current.open = false;
    if (refocus) menu.current.querySelector('summary')?.focus();
  };

  useEffect(() => {
    const ended = new AbortController();
    const elsewhere = (event: Event) => holds(event.target) || close();
    for (const type of ['pointerdown', 'focusin']) document.addEventListener(type, elsewhere, { signal: ended.signal });
    return () => ended.abort();
  }, []);

  // Runs before the button's own handler: a dialog that the button opens then gives the focus back to this menu's heading.
  const chosen = (event: MouseEvent) => {
    if ((event.target as Element).closest('button:enabled')) close(holds(document.activeElement));
  };
  const escaped = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !menu.current?.open) return;
    event.preventDefault();
    event.stopPropagation();
    close(true);
  };
  return (
    <details id={id} class="more" ref={menu} onKeyDown={escaped} onClickCapture={chosen}>
      <summary class="btn quiet" aria-label={label}>
        更多
        <Icon name="chevron-down" />
      </summary>
      <div class="menu">{children}</div>
    </details>
  );
}
