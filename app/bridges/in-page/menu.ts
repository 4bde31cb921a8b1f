// The application menu. The system can't open its own menu over the window, so the page draws it and the main process acts.
import check from 'lucide-static/icons/check.svg';
import chevron from 'lucide-static/icons/chevron-right.svg';
import { onPush, send } from '../../shell/in-page/port.ts';
import type { MenuEntry } from '../../shell/messages.ts';
import { shapesOf, svgElement } from '../../ui/kit/design/svg.ts';
import { element, focusedElement } from './elements.ts';

const icon = (file: string) => svgElement(shapesOf(file));
/**
 * Only direct children count. The rows of an open submenu sit in a nested element, so arrow keys
 * stay within one level, and separators and disabled rows are skipped.
 */
const enabledRows = (menu: Element) =>
  [...menu.children].filter((row): row is HTMLButtonElement => row instanceof HTMLButtonElement && !row.disabled);

export function installMenu(button: HTMLElement): void {
  // Null while no menu is open. The button only asks the main process, which pushes the entries
  // back; that push opens the menu, or closes it if one is open.
  let close: (() => void) | null = null;

  const open = (entries: MenuEntry[]) => {
    const focusedBefore = focusedElement();
    // Covers the whole window, frames included, so that a click outside only closes the menu. It is a modal dialog because
    // otherwise an open modal dialog of the page would cover and disable it.
    const cover = element('dialog', { class: 'desktop-menu-cover' });
    // The path holds one index per level. [2, 0] is the first entry in the submenu of the third
    // entry, and separators count too. The menu closes before the path is sent, so the earlier
    // field has its focus back when the command acts.
    const choose = (path: number[]) => {
      close?.();
      send('desktop:menu', path);
    };

    const build = (list: MenuEntry[], path: number[], label: string): HTMLElement => {
      const menu = element('div', { class: 'menu desktop-menu', role: 'menu', 'aria-label': label });
      // Closes the submenu open at this level. Deeper ones are nested in it and go with it.
      const shut = () => {
        for (const row of menu.querySelectorAll(':scope > [aria-expanded]')) row.setAttribute('aria-expanded', 'false');
        menu.querySelector(':scope > .desktop-menu')?.remove();
      };
      for (const [index, entry] of list.entries()) {
        const here = [...path, index];
        if (entry.type === 'separator') {
          menu.append(element('hr'));
          continue;
        }
        // If a list has a radio entry, each of its rows gets a mark cell, empty unless checked, so
        // the rows have the same structure.
        const row = element(
          'button',
          {
            type: 'button',
            role: entry.type === 'radio' ? 'menuitemradio' : 'menuitem',
            disabled: !entry.enabled,
            ...(entry.type === 'radio' && { 'aria-checked': String(entry.checked) }),
            ...(entry.submenu && { 'aria-haspopup': 'menu', 'aria-expanded': 'false' }),
          },
          ...(list.some(({ type }) => type === 'radio') ? [element('i', {}, ...(entry.checked ? [icon(check)] : []))] : []),
          element('span', {}, entry.label),
          entry.submenu ? icon(chevron) : element('kbd', {}, entry.keys),
        );
        const { submenu } = entry;
        const expand = () => {
          shut();
          if (!submenu) return null;
          const child = build(submenu, here, entry.label);
          row.setAttribute('aria-expanded', 'true');
          // The submenu becomes the row's next sibling, and ArrowLeft relies on this to get back
          // to the row. It must be in the page before place can measure it.
          row.after(child);
          place(child, row);
          return child;
        };
        row.addEventListener('pointerenter', () => {
          // Focus follows the pointer, so the arrow keys go on from the row under it. expand also
          // closes a neighbour's submenu when this row has none.
          row.focus();
          expand();
        });
        row.addEventListener('click', () => (submenu ? expand() : choose(here)));
        row.addEventListener('keydown', event => {
          const rows = enabledRows(menu);
          const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
          // The remainder and at() make the ends meet. With three rows, down from the last gives 3
          // % 3 = 0, the first row; up from the first gives -1 % 3 = -1, which at() reads as the
          // last.
          if (step) rows.at((rows.indexOf(row) + step) % rows.length)?.focus();
          else if (event.key === 'Home') rows[0]?.focus();
          else if (event.key === 'End') rows.at(-1)?.focus();
          else if ((event.key === 'ArrowRight' || event.key === 'Enter' || event.key === ' ') && submenu) {
            const child = expand();
            if (child) enabledRows(child)[0]?.focus();
          } else if (event.key === 'ArrowLeft' && path.length) (menu.previousElementSibling as HTMLElement | null)?.focus();
          else return;
          // Handled keys lose their default action. Otherwise Enter on a row with a submenu would
          // also click it, and the click would build the submenu again and lose the focus just
          // set. Enter on a plain row isn't handled above, so the browser's click chooses it.
          event.preventDefault();
          event.stopPropagation();
        });
        menu.append(row);
      }
      return menu;
    };

    const menu = build(entries, [], '应用菜单');
    close = () => {
      // Clearing the variable first makes a second call, such as one from a blur event, do
      // nothing.
      close = null;
      cover.remove();
      button.setAttribute('aria-expanded', 'false');
      removeEventListener('keydown', onKey, true);
      removeEventListener('blur', leave);
      // Menu commands such as "paste" act on the focused field, which may be in a frame.
      focusedBefore?.focus({ preventScroll: true });
    };
    const leave = () => close?.();
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return;
      // Escape's default would close the modal dialog without the cleanup in close. Tab closes the
      // menu too and doesn't move the focus.
      event.preventDefault();
      event.stopImmediatePropagation();
      close?.();
    };
    cover.append(menu);
    cover.addEventListener('pointerdown', event => event.target === cover && close?.());
    document.body.append(cover);
    // showModal throws for an element outside the document, so the cover is appended first. The
    // first row is focused afterwards because showModal sets a focus of its own.
    cover.showModal();
    button.setAttribute('aria-expanded', 'true');
    addEventListener('keydown', onKey, true);
    addEventListener('blur', leave);
    enabledRows(menu)[0]?.focus();
  };

  button.addEventListener('click', () => send('desktop:menu'));
  onPush('desktop:menu', entries => (close ? close() : open(entries as MenuEntry[])));
}

/** Places a submenu beside its row, on the side with enough room, and never below the window's edge. */
function place(child: HTMLElement, row: HTMLElement): void {
  child.style.top = `${row.offsetTop - 4}px`;
  const { left, bottom } = child.getBoundingClientRect();
  if (left < 0) child.classList.add('to-the-right');
  // Moves the submenu up by what sticks out, plus 8 pixels. For a row at 100 with the bottom edge
  // at 820 in a window 800 high, top changes from 96 to 100 - 4 - 20 - 8 = 68, and the bottom edge
  // ends at 792.
  if (bottom > innerHeight) child.style.top = `${row.offsetTop - 4 - (bottom - innerHeight) - 8}px`;
}
