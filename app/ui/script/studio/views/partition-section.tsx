// The part of the intake dialog in which a text is divided into episodes.
import type { ComponentChildren, VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Field } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { isTooLongToAdapt } from '../../core/adaptation.ts';
import { episodePartition, needsDivision, canDivideSafely } from '../../core/episodes.ts';
import { type EpisodePreview, PARTITION_RULES } from '../episodes/partition.ts';
import { Choice } from './choice.tsx';
import { Action, type StudioProps } from './controls.tsx';
import { partitionHeading, partitionSummary } from './texts.ts';
import './intake.css';

/**
 * Limits what can be typed into the prefix and suffix fields. The browser applies it to the user's
 * input, not to a value set by the code.
 */
const MAX_MARKER = 80;

function previewNote({ parts, label, ignored, visibleCount }: EpisodePreview): string {
  // With 25 parts, 2 ignored headings and 10 rows visible, the facts read "共 25 集", the label,
  // "已忽略 2 个内部标题" and "已展示 10 集，确认包含全部集", joined by dots.
  const facts = [`共 ${parts.length} 集`, label];
  if (ignored > 0) facts.push(`已忽略 ${ignored} 个内部标题`);
  // Tells the user that confirming covers the rows not yet shown as well.
  if (parts.length > visibleCount) facts.push(`已展示 ${visibleCount} 集，确认包含全部集`);
  return `${facts.join(' · ')}。展开核对每集原文，可合并相邻章节；确认后再选择改编提示词。`;
}

/** The text, which may be long, enters the page only when the row is opened. */
function PartRow({ title, range, text }: { title: string; range: string; text: string }): VNode {
  // Follows the element's own toggle event, so the browser stays in charge of opening and closing.
  // Closing the row takes the text out of the page again.
  const [open, setOpen] = useState(false);
  return (
    <details class="fold" onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" class="turns" />
        <span class="one-line">{title}</span>
        <small class="hint number">{range}</small>
      </summary>
      {open && <p>{text}</p>}
    </details>
  );
}

function PartList({ studio, preview }: StudioProps & { preview: EpisodePreview }): VNode {
  const { partition } = studio;
  // The visible rows start at the first part, so a row's index is also its position in `parts`,
  // which `mergeWithNext` depends on. The last visible row keeps its merge button while further
  // parts are hidden.
  const { parts, visibleCount } = preview;
  // A running total over the rows, so they must be mapped in order. Scripts of 100 and 50
  // characters give the ranges 1–100 and 101–150. It starts again at 0 on every render.
  let end = 0;
  return (
    <ol class="episode-parts">
      {parts.slice(0, visibleCount).map(({ title, script }, index) => {
        // Also serves as the row's key. A row keeps its key, and with it its opened text, as long
        // as the length of the text before it is the same.
        const start = end + 1;
        end += script.length;
        return (
          <li key={start}>
            <div>
              <PartRow title={`第 ${index + 1} 集 · ${title}`} range={`原文第 ${start}–${end} 字`} text={script} />
              {isTooLongToAdapt(preview.episode, script) && (
                <small class="is-error">超过 12000 字，改编前请在正文中加标题行，再分集</small>
              )}
            </div>
            {index < parts.length - 1 && (
              <Action studio={studio} kind="quiet" size="s" run={() => partition.mergeWithNext(index)}>
                合并下一集
              </Action>
            )}
          </li>
        );
      })}
      {parts.length > visibleCount && (
        <li>
          <Action studio={studio} kind="quiet" size="s" run={() => partition.showMore()}>
            显示更多分集
          </Action>
        </li>
      )}
    </ol>
  );
}

