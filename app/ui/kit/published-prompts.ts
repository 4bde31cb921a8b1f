// The prompt templates that the user has installed from a release. They change no project: whoever edits a style may take them over.
import { Failure } from '../../rules/failure.ts';
import { validateRelease } from '../../rules/release-validation.ts';
import type { PromptsRelease } from '../../rules/releases.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { stored } from './stored.ts';

const record = stored(storedKeys.publishedPrompts);

/** None when nothing is installed, or when this version can't use what is. */
export function installedPrompts(): PromptsRelease | null {
  const text = record.get();
  try {
    return text ? validateRelease('prompts', JSON.parse(text)) : null;
  } catch {
    return null;
  }
}

/** Takes the place of what was installed. On a failure that stays. */
export function installPrompts(release: PromptsRelease): void {
  if (!record.set(JSON.stringify(validateRelease('prompts', release)))) throw new Failure('本机存储空间不足，请清理后重试');
}

/** Calls back when another window or frame installs some. */
export const onInstalledPrompts = (listener: () => void): (() => void) => record.onChange(listener);
