// The status line under the composer, and a function that copies text and reports the outcome there.
import { messageOf } from '../../rules/failure.ts';
import { customerErrorMessage, publicNoticeText } from '../../rules/notice.ts';
import { escapeHtml as escaped } from '../../rules/text.ts';
import { copyText } from '../kit/copy.ts';
import { element } from './elements.ts';

/**
 * Without the status element the message is dropped silently. Since textContent is used, markup in
 * a message appears as plain characters.
 */
function show(text: string, colour: string): void {
  const line = element('statusLine');
  if (!line) return;
  line.textContent = text;
  line.style.color = colour;
}

/**
 * The empty colour of a normal message removes the inline colour, so the colour of an earlier
 * error or success doesn't stay.
 */
export const setStatus = (text: unknown, error = false): void =>
  error ? show(customerErrorMessage(text), 'var(--fail)') : show(publicNoticeText(text), '');
export const setStatusSuccess = (text: unknown): void => show(publicNoticeText(text), 'var(--ok)');
export const toast = setStatus;

/**
 * Falsy values such as 0 and false also become an empty string.
 */
export const escapeHtml = (value: unknown): string => escaped(value || '');

/**
 * A failed copy gives false instead of a rejection, so callers that depend on it must check the
 * result.
 */
export async function writeClipboard(text: unknown, successText = '复制成功', failText = '复制失败'): Promise<boolean> {
  try {
    await copyText(String(text ?? ''));
    toast(successText);
    return true;
  } catch (error) {
    toast(`${failText}：${messageOf(error)}`, true);
    return false;
  }
}
