// What the user must have finished before an export can begin.
import type { EditingHost } from '../host.ts';
import type { Sound } from '../media/flash-sound.ts';
import type { Episode } from '../plan/types.ts';

interface Obstacle {
  text: string;
  /** Where the user can remove it. */
  place?: Parameters<EditingHost['reveal']>;
}

/**
 * Returns only the first obstacle found, so the user clears them one at a time. Null lets the
 * export go on to the folder picker.
 */
export function exportObstacle(host: EditingHost, episodes: readonly Episode[], music: Sound | null): Obstacle | null {
  const { plan, clips, hooksConfirmed } = host.state;
  const settings = host.settings();
  if (plan && !host.effectsReviewed())
    return { text: '请先在“闪黑、水印与复核”预览并确认完整项目效果，再分集导出。', place: ['music', 'autoEditConfirmEffects'] };
  if (!episodes.length) return { text: '请先生成方案，并保留至少一个片段。' };
  // A missing entry counts as unconfirmed: with two episodes and `hooksConfirmed` equal to [true],
  // index 1 blocks the export. A single episode needs just one confirmation.
  if (settings.episodeMode === 'hooks' && episodes.slice(0, 2).some((_, index) => !hooksConfirmed[index]))
    return {
      text: '请先预览前两集结尾，并在分集列表确认钩子；也可手动修改前两集时长或以当前画面设置结尾。',
      place: ['edit', 'autoEditEpisodeList'],
    };
  // `validateMusic` throws at the same limit; checking here reports it before a folder is picked.
  if (music && settings.musicEnabled && !settings.mute && settings.musicStart >= music.buffer.duration)
    return { text: '配乐起播秒数必须小于音乐总时长。' };

  // Only clips that appear in an episode matter, so an unanalysed clip that isn't used blocks
  // nothing.
  const usedIds = new Set(episodes.flatMap(episode => episode.segments.map(segment => segment.clipId)));
  const used = clips.filter(clip => usedIds.has(clip.id));
  const lacksSpeech = used.some(clip => !clip.transcriptDone);
  if (settings.subtitles && lacksSpeech) return { text: '自动字幕尚未完成，请先分析，或关闭自动字幕后导出。' };
  const lacksVision = host.needsVision(settings) && used.some(clip => !host.hasCurrentVision(clip.id, settings));
  if (lacksVision || (settings.episodeMode === 'scene' && lacksSpeech))
    return { text: '请先按当前成片方式和素材顺序完成画面、剧情分析；也可关闭检测、闪黑，改为普通拼接和固定分集后导出。' };
  return null;
}
