// What the settings controls hold, as it was typed, and the account's stored preferences.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../../kit/stored.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';

export type SettingKey = keyof EditingSettings;
export type ControlValue = string | number | boolean;

export const controlId = (key: string): string => `autoEdit${key.charAt(0).toUpperCase()}${key.slice(1)}`;

export type SettingsForm = ReturnType<typeof createSettingsForm>;

export function createSettingsForm(message: (text: string) => void) {
  let settings = normalizeSettings();
  let values: Record<SettingKey, ControlValue> = settings;
  let key = storedKeys.editingPreferences('');

  function set(patch: Partial<Record<SettingKey, ControlValue>>): void {
    values = { ...values, ...patch };
    settings = normalizeSettings({ ...values, characters: false });
  }

  /** What a fresh page would start with. Throws when the store or its text can't be read. */
  const storedSettings = (): EditingSettings => normalizeSettings(JSON.parse(localStorage.getItem(key) ?? '{}'));

  function restorePreferences(owner: string): void {
    key = storedKeys.editingPreferences(owner);
    try {
      set(storedSettings());
    } catch {
      set(normalizeSettings());
    }
  }

  function savePreferences(): void {
    if (!settings.remember) stored(key).remove();
    else if (!stored(key).set(JSON.stringify(settings))) message('浏览器未允许保存偏好，本次设置仍然生效。');
  }

  function reset(): void {
    stored(key).remove();
    set(normalizeSettings());
  }

  return {
    settings: () => settings,
    controlValue: (name: SettingKey) => values[name],
    set,
    storedSettings,
    restorePreferences,
    savePreferences,
    reset,
  };
}
