// A menu of a few actions at the button that opened it. It is in the browser's top layer, so that neither a dialog nor a
// scrolling list can cut it off.
import { type ComponentChildren, Fragment, render, type VNode } from 'preact';
import { Icon, type IconName } from './icon.tsx';
import { moveFocusAmong, placeAt } from './popover.tsx';

export interface MenuItem {
  label: ComponentChildren;
  icon?: IconName;
  disabled?: boolean;
  /** True if the action ends or deletes something. `choose` has to ask the user first. */
  removes?: boolean;
  /** True for the current choice. */
  current?: boolean;
  /** One line below the item. */
  note?: string;
  choose(): void;
}

function Items({ items, close }: { items: readonly (MenuItem | 'line')[]; close(): void }): VNode {
  return (
    <>
      {items.map((item, index) =>
        item === 'line' ? (
          <hr key={index} />
        ) : (
          <Fragment key={index}>
            <button
              type="button"
              role="menuitem"
              tabIndex={-1}
              class={item.removes ? 'removes' : undefined}
              disabled={item.disabled}
              aria-current={item.current || undefined}
              onClick={() => {
                close();
                item.choose();
              }}
            >
              {item.icon && <Icon name={item.icon} />}
              {item.label}
            </button>
            {item.note && <small>{item.note}</small>}
          </Fragment>
        ),
      )}
    </>
  );
}

/** Opens the menu and puts the focus on its first item. A second click on the same button closes it. */
export function openMenu(button: HTMLElement, items: readonly (MenuItem | 'line')[]): void {
  if (button.getAttribute('aria-expanded') === 'true') return;
  const menu = document.createElement('div');
  menu.className = 'menu floating';
  menu.popover = 'auto';
  menu.setAttribute('role', 'menu');
  const close = () => menu.hidePopover();

  menu.addEventListener('keydown', event => {
    const stops = [...menu.querySelectorAll<HTMLElement>('[role="menuitem"]:enabled')];
    if (event.key === 'Tab' || event.key === 'Escape') close();
    else if (!moveFocusAmong(stops, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
  });
  menu.addEventListener('toggle', event => {
    if (event.newState === 'open') return;
    // Give the focus back to the button only if nothing else has taken it.
    const inside = menu.contains(document.activeElement) || document.activeElement === document.body;
    button.setAttribute('aria-expanded', 'false');
    if (inside && button.isConnected) button.focus({ preventScroll: true });
    render(null, menu);
    menu.remove();
  });

  render(<Items items={items} close={close} />, menu);
  // Inside a modal dialog, the menu must be part of it: the user can't click anything outside.
  (button.closest('dialog') ?? document.body).append(menu);
  menu.showPopover({ source: button });
  placeAt(menu, button, { contentHeight: menu.scrollHeight });
  button.setAttribute('aria-expanded', 'true');
  menu.querySelector<HTMLElement>('[role="menuitem"]:enabled')?.focus();
}

/** The attributes of a button that opens a menu. */
export const OPENS_MENU = { 'aria-haspopup': 'menu', 'aria-expanded': 'false' } as const;
