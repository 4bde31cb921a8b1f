/** For windows whose pages can't write to the clipboard: selects the text in a hidden field and copies it as the user would. */
function copyFromField(text: string, label: string): void {
  const before = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.ariaLabel = label;
  field.style.cssText = 'position: fixed; left: -9999px';
  // While a dialog is open, nothing outside it can be selected.
  (before?.closest('dialog') ?? document.body).append(field);
  field.select();
  try {
    if (!document.execCommand('copy')) throw new Error('execCommand copy failed');
  } finally {
    field.remove();
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  }
}

/** Puts the text into the clipboard, or fails with the reason. */
export async function copyText(text: string, label = '待复制的文字'): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    try {
      copyFromField(text, label);
    } catch (cause) {
      throw new Error('浏览器拒绝写入剪贴板', { cause });
    }
  }
}
