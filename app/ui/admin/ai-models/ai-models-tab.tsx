// The tab "AI 模型": the image service and the reasoning models.
import './ai-models.css';
import type { VNode } from 'preact';
import { Tabs } from '../../kit/design/tabs.tsx';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import { createImageService } from './image-service.tsx';
import { createInferenceList } from './inference-list.tsx';

const KINDS = [
  { value: 'image', label: '生图模型' },
  { value: 'inference', label: '推理模型' },
] as const;

export function createAiModelsTab(admin: AdminConsole): ConsoleTab {
  const panels = { image: createImageService(admin), inference: createInferenceList(admin) };
  let modelTab: keyof typeof panels = 'image';

  // Each panel is read from the cloud the first time it is shown; `loadOnce` does nothing once the
  // panel has its data.
  function switchModelTab(next: typeof modelTab): void {
    modelTab = next;
    void panels[modelTab].loadOnce();
    admin.redraw();
  }

  // Both panels stay mounted and the unchosen one is only hidden, so switching tabs doesn't
  // rebuild its form.
  const View = (): VNode => (
    <>
      <Tabs label="模型类型" value={modelTab} choices={KINDS} onChange={switchModelTab} />
      <div class="admin-scroll ai-models" id="ai-models-image" role="tabpanel" hidden={modelTab !== 'image'}>
        <panels.image.View />
      </div>
      <div class="admin-scroll ai-models" id="ai-models-inference" role="tabpanel" hidden={modelTab !== 'inference'}>
        <panels.inference.View />
      </div>
    </>
  );

  return {
    View,
    // A refresh reads the visible panel again; for any other cause the panel itself decides
    // whether a read is needed.
    load: cause => (cause === 'refresh' ? panels[modelTab].reload() : panels[modelTab].chosen()),
    forget() {
      panels.image.forget();
      // A new list starts without rows and unread. The image panel is kept, because it may hold
      // unsaved edits.
      panels.inference = createInferenceList(admin);
    },
  };
}
