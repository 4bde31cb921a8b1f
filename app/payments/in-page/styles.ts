// Styles for the payment gateway's pages, which have two layouts. The pages don't have our design tokens, so the values are
// repeated here.

/** Important rules in a layer win over the page's own rules, even over important ones. */
const overriding = (rules: string) => `@layer davedu { ${rules.replaceAll(';', ' !important;')} }`;

/**
 * Both sheets insert these rules through `overriding`, which changes every semicolon: `margin: 0;`
 * becomes `margin: 0 !important;`. So each declaration needs its semicolon, even the last one
 * before a brace, and a semicolon must not appear inside a value. Dark colours are the default,
 * and the light set applies once `decorate` has put the theme on the root element. The button rule
 * is more specific than the plain `[hidden]` rule and would show hidden buttons again, so a
 * stronger `[hidden]` rule follows it. The header is fixed and 70px high, and both layouts must
 * start below it.
 */
const COMMON = `
  :root { --pc-page: #141414; --pc-card: #1d1d1d; --pc-text: #f4f4f4; --pc-soft: #a1a1a1; --pc-line: #414141; color-scheme: dark; }
  :root[data-davedu-theme="light"] {
    --pc-page: #f8f8f6; --pc-card: #fff; --pc-text: #202020; --pc-soft: #737373; --pc-line: #d2d2ce; color-scheme: light;
  }
  * { box-sizing: border-box; }
  html, body {
    margin: 0; padding: 0; width: 100%; min-height: 100%; background: var(--pc-page); color: var(--pc-text);
    font: 13px / 20px "Segoe UI", "Microsoft YaHei", sans-serif;
  }
  body::before, body::after, [hidden] { display: none; }
  #davedu-cashier-header {
    position: fixed; inset: 0 0 auto; z-index: 1000; height: 70px; padding: 14px 140px 14px 28px; display: grid;
    grid-template-columns: 42px 1fr; column-gap: 12px; background: var(--pc-page); border-bottom: 1px solid var(--pc-line);
    -webkit-app-region: drag;
  }
  #davedu-cashier-header img { grid-row: span 2; width: 42px; height: 42px; border-radius: 10px; }
  #davedu-cashier-header strong { font-size: 16px; }
  #davedu-cashier-header small { font-size: 12px; color: var(--pc-soft); }
  .container :is(button, .btn), #davedu-cashier-details {
    display: inline-block; width: auto; margin: 0; padding: 5px 12px; border: 1px solid var(--pc-line); border-radius: 8px;
    background: none; box-shadow: none; color: var(--pc-text); font: inherit; text-decoration: none; cursor: pointer;
  }
  .container :is(button, .btn)[hidden] { display: none; }
  :is(button, a):focus-visible { outline: 2px solid var(--pc-text); outline-offset: 2px; }
  @media (prefers-reduced-motion: reduce) { *, *::before, *::after { animation: none; transition: none; } }`;

/**
 * This stays outside `overriding`, because browsers ignore important declarations inside
 * keyframes. Only the middle step is given, so the outline starts and ends at the element's own
 * offset: 0, then 8px, then 0 again within the 3 seconds that `#order-qrcode` sets. Important
 * rules win over animations, so an `outline-offset` for that element in the sheet below would stop
 * the movement. The `outline` shorthand there doesn't set the offset and leaves the animation free
 * to change it.
 */
const PULSE = '@keyframes pc-pulse { 50% { outline-offset: 8px; } }';

/**
 * Styles for the legacy layout. The amount and the payment tip share the left cell, one centred
 * and one at its end, and the QR code stands on the right. In a window 760 wide, the margins and
 * the gap leave 680, which splits into 272 and 408. Error and redirect panels appear only with the
 * page's `show` class and cover the code. The order summary appears when the details button sets
 * `pc-details`. It lies above those panels but covers only the first row, so the bottom row stays
 * visible. Status icons lose their content and get a sign from `::before`.
 */
