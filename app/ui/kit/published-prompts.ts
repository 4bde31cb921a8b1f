// The prompt templates that the user has installed from a release. They change a project only if the user applies them there.
import { Failure } from '../../rules/failure.ts';
import { validateRelease } from '../../rules/release-validation.ts';
import type { PromptsRelease } from '../../rules/releases.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { stored } from './stored.ts';

const record = stored(storedKeys.publishedPrompts);

/** Returns null if nothing is installed, or if this version can't use the installed templates. */
export function installedPrompts(): PromptsRelease | null {
  const text = record.get();
  try {
    return text ? validateRelease('prompts', JSON.parse(text)) : null;
  } catch {
    return null;
  }
}

/** Replaces the installed templates. If this fails, the old ones stay. */
export function installPrompts(release: PromptsRelease): void {
  if (!record.set(JSON.stringify(validateRelease('prompts', release)))) throw new Failure('本机存储空间不足，请清理后重试');
}

/** Calls back when another window or frame installs templates. */
export const onInstalledPrompts = (listener: () => void): (() => void) => record.onChange(listener);
