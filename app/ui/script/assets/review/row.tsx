// One candidate of an extraction: what was found, and what the user does with it.
import type { VNode } from 'preact';
import { ROLE_LABELS } from '../../../../rules/script/character-role.ts';
import { Icon } from '../../../kit/design/icon.tsx';
import { assetLabel } from '../../core/catalog.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { extractionLabel } from '../extraction/core.ts';
import { type ReviewRow, VERSION_CHOICE } from './rules.ts';

/**
 * The row keeps no state of its own: the selection, the choice and the version name come from the
 * caller, and each edit goes back through a callback.
 */
interface RowProps {
  row: ReviewRow;
  selected: boolean;
  versionName: string;
  disabled: boolean;
  onSelect(selected: boolean): void;
  onChoose(choice: string): void;
  onName(name: string): void;
}

/**
 * The first case that applies wins, so the order matters. A row from the catalog sets update
 * whenever it has a role to fill in, so roleUpdate must be tested first, or its text would never
 * show. A selected update with three matches reads 合并 3 项 · 已选.
 */
function stateText({ matches, choice, stateChange, roleUpdate, update, added }: ReviewRow, selected: boolean): string {
  const mark = selected ? ' · 已选' : '';
  if (roleUpdate) return `补全角色定位${mark}`;
  if (update) return (matches.length > 1 ? `合并 ${matches.length} 项` : '更新描述') + mark;
  // Once the user picks an option, choice is no longer empty and the warning gives way to the
  // cases below.
  if (stateChange && !choice) return '造型／状态需核对';
  if (added) return '本章已关联';
  if (matches.some(match => match.id === choice)) return `复用已有版本${mark}`;
  return selected ? '已选' : '点击选择';
}

/**
 * Two matches give six options: the empty one, reuse and new version for each match, and one for a
 * new asset. That last value is identity as soon as there is a match, because versionFor refuses
 * new for an asset with matches.
 */
const versionOptions = ({ matches, stateChange }: ReviewRow) => [
  { value: '', label: stateChange ? '原文出现新造型／状态，请核对版本' : '请选择版本' },
  ...matches.flatMap(match => [
    { value: match.id, label: `复用：${assetLabel(match)}` },
    { value: VERSION_CHOICE + match.id, label: `在「${assetLabel(match)}」下新建版本` },
  ]),
  matches.length ? { value: 'identity', label: '新建独立资产（不同身份）' } : { value: 'new', label: '新建资产' },
];

/**
 * An added row locks both the button and the version choice. The name field appears only while the
 * choice starts with the version prefix.
 */
export function CandidateRow({ row, selected, versionName, disabled, onSelect, onChoose, onName }: RowProps): VNode {
  const { asset, matches, choice, added } = row;
  const role = asset.kind === 'character' && asset.role ? ` · ${ROLE_LABELS[asset.role]}` : '';
  const description = asset.design?.prompt || asset.description || '暂无描述';
  // Without matches this is an empty string, which hides the paragraph about existing versions.
  const known = matches.map(match => `${assetLabel(match)}：${match.description || match.prompt}`).join('；');
  return (
    <li class="review-row">
      <button
        type="button"
        class="candidate"
        aria-pressed={added || selected}
        aria-label={`${added ? '已添加' : '选择'} ${asset.name}`}
        disabled={disabled || added}
        onClick={() => onSelect(!selected)}
      >
        <span class="tick">
          <Icon name="check" />
        </span>
        <span class="row">
          <b class="one-line">{asset.name}</b>
          <span class="hint">{extractionLabel(asset.kind) + role}</span>
          <span class={choice ? 'hint end' : 'badge yours end'}>{stateText(row, selected)}</span>
        </span>
        <span class="excerpt" title={description}>
          {description}
        </span>
        {asset.roleReason && <span class="hint excerpt">定位依据：{asset.roleReason}</span>}
      </button>
      <div class="decision">
        <Choice
          label={`${asset.name}的资产版本`}
          value={choice}
          options={versionOptions(row)}
          disabled={disabled || added}
          onChange={onChoose}
        />
        {choice.startsWith(VERSION_CHOICE) && (
          <input
            class="input"
            maxLength={80}
            placeholder="版本名称，如红衣、雨夜受伤"
            aria-label={`${asset.name}的新版本名称`}
            value={versionName}
            disabled={disabled}
            onInput={event => onName(event.currentTarget.value)}
          />
        )}
        {known && (
          <p class="hint excerpt" title={known}>
            已有版本：{known}
          </p>
        )}
      </div>
    </li>
  );
}
