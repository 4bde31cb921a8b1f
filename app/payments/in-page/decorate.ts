// Adds a header and one button to the payment gateway's page, and removes nothing from it.

type Template = 'modern' | 'legacy';

/**
 * Each list must match completely. One missing element is enough to reject the layout.
 */
const MODERN = ['.pay-main .checkout .pay-card #qrStage #qrImage', '.checkout .pay-summary', '.checkout .receipt', '.pay-foot'];
const LEGACY = ['.container', '#order-qrcode'];

const find = (selector: string) => document.querySelector(selector);

/**
 * The modern layout is tested first, so a page that matches both lists counts as modern. The empty
 * text is falsy, and the caller then changes nothing.
 */
export function detect(): Template | '' {
  if (MODERN.every(find)) return 'modern';
  return LEGACY.every(find) ? 'legacy' : '';
}

const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, properties: Partial<HTMLElementTagNameMap[Tag]>) =>
  Object.assign(document.createElement(tag), properties);

export function decorate({ theme, logo, template = 'legacy' }: { theme: string; logo: string; template?: Template }): void {
  document.documentElement.dataset.daveduTheme = theme;
  const container = find('.container');
  // The header's id marks a finished page. A second run still updates the theme above, but adds no
  // second header or button.
  if (!container || find('#davedu-cashier-header')) return;

  const header = make('header', { id: 'davedu-cashier-header' });
  header.append(
    make('img', { src: logo, alt: 'Davedu' }),
    make('strong', { textContent: 'Davedu · 创作钱包' }),
    make('small', { textContent: 'DAVEDU / SECURE CHECKOUT' }),
  );
  document.body.prepend(header);

  const details = make('button', { id: 'davedu-cashier-details', type: 'button', textContent: '订单详情' });
  details.addEventListener('click', () => {
    // `toggle` returns true when the class is now present, so the label names what the next click
    // does.
    details.textContent = container.classList.toggle('pc-details') ? '返回扫码' : '订单详情';
  });
  const summary = template === 'modern' ? find('.checkout .pay-summary') : null;
  // `prepend` moves the existing element, which puts the summary into the first grid column.
  if (summary) find('.checkout')?.prepend(summary);
  find(template === 'modern' ? '.pay-foot' : '.order-details-footer')?.append(details);
}
