/*
 * Draws the template selector with its list, the prompt preview, and the buttons to upload,
 * discard or save. The TemplateChoice passed in holds the template, its name and the list entries;
 * the component itself keeps just two flags, for the open list and the open preview. User actions
 * go to methods of that choice, except saving, which goes up through onSave. The template library
 * is requested when a choice is first shown and again whenever the list opens.
 */
import type { ComponentChildren, VNode } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { PROMPT_FILE_ACCEPT } from '../../../rules/prompt-files.ts';
import { FileButton } from '../../kit/design/file-button.tsx';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Popover } from '../../kit/design/popover.tsx';
import { DialogHead } from '../assets/parts.tsx';
import { ShownDialog } from '../page/shown-dialog.tsx';
import type { TemplateChoice, TemplateEntry } from './template-choice.ts';

/**
 * Enter and Space are left out because a button already turns them into a click, which opens the
 * list.
 */
const OPENING_KEYS = ['ArrowDown', 'ArrowUp', 'Home', 'End'];
const LIST_WIDTH = 320;

/**
 * The draft's own entries come first. The heading for library templates appears only when there
 * are some, so an empty or unread library leaves no stray title.
 */
function TemplateList({ choice, close }: { choice: TemplateChoice; close(): void }): VNode {
  const { own, library } = choice.entries();
  const option = ({ key, label, selected, choose }: TemplateEntry) => (
    <button
      key={key}
      type="button"
      role="option"
      aria-selected={selected}
      title={label}
      onClick={() => {
        // Closing comes first, so the list goes away even if choosing fails.
        close();
        choose();
      }}
    >
      <span class="one-line">{label}</span>
      {selected && <Icon name="check" />}
    </button>
  );
  return (
    <>
      {own.map(option)}
      {library.length > 0 && <small>我的 Skill 模板</small>}
      {library.map(option)}
    </>
  );
}

interface TemplateAreaProps {
  choice: TemplateChoice;
  disabled: boolean;
  onSave(): void;
  /** The page's model field, which is shown beside the template. */
  modelField: ComponentChildren;
  /** The buttons that start and stop the adaptation. */
  children: ComponentChildren;
}

export function TemplateArea({ choice, disabled, onSave, modelField, children }: TemplateAreaProps): VNode {
  const selector = useRef<HTMLButtonElement>(null);
  const [listed, setListed] = useState(false);
  const [previewed, setPreviewed] = useState(false);
  // Runs on mount and when another choice is passed in. `void` discards the returned value,
  // because an effect may return nothing but a cleanup function.
  useEffect(() => void choice.readLibrary({ again: false }), [choice]);

  const name = choice.name();
  // Without a prompt text there is nothing to preview, so that button is left out. The hint beside
  // the buttons is left empty for the admin template.
  const { source, prompt } = choice.chosen;
  const closeList = () => setListed(false);
  const closePreview = () => setPreviewed(false);
  const openList = () => {
    setListed(true);
    // Not awaited, so the list opens at once with the entries known so far. `again: true` asks for
    // a new read, unlike the effect above.
    void choice.readLibrary({ again: true });
  };
  const openByKey = (event: KeyboardEvent) => {
    // Handles keys only while the list is closed; once it is open, they are left alone here. Other
    // keys, such as Tab, keep their normal effect.
    if (listed || !OPENING_KEYS.includes(event.key)) return;
    // Stops the page from scrolling, which is what these keys would otherwise do.
    event.preventDefault();
    openList();
  };
  // Also clears the note, which may concern the discarded template, and closes the preview, which
  // would otherwise switch to the restored prompt while open.
  const discard = () => {
    choice.reset();
    choice.say('');
    closePreview();
  };
  return (
    <>
      <div class="pair">
        {modelField}
        <div class="field">
          <span>改编提示词</span>
          <button
            id="adaptationTemplate"
            ref={selector}
            type="button"
            class="input choice"
            title={name}
            aria-haspopup="listbox"
            aria-expanded={listed}
            disabled={disabled}
            onClick={listed ? closeList : openList}
            onKeyDown={openByKey}
          >
            <span class="one-line">{name}</span>
            <span class="hint">选择模板</span>
            <Icon name="chevron-down" />
          </button>
          {listed && !disabled && (
            <Popover
              anchor={selector}
              role="listbox"
              label="提示词模板"
              class="template-list"
              width={LIST_WIDTH}
              onClose={closeList}
            >
              <TemplateList choice={choice} close={closeList} />
            </Popover>
          )}
        </div>
      </div>
      <div class="row template-actions">
        {prompt && (
          <Button kind="quiet" size="s" aria-haspopup="dialog" disabled={disabled} onClick={() => setPreviewed(true)}>
            查看提示词
          </Button>
        )}
        <FileButton
          kind="quiet"
          size="s"
          accept={PROMPT_FILE_ACCEPT}
          disabled={disabled}
          onFiles={file => choice.importFile(file)}
        >
          上传提示词
        </FileButton>
        {choice.changed() && (
          <>
            <Button kind="quiet" size="s" disabled={disabled} onClick={discard}>
              取消修改
            </Button>
            <Button size="s" disabled={disabled} onClick={onSave}>
              保存选择
            </Button>
          </>
        )}
        <p class="hint one-line">{source !== 'admin' && '用于本集网文改编，分镜提示词在下一步设置。'}</p>
        {children}
      </div>
      {previewed && (
        <ShownDialog label="改编提示词" class="wide template-preview" onDismiss={closePreview}>
          <DialogHead title="改编提示词" hint={name} closeLabel="关闭提示词预览" onClose={closePreview} />
          <pre>{prompt}</pre>
        </ShownDialog>
      )}
    </>
  );
}
