// The API keys panel.

export function syncUserApiKeyOwner(): void {}
export async function loadApiKeyStatus(): Promise<void> {}
