// The history dialog.

export function setUserVideoHistoryNotice(_text: string, _error?: boolean): void {}
export function bindUserVideoHistoryUi(): void {}
