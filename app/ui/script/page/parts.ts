// Builds the page's features and hands each what it needs.
import { createStudioAdaptation } from '../adaptation/panel.ts';
import { createAssetPanels } from '../assets/index.tsx';
import { createStudioSegmentRepair } from '../manual-split/repair.tsx';
import { createManualSplitter } from '../manual-split/splitter.tsx';
import { createTemplateShotImport } from '../manual-split/template.tsx';
import type { StudioController, StudioHost } from '../studio/contract.ts';
import { createScriptStudio } from '../studio/studio.ts';
import { createProjectWorkbench } from '../workbench/workbench.ts';
import { createModels } from './models.ts';
import { ScriptPage } from './page.ts';
import { createProjectText } from './project-text.ts';
import { studioRequest } from './request.ts';
import { createWholeDraft } from './whole-draft.ts';

/** What the page's own views are drawn from. */
export type PageParts = ReturnType<typeof createPageParts>;

/**
 * The parts refer to each other, so the order matters. The page comes first, and its listeners
 * name `controller` and `projectText`, which are set further down. They must not be called before
 * then, or they would throw; `draw` is put off by `render` anyway.
 */
export function createPageParts(projectId: string, draw: () => void) {
  const page: ScriptPage = new ScriptPage(projectId, {
    draw,
    status: (text, error) => controller.showStatus(text, error),
    saved: () => projectText.follow(),
  });
  const projectText = createProjectText(page);
  const request = studioRequest(page);
  const models = createModels(page, request, (): StudioController => controller);
  // What the studio may use of the page. `owner`, `draft` and `active` are functions, because
  // their values change after the studio is built. The page's methods can be passed without the
  // page, because they are arrow functions bound to it.
  const host: StudioHost = {
    projectId,
    owner: () => page.owner,
    draft: () => page.draft,
    active: () => !page.dead,
    locked: page.locked,
    guard: page.guard,
    edit: page.edit,
    type: page.type,
    save: page.save,
    flush: page.flush,
    render: page.render,
    status: page.status,
    retract: page.retract,
    download: page.download,
    busy: page.setBusy,
    request,
    models: models.load,
    preflight: models.preflight,
  };
  const studio = createScriptStudio(host, {
    assets: createAssetPanels,
    adaptation: createStudioAdaptation,
    manual: createManualSplitter,
    template: createTemplateShotImport,
    repair: createStudioSegmentRepair,
    workbench: createProjectWorkbench,
  });
  // Gives the studio an explicit type under a second name, which the functions above use to reach
  // it once it exists.
  const controller: StudioController = studio;
  return { page, models, studio, projectText, wholeDraft: createWholeDraft(page, models) };
}
