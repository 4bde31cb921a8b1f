// The left half of the picture dialog: the prompt of an asset, and what the script says about this asset.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Field } from '../../../kit/design/field.tsx';
import type { CharacterRole, NovelScriptDraft, StudioAsset } from '../../core/types.ts';
import { Choice } from '../../studio/views/choice.tsx';
import { extractionLabel } from '../extraction/core.ts';
import type { AssetHost } from '../host.ts';
import { Fold, GENDER_OPTIONS, ROLE_OPTIONS } from '../parts.tsx';
import { studioAssetImageBody } from './prompts.ts';

/**
 * `asset` is changed in place, so it has to be the object that belongs to the draft and not a
 * copy.
 */
interface EditorProps {
  draft: NovelScriptDraft;
  asset: StudioAsset;
  disabled: boolean;
  /**
   * Choices from a list go through `edit`, typed text through `type`. Both get a callback that
   * makes the change, so the host controls when it is applied.
   */
  host: Pick<AssetHost, 'edit' | 'type'>;
}

/**
 * Shows the evidence by episode. An episode that refers to the asset without any quotes is shown
 * as linked by hand. The asset's own evidence is only a fallback for when no episode refers to it,
 * and an asset added by hand shows a fixed note instead.
 */
function evidenceText(draft: NovelScriptDraft, asset: StudioAsset): string {
  const appearances = draft.episodes.flatMap(({ title, assetRefs }) => {
    const ref = assetRefs?.find(({ assetId }) => assetId === asset.id);
    return ref ? [`${title}：\n${ref.evidence.join('\n') || '手动关联出场'}`] : [];
  });
  return appearances.join('\n\n') || (asset.manual ? '手动添加的资产' : asset.evidence.join('\n'));
}

/**
 * The prompt is read from the asset only when the component is mounted. To show another asset, the
 * caller has to mount the editor anew, for example with a different `key`, or the old text would
 * stay in the field.
 */
export function AssetEditor({ draft, asset, disabled, host }: EditorProps): VNode {
  // Keep the typed text here. The prompt that is read back from the asset is trimmed and may have an addition, so the text would
  // change while the user types.
  const [prompt, setPrompt] = useState(() => studioAssetImageBody(draft, asset));
  // Merges the fields into the asset itself, so fields that aren't given keep their values.
  const type = (fields: Partial<StudioAsset>) => host.type(() => Object.assign(asset, fields));
  // Updates both copies of the prompt: the local one keeps the field exactly as typed, and the
  // asset's is the one that gets saved. `promptEdited` marks the text as the user's own.
  const typePrompt = (text: string) => {
    setPrompt(text);
    type({ prompt: text, promptEdited: true });
  };
  // The reason explains the previous role, so it is deleted together with it and its hint
  // disappears. `roleEdited` records that the user made this choice.
  const chooseRole = (role: CharacterRole) =>
    host.edit(() => {
      Object.assign(asset, { role, roleEdited: true });
      delete asset.roleReason;
    });
  // The label is used in the prompt's heading and in the hint about the requirements for this
  // kind.
  const kind = extractionLabel(asset.kind);
  return (
    <div class="asset-editor">
      <label class="field grows">
        <span>{kind}资产图提示词</span>
        <textarea
          class="input"
          maxLength={12_000}
          value={prompt}
          disabled={disabled}
          onInput={event => typePrompt(event.currentTarget.value)}
        />
      </label>
      <p class="hint">
        {draft.assetImagePrompts?.[asset.kind]
          ? `生图时同时使用已设置的${kind}分类要求。`
          : '通用画风与分类要求在第一步“画风设置”中选择。'}
      </p>
      <Fold title="剧本依据与设计补充">
        <div class="asset-facts">
          {asset.kind === 'character' && (
            <div class="triple">
              <Field label="角色定位">
                <Choice
                  label="角色定位"
                  value={asset.role ?? ''}
                  options={ROLE_OPTIONS}
                  disabled={disabled}
                  onChange={chooseRole}
                />
              </Field>
              <Field label="性别">
                <Choice
                  label="性别"
                  value={asset.gender ?? ''}
                  options={GENDER_OPTIONS}
                  disabled={disabled}
                  onChange={gender => host.edit(() => Object.assign(asset, { gender }))}
                />
              </Field>
              <Field label="年龄设定">
                <input
                  class="input"
                  maxLength={80}
                  placeholder="例如：少年、约二十岁"
                  value={asset.age ?? ''}
                  disabled={disabled}
                  onInput={event => type({ age: event.currentTarget.value })}
                />
              </Field>
            </div>
          )}
          {asset.roleReason && <p class="hint">定位依据：{asset.roleReason}</p>}
          <Field label="剧本描述">
            <textarea
              class="input"
              rows={2}
              maxLength={1400}
              value={asset.description}
              disabled={disabled}
              onInput={event => type({ description: event.currentTarget.value })}
            />
          </Field>
          <p class="hint">{evidenceText(draft, asset)}</p>
          {asset.design && (
            <div class="field">
              <span>设计补充</span>
              <p>{asset.design.notes}</p>
            </div>
          )}
        </div>
      </Fold>
    </div>
  );
}
