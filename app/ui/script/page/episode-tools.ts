// Editing an episode's text, and downloading finished texts or saving them to the library.
import { sha256 } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import { editEpisodeScript } from '../core/adaptation.ts';
import { currentEpisode } from '../core/episodes.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import { episodeText } from '../draft/draft.ts';
import { emptyEpisode } from '../studio/navigation.ts';
import type { ScriptPage } from './page.ts';

const BETWEEN_EPISODES = '\n\n---\n\n';
/**
 * Characters kept free for the line that names the episodes left out, so that this line still fits
 * within the limit.
 */
const MISSING_LINE_ROOM = 100;
const ASSET_LIMITS = { local: 30_000, cloud: 20_000 };

/**
 * A script of nothing but spaces and line breaks counts as empty, as does a missing episode.
 */
export const hasText = (episode: StudioEpisode | undefined): boolean => /\S/.test(episode?.script ?? '');

/**
 * The method push returns the new length, so one less is the index of the new episode: as the
 * third episode it gets the selection 2.
 */
function appendEpisode(draft: NovelScriptDraft): StudioEpisode {
  const episode = emptyEpisode(draft);
  draft.selected = draft.episodes.push(episode) - 1;
  return episode;
}

/**
 * Without an episode, one is appended, selected and filled within a single edit, so the draft
 * never holds the new episode without its text.
 */
export function enterSource(page: ScriptPage, episode: StudioEpisode | undefined, text: string): void {
  if (episode) page.type(() => editEpisodeScript(episode, text), episode);
  else page.edit(draft => editEpisodeScript(appendEpisode(draft), text));
}

export const enterTitle = (page: ScriptPage, episode: StudioEpisode, title: string): void =>
  page.type(() => {
    episode.title = title;
  }, episode);

export const enterName = (page: ScriptPage, name: string): void =>
  page.type(draft => {
    draft.name = name;
  });

export function downloadEpisode({ draft, download }: ScriptPage): void {
  const episode = draft && currentEpisode(draft);
  if (episode) download(`${draft.name || '剧本'}-${episode.title}`, episodeText(episode));
}

/** The texts of all episodes. If they are longer than the limit, the last episodes are left out, and a line names them. */
export function wholeScript({ episodes }: Pick<NovelScriptDraft, 'episodes'>, limit = Infinity): string {
  const written = episodes.filter(hasText);
  const texts = written.map(episodeText);
  const whole = texts.join(BETWEEN_EPISODES);
  if (whole.length <= limit) return whole;
  // Each text counts with its separator of 7 characters. With a limit of 20,000 and three texts of
  // 9,000, the length goes from 100 to 9,107, 18,114 and 27,121, so fitting is 2 and the third
  // text is left out. A match is certain, because this sum ends above whole.length, which already
  // exceeds the limit.
  let length = MISSING_LINE_ROOM;
  const fitting = texts.findIndex(text => (length += text.length + BETWEEN_EPISODES.length) > limit);
  // The numbers are places among all episodes, blank ones included, and not among the written
  // ones. The set below merges equal numbers, so a single missing episode 5 is named as 5 and not
  // as 5–5.
  const numbers = [written[fitting], written.at(-1)].map(episode => episodes.indexOf(episode!) + 1);
  const missing = `第 ${[...new Set(numbers)].join('–')} 集超出 ${limit / 10_000} 万字的上限，未写入；全文请用“导出全部剧本”下载。`;
  return [...texts.slice(0, fitting), missing].join(BETWEEN_EPISODES);
}

/**
 * Passes no limit, so no episode with text is left out here.
 */
export function downloadAllEpisodes({ draft, download }: ScriptPage): void {
  if (draft) download(`${draft.name || '作品'}-已完成剧本`, wholeScript(draft));
}

/** The id comes from the text, so saving the same text again adds no copy. */
export const saveAsset = (page: ScriptPage): Promise<void> =>
  page.exclusive(async () => {
    const { draft } = page.guard();
    const episode = currentEpisode(draft);
    const library = window.rozudovuLibrary;
    if (!episode || !library) return;
    const prompt = episodeText(episode);
    const limit = library.isLocal() ? ASSET_LIMITS.local : ASSET_LIMITS.cloud;
    // Checked before hashing and saving, so a text that is too long leaves nothing behind in the
    // library.
    if (prompt.length > limit) throw new Failure(`项目文字素材最多 ${limit} 字，可下载完整文件。`);
    const hash = await sha256(prompt);
    // Hashing and saving both take time, so the guard is asked again after each of them before
    // going on.
    page.guard();
    await library.save({
      id: `novel-${episode.id}-${hash.slice(0, 20)}`,
      projectId: page.projectId,
      name: cut(`${draft.name || '剧本'} · ${episode.title}`, 160),
      kind: 'prompt',
      textPurpose: 'script',
      prompt,
      inLibrary: true,
      reviewState: 'kept',
    });
    page.guard();
    page.status('已新增到当前项目资产库 → 剧本文本，同一内容重复保存不会新增副本。');
  });
