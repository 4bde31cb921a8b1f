/*
 * Draws the model list with its refresh button, from the state that `createModels` keeps. Both
 * controls are disabled while the page is locked, models load or the studio has work.
 */
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { ModelSelect } from '../../kit/design/model-select.tsx';
import { sourceTexts } from '../studio/views/index.ts';
import type { PageParts } from './parts.ts';

/** Chooses the reasoning model of the current step. */
export function ModelField({ parts: { page, models, studio } }: { parts: PageParts }): VNode {
  const label = sourceTexts(studio).modelLabel;
  const blocked = page.locked() || models.loading() || studio.hasWork();
  // An adaptation that already has a request keeps its model: the list is disabled, but refreshing
  // stays possible.
  const requested = studio.task() === 'adapt' && Boolean(studio.episode()?.adaptation?.request);
  return (
    <div class="field model-field">
      <span>{label}</span>
      <div class="row">
        <ModelSelect
          id="novelModel"
          label={label}
          {...models.options()}
          disabled={blocked || !models.isRead() || requested}
          onChange={models.choose}
        />
        <Button id="novelModels" kind="quiet" size="s" disabled={blocked} onClick={models.load}>
          刷新
        </Button>
      </div>
    </div>
  );
}
