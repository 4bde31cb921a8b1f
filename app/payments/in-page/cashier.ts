// Restyles the payment gateway's page. Runs in every document of the payment window, isolated from the gateway's own scripts.
import jsQR from 'jsqr';
import { decorate, detect } from './decorate.ts';
import { enhanceQrImage } from './qr-crop.ts';
import { css, modernCss } from './styles.ts';

declare const cashierLook: { theme: 'light' | 'dark'; logo: string };

// An unknown page stays unchanged.
const template = detect();
if (template) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(template === 'modern' ? modernCss : css);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  decorate({ ...cashierLook, template });
}
if (template === 'modern') enhanceQrImage(jsQR);
