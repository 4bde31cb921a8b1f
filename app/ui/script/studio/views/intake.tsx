// The studio's controls in the intake dialog: the episode, whether it is adapted or split directly, and the AI split's settings.
import type { ComponentChildren, VNode } from 'preact';
import { Field } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { RESUBMIT_LABEL } from '../../../kit/durable-request.ts';
import { hasProduction, novelEpisodeStatus } from '../../core/adaptation.ts';
import { studioStale } from '../../core/batches.ts';
import { needsDivision } from '../../core/episodes.ts';
import { DEFAULT_SHOT_RULES, studioSettings } from '../../core/settings.ts';
import type { NovelScriptDraft, StudioEpisode } from '../../core/types.ts';
import { modeIsFixed } from '../episodes/flows.ts';
import { jobUnderReview, pendingJob, remainderJob } from '../job-states.ts';
import { Choice } from './choice.tsx';
import { Action, hasScript, isOutdated, type StudioProps } from './controls.tsx';
import { isDirect, offersResubmit } from './texts.ts';
import './intake.css';

export function EpisodeChoice({ studio, onChoose }: StudioProps & { onChoose(index: number): void }): VNode {
  const draft = studio.draft();
  // The value is the position from 0 and the label counts from 1: the first episode has the value
  // "0" and reads "第 1 集". `onChange` turns the string back into a number. Only novel episodes add
  // their status.
  const options = (draft?.episodes ?? []).map((episode, index) => ({
    value: String(index),
    label: `第 ${index + 1} 集${episode.inputKind === 'novel' ? ` · ${novelEpisodeStatus(episode)}` : ''}`,
  }));
  // Without a draft the value becomes the text "undefined", which matches no option, so the field
  // shows its request to choose.
  return (
    <Field label="选择分集">
      <Choice
        id="studioScriptEpisode"
        label="选择分集"
        value={String(draft?.selected)}
        options={options}
        disabled={studio.locked() || options.length === 0}
        onChange={value => onChoose(Number(value))}
      />
    </Field>
  );
}

/**
 * `as const` keeps the modes as exact literals, so `chooseProcessingMode` accepts them without a
 * cast. The order here is the order on the page.
 */
const ROUTES = [
  { mode: 'adapt', name: '网文改编成剧本', about: '小说先改编，确认剧本后再制作分镜' },
  { mode: 'direct', name: '已有剧本直接分镜', about: '使用现成剧本，按分镜提示词直接制作' },
] as const;

export function ProcessingRoute({ studio }: StudioProps): VNode {
  const episode = studio.episode();
  const chosen = studio.flows.processingMode();
  // A fixed mode is shown as text instead of radio buttons. Both forms carry the same id, and only
  // one of them is ever in the page.
  if (modeIsFixed(episode)) {
    // Production is tested first: an episode with any gets that reason, even if it is a saved
    // script too.
    const why = hasProduction(episode) ? '本集已有制作记录，处理方式已固定。' : '本集为已保存剧本，直接制作分镜。';
    return (
      <p id="studioProcessingMode" class="hint route-fixed" title={why}>
        {`处理方式：${ROUTES.find(route => route.mode === chosen)?.name} · 已固定`}
      </p>
    );
  }
  // Disabling the fieldset disables both radio buttons with it. Which one is checked comes from
  // the studio's mode; the component keeps no state of its own.
  return (
    <fieldset id="studioProcessingMode" class="routes pair" disabled={studio.locked()}>
      <legend class="label">本集处理方式</legend>
      {ROUTES.map(({ mode, name, about }) => (
        <label key={mode}>
          <input
            type="radio"
            name="studio-processing-mode"
            value={mode}
            checked={mode === chosen}
            onChange={() => studio.attempt(() => studio.flows.chooseProcessingMode(mode))}
          />
          <b>{name}</b>
          <span class="hint one-line">{about}</span>
        </label>
      ))}
    </fieldset>
  );
}

/**
 * The cases are tried in order: received shots to check, then a request without an answer, then
 * the rest of the text, then a new split.
 */
