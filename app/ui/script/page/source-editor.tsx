// The current episode's text, and the two ways in which a file gets there: the chooser and a drop.
import type { VNode } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import { Button } from '../../kit/design/button.tsx';
import { useOwnField } from '../../kit/design/own-field.ts';
import { sourceTexts } from '../studio/views/index.ts';
import { enterSource } from './episode-tools.ts';
import type { PageParts } from './parts.ts';
import { importSourceFile } from './source-import.ts';

/** Show only the beginning at first: the browser needs seconds to lay out a novel, and most users don't read it here. */
const INITIAL_CHARACTERS = 20_000;

const carriesFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') === true;

/** Refuses files that are dropped outside the text field. The browser would open such a file in place of the page. */
export function refuseStrayFiles(): void {
  const refuse = (event: DragEvent) => {
    if (!carriesFiles(event) || event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  };
  window.addEventListener('dragover', refuse);
  window.addEventListener('drop', refuse);
}

export function ImportButton({ parts: { page, studio } }: { parts: PageParts }): VNode {
  const input = useRef<HTMLInputElement>(null);
  const disabled = page.locked() || studio.hasWork();
  const open = () => {
    try {
      page.guard();
      if (!input.current || input.current.disabled) throw new Failure('当前任务或保存尚未结束，请结束后再导入');
      input.current.click();
    } catch (error) {
      page.status(`无法打开文件选择：${messageOf(error)}`, true);
    }
  };
  const chosen = ({ currentTarget }: { currentTarget: HTMLInputElement }) => {
    const file = currentTarget.files?.[0];
    currentTarget.value = '';
    if (file) void importSourceFile(page, studio, file);
  };
  const cancelled = () => page.status('已取消选择文件，原文保持。');
  return (
    <>
      <Button id="novelImport" icon="upload" disabled={disabled} onClick={open}>
        导入网文/剧本
      </Button>
      <input
        id="novelFile"
        ref={input}
        type="file"
        accept=".txt,.md,.markdown,.docx"
        hidden
        disabled={disabled}
        onChange={chosen}
        onCancel={cancelled}
      />
    </>
  );
}

export function SourceEditor({ parts: { page, studio } }: { parts: PageParts }): VNode {
  const texts = sourceTexts(studio);
  const disabled = page.locked() || studio.hasWork() || texts.sourceDisabled;
  const episode = studio.episode();
  const text = episode?.script ?? page.draft?.source ?? '';
  const [wholeFor, setWholeFor] = useState<string | undefined | null>(null);
  // Typing into an empty project makes its first episode. That one keeps the text area, and so the focus.
  const field = useOwnField(episode?.id);
  const shortened = text.length > INITIAL_CHARACTERS && wholeFor !== episode?.id;
  const showWhole = () => setWholeFor(episode?.id);
  const scrolled = ({ currentTarget: area }: { currentTarget: HTMLElement }) => {
    if (shortened && area.scrollTop > area.scrollHeight / 2) showWhole();
  };
  // A counter, not a flag: when the pointer moves onto a child element, its dragenter comes before the field's dragleave.
  const [depth, setDepth] = useState(0);
  useEffect(() => {
    const clear = () => setDepth(0);
    window.addEventListener('blur', clear);
    return () => window.removeEventListener('blur', clear);
  }, []);

  const withFiles = (handle: (data: DataTransfer) => void) => (event: DragEvent) => {
    if (!carriesFiles(event) || !event.dataTransfer) return;
    event.preventDefault();
    handle(event.dataTransfer);
  };
  const drop = ({ files }: DataTransfer) => {
    setDepth(0);
    if (files[0] && files.length === 1) void importSourceFile(page, studio, files[0]);
    else page.status('请一次拖入一个 TXT / Markdown / DOCX 文件', true);
  };
  return (
    <label
      class="field grows novel-source-field"
      data-drop={(depth > 0 && !disabled) || undefined}
      onDragEnter={withFiles(() => setDepth(now => now + 1))}
      onDragLeave={withFiles(() => setDepth(now => Math.max(0, now - 1)))}
      onDragOver={withFiles(data => Object.assign(data, { dropEffect: disabled ? 'none' : 'copy' }))}
      onDrop={withFiles(drop)}
    >
      <span class="row" title={texts.hint}>
        {texts.fieldLabel}
        <span id="novelLength" class="end number">
          {texts.length}
        </span>
      </span>
      <textarea
        key={field.key}
        ref={field.ref}
        id="novelSource"
        class="input"
        aria-label="原文内容"
        placeholder={texts.placeholder}
        spellcheck={false}
        disabled={disabled}
        // An edit of the shown beginning would delete the rest.
        readOnly={shortened}
        value={shortened ? cut(text, INITIAL_CHARACTERS) : text}
        onFocus={showWhole}
        onPointerDown={showWhole}
        onKeyDown={showWhole}
        onScroll={scrolled}
        onInput={event => {
          enterSource(page, studio.episode(), event.currentTarget.value);
          setWholeFor(studio.episode()?.id);
        }}
      />
    </label>
  );
}
