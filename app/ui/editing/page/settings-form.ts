// The values in the settings controls, as the user typed them, and the account's stored preferences.
import { storedKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../../kit/stored.ts';
import { type EditingSettings, normalizeSettings } from '../plan/settings.ts';

export type SettingKey = keyof EditingSettings;
export type ControlValue = string | number | boolean;

/** The id of a setting's control: `autoEditWatermark` holds `watermark`. */
export type ControlId = `autoEdit${Capitalize<SettingKey>}`;

export const settingOf = (id: ControlId) => (id.charAt(8).toLowerCase() + id.slice(9)) as SettingKey;

export type SettingsForm = ReturnType<typeof createSettingsForm>;

export function createSettingsForm(message: (text: string) => void) {
  let settings = normalizeSettings();
  let values: Record<SettingKey, ControlValue> = settings;
  let key = storedKeys.editingPreferences('');

  function setSettings(patch: Partial<Record<SettingKey, ControlValue>>): void {
    values = { ...values, ...patch };
    settings = normalizeSettings({ ...values, characters: false });
  }

  /** Replaces what was typed into a setting's control by the value that is really used. */
  function showSetting(name: SettingKey): void {
    values = { ...values, [name]: settings[name] };
  }

  /** The settings that a newly opened page would start with. Throws if the stored text can't be read. */
  const storedSettings = (): EditingSettings => normalizeSettings(JSON.parse(localStorage.getItem(key) ?? '{}'));

  function restorePreferences(owner: string): void {
    key = storedKeys.editingPreferences(owner);
    try {
      setSettings(storedSettings());
    } catch {
      setSettings(normalizeSettings());
    }
  }

  function savePreferences(): void {
    if (!settings.remember) stored(key).remove();
    else if (!stored(key).set(JSON.stringify(settings))) message('浏览器未允许保存偏好，本次设置仍然生效。');
  }

  function reset(): void {
    stored(key).remove();
    setSettings(normalizeSettings());
  }

  return {
    settings: () => settings,
    controlValue: (name: SettingKey) => values[name],
    setSettings,
    showSetting,
    storedSettings,
    restorePreferences,
    savePreferences,
    reset,
  };
}