function splitState(draft: NovelScriptDraft, episode: StudioEpisode | undefined): { label: string; note?: string } {
  const batch = episode?.shotBatch;
  // Compares with `false` itself, so a missing batch isn't taken for an unfinished one. A batch
  // made from an older script or older settings isn't fresh.
  const fresh = episode !== undefined && batch?.complete === false && !studioStale(batch, episode, draft);
  if (fresh && jobUnderReview(batch)) {
    return { label: '核对已接收分镜', note: '中断前收到的完整镜头已保留，请先核对。确认使用仅保存草稿，不会重新调用模型。' };
  }
  // Doesn't ask for a fresh batch: a request that was already sent must still be followed up after
  // the script or the settings change.
  if (pendingJob(batch)) {
    return {
      label: offersResubmit(batch) ? RESUBMIT_LABEL : '继续拆镜 / 查询原请求',
      note: '本集有待确认请求，继续时只查询原编号。更换提示词不会修改已提交任务，新设置用于之后重新制作。',
    };
  }
  // A stale batch with text left over gets "生成本集分镜", because its remainder belongs to the older
  // input.
  return { label: fresh && remainderJob(batch) ? '继续剩余原文拆镜' : '生成本集分镜' };
}

function shotSkillName(draft: NovelScriptDraft): string {
  const { shotSkill, rules } = studioSettings(draft);
  // A named skill wins. Unnamed rules count as saved only if they differ from the default, so
  // empty rules show the default template.
  return shotSkill?.name || (rules && rules !== DEFAULT_SHOT_RULES ? '已保存的提示词' : '默认分镜模板 · 选择提示词');
}

export function AiStoryboard({ studio, modelChoice }: StudioProps & { modelChoice: ComponentChildren }): VNode | null {
  const draft = studio.draft();
  if (!draft || !studio.view.aiOpen) return null;
  const episode = studio.episode();
  // The label also carries a decision: the button's action compares it with `RESUBMIT_LABEL` to
  // tell `splitWithAi` whether to resubmit. Rewording it here alone would turn a resubmission into
  // an ordinary run.
  const { label, note } = splitState(draft, episode);
  // `!== false` lets shots without any batch count as done. The result only takes the emphasis off
  // the button, which can still be pressed.
  const isDone = episode?.shots?.length && episode.shotBatch?.complete !== false && !isOutdated(studio);
  const skill = shotSkillName(draft);
  return (
    <section id="studioNovelStoryboardSettings" class="ruled storyboard-settings">
      <div class="row">
        <h3>剧本转分镜</h3>
        <p class="hint one-line">
          {isDirect(episode) ? '根据本集原文和所选模板直接制作分镜，原文保持完整。' : '根据已确认剧本和分镜提示词生成本集分镜。'}
        </p>
        <Action
          id="studioSourceAiRun"
          studio={studio}
          class="end"
          kind={isDone || needsDivision(episode) ? undefined : 'primary'}
          disabled={!hasScript(studio)}
          run={() => studio.runs.splitWithAi(label === RESUBMIT_LABEL)}
        >
          {label}
        </Action>
      </div>
      <div class="pair">
        {modelChoice}
        <div id="studioShotPromptBox" class="field">
          <span>分镜提示词</span>
          <div class="row">
            <button
              id="studioShotSkill"
              type="button"
              class="input choice"
              aria-haspopup="dialog"
              title={skill}
              disabled={studio.locked()}
              onClick={() => studio.attempt(studio.navigation.openShotSkills)}
            >
              <span class="one-line">{skill}</span>
              <Icon name="chevron-down" />
            </button>
            <Action
              id="studioShotPreview"
              studio={studio}
              kind="quiet"
              size="s"
              aria-label="查看分镜提示词"
              aria-haspopup="dialog"
              aria-controls="studioShotPreviewDialog"
              run={studio.previewShotRules}
            >
              查看提示词
            </Action>
          </div>
        </div>
      </div>
      {note && (
        <p id="studioShotRequestNote" class="hint">
          {note}
        </p>
      )}
    </section>
  );
}

/** Shows the buttons for the next step if the episode's screenplay is ready. */
export function SourceActions({ studio }: StudioProps): VNode | null {
  const { navigation, session } = studio;
  const hasShots = Boolean(studio.episode()?.shots?.length);
  // With the AI settings open, the first button is hidden, and without shots the second is too.
  // Returning null then avoids an empty row.
  if (!session.readyForAi() || (studio.view.aiOpen && !hasShots)) return null;
  return (
    <div class="row studio-source-actions">
      {!studio.view.aiOpen && (
        <Action id="studioAiFromScript" studio={studio} run={navigation.openAi}>
          设置 AI 解析
        </Action>
      )}
      {hasShots && (
        <Action id="studioContinue" studio={studio} run={navigation.openEpisodeAssets}>
          下一步 · 资产生图
        </Action>
      )}
    </div>
  );
}