export const css = `${PULSE} ${overriding(`${COMMON}
  html, body { height: 100%; overflow: hidden; }
  .page-header, .scan-pay-card, .qr-decoration, .error-decoration, .redirect-decoration, .security-badges, .security-text, .tip-icon {
    display: none;
  }
  .main-content { display: block; visibility: visible; opacity: 1; position: fixed; inset: 90px 28px 16px; margin: 0; padding: 0; }
  .container {
    position: relative; display: grid; grid-template: minmax(280px, 1fr) auto / minmax(200px, 2fr) minmax(250px, 3fr); gap: 12px 24px;
    width: 100%; max-width: none; height: 100%; margin: 0; padding: 0; background: none; box-shadow: none;
  }
  .amount-section { grid-area: 1 / 1; align-self: center; text-align: left; background: none; color: var(--pc-soft); }
  .amount-display { font: 600 28px / 56px "Segoe UI", "Microsoft YaHei", sans-serif; color: var(--pc-text); }
  .amount-display > :last-child { display: block; color: var(--pc-soft); font: 13px / 20px "Segoe UI", "Microsoft YaHei", sans-serif; }
  #payAmount { font: 600 44px / 56px "Segoe UI", "Microsoft YaHei", sans-serif; color: var(--pc-text); }
  .expire-time { margin-top: 16px; padding-top: 16px; border-top: 1px solid var(--pc-line); }
  .payment-tip { grid-area: 1 / 1; align-self: end; background: none; color: var(--pc-soft); }
  .qr-section { grid-area: 1 / 2; position: relative; display: grid; place-content: center; min-height: 280px; background: none; }
  #order-qrcode {
    width: 260px; height: 260px; padding: 12px; border-radius: 14px; background: #fff; outline: 1px solid var(--pc-line);
    animation: pc-pulse 3s ease-in-out infinite;
  }
  #order-qrcode :is(img, canvas) { width: 100%; height: 100%; }
  .bottom-section { grid-area: 2 / 1 / 3 / 3; padding-top: 12px; border-top: 1px solid var(--pc-line); color: var(--pc-soft); }
  .order-details-footer { display: flex; align-items: center; gap: 8px; }
  .order-details-footer > :first-child { margin-right: auto; }
  .error-state, .redirect-countdown, .order-summary { display: none; }
  :is(.error-state, .redirect-countdown).show {
    position: absolute; inset: 0; z-index: 2; display: grid; place-content: center; justify-items: center; border-radius: 14px;
    background: var(--pc-card); color: var(--pc-text);
  }
  .error-icon, .success-icon, .redirect-icon {
    display: grid; place-content: center; width: 44px; height: 44px; border: 1px solid; border-radius: 50%; background: none; font-size: 0;
  }
  :is(.error-icon, .success-icon, .redirect-icon) > * { display: none; }
  .error-icon::before { content: "↻"; font-size: 22px; }
  :is(.success-icon, .redirect-icon)::before { content: "✓"; font-size: 22px; }
  .pc-details .order-summary {
    grid-area: 1 / 1 / 2 / 3; z-index: 3; display: block; padding: 24px; overflow: auto; border-radius: 14px; background: var(--pc-card);
  }
  .loading-overlay { inset: 70px 0 0; background: var(--pc-page); }
  @media (max-width: 620px) { .container { grid-template-columns: minmax(160px, 1fr) 250px; gap: 8px 16px; } }
  @media (max-width: 620px), (max-height: 550px) { #order-qrcode { width: 230px; height: 230px; } #payAmount { font-size: 34px; } }`)}`;

/**
 * Styles for the modern layout. The enlarged code needs both the `ready` state and the class from
 * `enhanceQrImage`, so a state change hides it even before the script has removed it. The original
 * picture only turns transparent: it keeps its place, and clicks pass through the copy to it. The
 * copy's 12px inset repeats the padding of `#qrBox`, so change them together; a box of 260 leaves
 * 236 for the code. `.checkout` is static so that the receipt is placed against `.container`. The
 * footer lies above the receipt, so the button there can close it again.
 */
export const modernCss = overriding(`${COMMON}
  :root { --ink: var(--pc-text); --muted: var(--pc-soft); --accent: var(--pc-text); }
  .bg-wash, .bg-grid, .bg-orb, .pay-head, .timer-progress, .qr-corner, .qr-scanline, .warning-icon, .pay-foot > span:last-of-type,
  .receipt-top, .receipt-eyebrow, .receipt-guide, :is(.pay-card, .btn, .receipt, .success-card)::before,
  :is(.pay-card, .btn, .receipt, .success-card)::after { display: none; }
  .pay-main { margin: 0; padding: 0; }
  .container { position: relative; width: auto; max-width: none; margin: 0; padding: 0 28px 12px; }
  body { padding-top: 88px; }
  .checkout {
    position: static; display: grid; grid-template-columns: minmax(0, 2fr) minmax(0, 3fr); gap: 24px; align-items: center;
    min-height: 360px; background: none; box-shadow: none;
  }
  .pay-summary, .pay-card { margin: 0; padding: 0; border: 0; background: none; box-shadow: none; color: var(--pc-soft); }
  .pay-summary .amount { font-size: 44px; line-height: 56px; font-weight: 600; color: var(--pc-text); }
  .timer { margin: 16px 0; padding-top: 16px; border-top: 1px solid var(--pc-line); }
  .pay-card { display: grid; justify-items: center; gap: 8px; text-align: center; }
  .pay-card p { margin: 0; }
  .channel-name { color: var(--pc-text); font-weight: 600; }
  .status-chip { padding: 0 8px; border: 1px solid var(--pc-line); border-radius: 10px; background: none; font-size: 12px; }
  #qrBox { position: relative; width: 260px; max-width: 100%; aspect-ratio: 1; height: auto; padding: 12px; border-radius: 14px; background: #fff; }
  #qrImage { width: 100%; height: 100%; object-fit: contain; }
  #davedu-cashier-qr {
    display: none; position: absolute; inset: 12px; width: calc(100% - 24px); height: calc(100% - 24px); image-rendering: pixelated;
    pointer-events: none;
  }
  #qrStage[data-state="ready"] .pc-qr-cropped #davedu-cashier-qr { display: block; }
  #qrStage[data-state="ready"] .pc-qr-cropped #qrImage { opacity: 0; }
  .pay-foot {
    position: relative; z-index: 4; display: flex; align-items: center; justify-content: space-between; margin: 12px 0 0; padding: 12px 0 0;
    border-top: 1px solid var(--pc-line); color: var(--pc-soft);
  }
  .receipt { display: none; }
  .pc-details .receipt {
    position: absolute; inset: 0 28px 68px; z-index: 3; display: block; padding: 24px; overflow: auto; border-radius: 14px;
    background: var(--pc-card); color: var(--pc-text);
  }
  .success-panel { inset: 70px 0 0; z-index: 900; background: var(--pc-page); }
  @media (max-width: 640px) { .channel-sub { display: none; } }
  @media (max-width: 640px), (max-height: 550px) {
    #qrBox { width: 210px; } .checkout { min-height: 300px; } .pay-summary .amount { font-size: 34px; }
  }
  @media (max-width: 480px) {
    .checkout { grid-template-columns: 1fr; } .pay-summary { display: flex; align-items: center; justify-content: space-between; gap: 12px; }
  }`);