function RulePanel({ studio, unconfirmed }: StudioProps & { unconfirmed: boolean }): VNode {
  const { partition } = studio;
  const { rule, preview } = partition;
  // Stronger than the lock alone, which `Action` checks anyway. The rule field and the two text
  // fields are no `Action`, so they need the lock included here.
  const disabled = studio.locked() || unconfirmed;
  const { count, ready } = episodePartition(studio.episode());
  // Shared by the buttons that have no further condition. The confirm button spells its props out,
  // because it also needs a preview.
  const button = { studio, disabled };
  // The computed key sends only the half that was edited. Each keystroke goes to `changeRule`, and
  // the field shows what `rule` then holds, so the rule is the single source of both texts.
  const marker = (key: 'prefix' | 'suffix', placeholder: string) => (
    <input
      class="input"
      name={key}
      maxLength={MAX_MARKER}
      placeholder={placeholder}
      disabled={disabled}
      value={rule[key]}
      onInput={event => partition.changeRule({ [key]: event.currentTarget.value })}
    />
  );
  // The preview decides what is offered. Without one, confirming is disabled and the partition's
  // note shows; a single episode that isn't ready can be kept whole. After a merge, detection can
  // be run again. The automatic rule needs no prefix or suffix, so those fields are hidden.
  return (
    <div id="studioManualEpisodesPanel" class="partition-panel">
      <div class="rule">
        <Field label="分集规则">
          <Choice
            id="studioEpisodeRule"
            label="分集规则"
            value={rule.pattern}
            options={PARTITION_RULES}
            disabled={disabled}
            onChange={pattern => partition.changeRule({ pattern })}
          />
        </Field>
        {rule.pattern !== 'auto' && (
          <>
            <Field label="前缀">{marker('prefix', '例如：第 或 【集开始】')}</Field>
            <Field label="后缀">{marker('suffix', '例如：集 或 【集结束】，可留空')}</Field>
          </>
        )}
        <div class="row end">
          {preview?.merged && (
            <Action {...button} run={() => partition.detect()}>
              重新检测
            </Action>
          )}
          {!preview && !ready && count === 1 && (
            <Action id="studioConfirmEpisodes" {...button} run={() => partition.keepAsOne()}>
              保留为一集
            </Action>
          )}
          <Action
            id="studioSaveEpisodes"
            studio={studio}
            kind="primary"
            disabled={disabled || !preview}
            run={() => partition.confirm()}
          >
            确认分集范围
          </Action>
          <Action {...button} kind="quiet" run={() => partition.close()}>
            收起
          </Action>
        </div>
      </div>
      <p class="hint" role="status">
        {preview ? previewNote(preview) : partition.note}
      </p>
      {preview && <PartList studio={studio} preview={preview} />}
    </div>
  );
}

/** `children`: the adaptation panel. */
export function PartitionSection({ studio, children }: StudioProps & { children?: ComponentChildren }): VNode {
  const { partition } = studio;
  const episode = studio.episode();
  const { count } = episodePartition(episode);
  const summary = partitionSummary(studio.draft(), episode);
  // A recorded split request blocks the button that opens the panel and, passed on to `RulePanel`,
  // the rule and its buttons, so that the division can't be altered while that request is open.
  const unconfirmed = episode?.episodeSplit?.request !== undefined;
  // The button depends on `needsDivision`, but the panel only on `partition.open`. An open panel
  // therefore stays when the episode no longer needs dividing, until the partition itself closes
  // it.
  return (
    <section class="partition">
      <div class="row">
        <h3>{partitionHeading(episode)}</h3>
        <p id="studioPartitionSummary" class="hint one-line number" title={summary}>
          {summary}
        </p>
        {needsDivision(episode) && (
          <Action
            id="studioManualEpisodes"
            studio={studio}
            class="end"
            kind={partition.open ? undefined : 'primary'}
            aria-expanded={partition.open}
            disabled={count === 0 || unconfirmed || !canDivideSafely(episode)}
            run={() => partition.toggle()}
          >
            分集
          </Action>
        )}
      </div>
      {partition.open && <RulePanel studio={studio} unconfirmed={unconfirmed} />}
      {children}
    </section>
  );
}
