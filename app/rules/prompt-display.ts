/** The texts that are shown for a stored prompt, a shot's description and an episode. */

/** Older versions stored this in place of a Skill's text. */
const RETIRED_PLACEHOLDER = '[本站 Skill 正文已隐藏]';

export const studioPromptText = (value: unknown): string => String(value ?? '').replaceAll(RETIRED_PLACEHOLDER, '');

interface DescribedShot {
  text?: string;
  prompt?: string;
  edited?: boolean;
  generatedInstructions?: string;
}

/** Returns the text to show, or '' if the prompt is only the source text of a shot that was cut by hand and never edited. */
export function studioShotDescription(shot: DescribedShot, episode?: { shotBatch?: { method?: string } } | null): string {
  const prompt = studioPromptText(shot.prompt);
  const untouched = episode?.shotBatch?.method === 'manual' && !shot.edited && !shot.generatedInstructions;
  return !prompt.trim() || (untouched && prompt === studioPromptText(shot.text)) ? '' : prompt;
}

export function studioEpisodeHeading(episode: { title?: string } | null | undefined, index: number): string {
  const heading = `第 ${index + 1} 集`;
  const dense = (text: string) => text.replace(/\s/g, '');
  return episode?.title && dense(episode.title) !== dense(heading) ? `${heading} · ${episode.title}` : heading;
}
