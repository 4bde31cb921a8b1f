// The line under the composer that says what just happened.
import { customerErrorMessage, publicNoticeText } from '../../rules/notice.ts';
import { escapeHtml as escaped } from '../../rules/text.ts';
import { $ } from './elements.ts';

function show(text: string, colour: string): void {
  const line = $('#statusLine');
  if (!line) return;
  line.textContent = text;
  line.style.color = colour;
}

export const setStatus = (text: unknown, error = false): void =>
  error ? show(customerErrorMessage(text), 'var(--fail)') : show(publicNoticeText(text), '');
export const setStatusSuccess = (text: unknown): void => show(publicNoticeText(text), 'var(--ok)');
export const toast = setStatus;

export const escapeHtml = (value: unknown): string => escaped(value || '');
