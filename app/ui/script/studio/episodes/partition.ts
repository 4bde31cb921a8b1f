// Divides an imported text into episodes. The user sees a preview, can change the rule or merge parts, and then confirms.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { needsAdaptation } from '../../core/adaptation.ts';
import { assertEpisodeReplaceable, replaceEpisodeParts, splitManualEpisodes } from '../../core/episode-split.ts';
import { confirmEpisodePartition, needsDivision } from '../../core/episodes.ts';
import { studioSettings } from '../../core/settings.ts';
import type { EpisodePart, StudioEpisode } from '../../core/types.ts';
import type { StudioSession } from '../session.ts';

const PREVIEW_DELAY_MS = 120;
const PARTS_AT_ONCE = 50;

export const PARTITION_RULES = [
  { value: 'auto', label: '自动检测' },
  { value: 'numbered', label: '自定义编号' },
  { value: 'marker', label: '前后缀标记' },
] as const;

interface PartitionRule {
  /**
   * Derived from the list above, so a new entry there also becomes a valid pattern here.
   */
  pattern: (typeof PARTITION_RULES)[number]['value'];
  prefix: string;
  suffix: string;
}

export interface EpisodePreview {
  /**
   * Kept as the object itself, because `confirm` compares it by identity with the selected
   * episode.
   */
  episode: StudioEpisode;
  /** The text that is divided into the parts. */
  source: string;
  parts: EpisodePart[];
  label: string;
  ignored: number;
  /**
   * Starts at 50 and grows by 50 without a cap: for 70 parts it goes from 50 to 100.
   */
  visibleCount: number;
  /**
   * Stays true once two parts have been merged. Only a new preview resets it.
   */
  merged: boolean;
}

/**
 * Passes when there is no episode or no split. Only a request that is still stored blocks the
 * manual division.
 */
function assertNoSplitRequest(episode: StudioEpisode | undefined): void {
  if (episode?.episodeSplit?.request) throw new Failure('AI 分集还有待确认请求，请先查询原请求');
}

export class PartitionPanel {
  open = false;
  rule: PartitionRule = { pattern: 'auto', prefix: '', suffix: '' };
  preview: EpisodePreview | undefined;
  /** Why there is no preview. */
  note = '';
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * The episode and text of the last attempt, successful or not. `settle` compares against it, so
   * a text that failed isn't examined again at every redraw.
   */
  private examined: { episode?: StudioEpisode; source?: string } = {};

  constructor(private readonly session: StudioSession) {}

  toggle(): void {
    if (this.open) {
      this.close();
      return;
    }
    const settings = studioSettings(this.session.openDraft());
    // A stored rule that isn't in the list falls back to 'auto'.
    const pattern = PARTITION_RULES.find(rule => rule.value === settings.episodeManualRule)?.value ?? 'auto';
    this.rule = { pattern, prefix: settings.episodeManualPrefix, suffix: settings.episodeManualSuffix };
    this.open = true;
    this.detect();
  }

  close(): void {
    this.discard();
    this.open = false;
    this.session.render();
  }

  /**
   * The old preview goes at once, so `confirm` does nothing until the new rule has been tried.
   */
  changeRule(change: Partial<PartitionRule>): void {
    this.rule = { ...this.rule, ...change };
    this.schedule();
    this.session.render();
  }

  /** Called before the page is redrawn. Makes a new preview if the episode or its text has changed. */
  settle(): void {
    if (!this.open) return;
    const episode = this.session.episode();
    if (!needsDivision(episode)) {
      // No render is requested here, since the redraw that called this is about to happen anyway.
      this.discard();
      this.open = false;
    } else if (!this.session.locked() && (episode !== this.examined.episode || episode?.script !== this.examined.source)) {
      // This notes the current episode and text immediately, so redraws before the timer fires
      // don't restart it.
      this.schedule();
    }
  }

  detect(): void {
    const episode = this.session.episode();
    // Also cancels a waiting timer, so a direct call isn't followed by a second detection.
    this.discard();
    // While locked, leave `examined` empty: `settle` then makes the preview when the lock has ended.
    this.examined = this.session.locked() ? {} : { episode, source: episode?.script };
    try {
      this.session.host.guard();
      if (this.session.locked()) return;
      if (!episode) throw new Failure('请先导入或粘贴剧本');
      assertEpisodeReplaceable(episode);
      assertNoSplitRequest(episode);
      const found = splitManualEpisodes(episode.script, this.rule);
      this.preview = { ...found, episode, source: episode.script, visibleCount: PARTS_AT_ONCE, merged: false };
    } catch (error) {
      this.note = messageOf(error);
    } finally {
      // Runs after the early return and after a failure too, so the page shows the note or the
      // cleared preview.
      this.session.render();
    }
  }

  /**
   * The merged part keeps the first title, and the scripts are joined with nothing between them,
   * so the parts together still hold the same text. With parts A, B, C and index 1, the result is
   * A and B+C under B's title. For the last part there is no next one, and nothing happens.
   */
  mergeWithNext(index: number): void {
    const { preview } = this;
    const [part, next] = preview?.parts.slice(index, index + 2) ?? [];
    if (!preview || !part || !next || this.session.locked() || this.session.episode()?.script !== preview.source) return;
    preview.parts.splice(index, 2, { title: part.title, script: part.script + next.script });
    preview.merged = true;
    this.session.render();
  }

  showMore(): void {
    if (this.preview) this.preview.visibleCount += PARTS_AT_ONCE;
    this.session.render();
  }

  confirm(): void {
    const { preview, rule, session } = this;
    if (!preview) return;
    session.change(draft => {
      // Checked again inside the change, because the preview may be older than the draft. The
      // parts would otherwise replace text they weren't cut from.
      const episode = session.episode();
      if (episode !== preview.episode || episode.script !== preview.source)
        throw new Failure('正文或当前集已变化，请重新预览分集');
      replaceEpisodeParts(draft, episode, preview.parts);
      // The rule is stored in the draft only on confirmation. `toggle` reads it back when the
      // panel is next opened.
      const used = { episodeManualRule: rule.pattern, episodeManualPrefix: rule.prefix, episodeManualSuffix: rule.suffix };
      draft.studio = { ...studioSettings(draft), ...used };
      this.close();
      // Asked after the replacement, so the message fits the episode that is selected now, not the
      // one that was divided.
      session.host.status(needsAdaptation(session.episode()) ? '分集完成，请逐集转为剧本。' : '分集完成，可选择一集切分镜头。');
    });
  }

  keepAsOne(): void {
    const { session } = this;
    session.change(draft => {
      // Must come before the confirmation, so that a pending request stops the change before the
      // draft is altered.
      assertNoSplitRequest(session.episode());
      const count = confirmEpisodePartition(draft);
      this.close();
      session.host.status(
        `已确认 ${count} 集；${needsAdaptation(session.episode()) ? '请逐集转为剧本。' : '选择本集后制作分镜。'}`,
      );
    });
  }

  /**
   * Leaves `examined`, `rule` and `open` alone; the callers set those as they need.
   */
  private discard(): void {
    clearTimeout(this.timer);
    this.preview = undefined;
    this.note = '';
  }

  /**
   * Each call restarts the delay, so a run of quick rule changes leads to one detection, 120 ms
   * after the last change.
   */
  private schedule(): void {
    const episode = this.session.episode();
    this.discard();
    this.examined = { episode, source: episode?.script };
    this.note = '正在检测分集规则…';
    this.timer = setTimeout(() => this.detect(), PREVIEW_DELAY_MS);
  }
}
