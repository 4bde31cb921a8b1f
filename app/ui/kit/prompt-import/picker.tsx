// Shows the prompts that a file holds and lets the user take exactly one.
import './picker.css';
import type { VNode } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { messageOf } from '../../../rules/failure.ts';
import { PROMPT_FILE_HELP, type PromptCandidate, TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { Button } from '../design/button.tsx';
import { openDialog } from '../design/dialog.tsx';
import { Select } from '../design/select.tsx';
import { readPromptCandidates } from './read.ts';

interface ChosenPrompt {
  name: string;
  content: string;
}

const HEADING = '导入提示词 · 选择一份';

/**
 * Gives the status text and whether the prompt may be used. Blank content and a missing candidate
 * are both unusable. The limit is inclusive: with a limit of 100, 100 characters pass and 101 are
 * refused.
 */
function describe(candidate: PromptCandidate | undefined, limit: number): { text: string; usable: boolean } {
  if (!candidate?.content.trim()) return { text: '未找到文字', usable: false };
  const { source, content } = candidate;
  const usable = content.length <= limit;
  const outcome = usable ? '确认后仅替换本处提示词' : `超过此入口的 ${limit.toLocaleString()} 字上限，请拆分后导入`;
  return { text: `${source} · ${content.length.toLocaleString()} 字；${outcome}`, usable };
}

interface ChooserProps {
  reading: Promise<PromptCandidate[]>;
  limit: number;
  onUse(candidate: PromptCandidate): void;
  onCancel(): void;
}

function Chooser({ reading, limit, onUse, onCancel }: ChooserProps): VNode {
  const [found, setFound] = useState<PromptCandidate[] | null>(null);
  const [failure, setFailure] = useState('');
  const [index, setIndex] = useState(0);
  // `void` makes the effect return undefined, because Preact would take a returned value for a
  // cleanup function.
  useEffect(() => void reading.then(setFound, error => setFailure(messageOf(error, '提示词文件读取失败'))), [reading]);

  // Undefined if the file held no prompts. The status then says that no text was found, and the
  // confirm button stays disabled.
  const candidate = found?.[index];
  const { text, usable } = found ? describe(candidate, limit) : { text: failure || '正在读取和解析文件…', usable: false };
  const waiting = !found && !failure;
  return (
    <>
      <h2>{HEADING}</h2>
      <p class="hint">{PROMPT_FILE_HELP}</p>
      <p role="status" data-refused={(!usable && !waiting) || undefined}>
        {text}
      </p>
      {waiting && <progress class="progress" />}
      {found && candidate && (
        <>
          <Select
            label="文件中的提示词"
            value={String(index)}
            options={found.map(({ name }, at) => ({ value: String(at), label: name }))}
            onChange={value => setIndex(Number(value))}
          />
          <textarea class="input" aria-label="导入提示词预览" readOnly value={candidate.content} />
        </>
      )}
      <div class="actions">
        <Button onClick={onCancel}>取消</Button>
        <Button kind="primary" disabled={!usable} onClick={() => candidate && onUse(candidate)}>
          使用所选提示词
        </Button>
      </div>
    </>
  );
}

/** Lets the user choose one prompt of the file. Gives null if they cancel, and rejects only if `guard` fails when they choose. */
export function choosePromptFile(
  file: File,
  { guard = () => {}, maxCharacters = TEMPLATE_LIMIT }: { guard?: () => void; maxCharacters?: number } = {},
): Promise<ChosenPrompt | null> {
  // A promise settles only once, and the handlers below rely on that: the `resolve(null)` on
  // closing has no effect after a choice or a failed guard.
  return new Promise((resolve, reject) => {
    const closed = new AbortController();
    const reading = readPromptCandidates(file, { signal: closed.signal, maxCharacters }).then(found => {
      closed.signal.throwIfAborted();
      // A guard that fails here doesn't reject the outer promise. `Chooser` shows its message, and
      // the result is null once the user closes the dialog.
      guard();
      return found;
    });
    // `Chooser` handles a failure, but only after it is drawn. An earlier failure would count as an unhandled rejection.
    reading.catch(() => {});
    const use = ({ name, content }: PromptCandidate) => {
      try {
        // The guard runs again because the state it checks may have changed while the user was
        // choosing.
        guard();
        resolve({ name, content });
      } catch (error) {
        reject(error);
      }
      // Must come after the promise is settled. Otherwise `onClose` could give null first, and the
      // choice would be lost.
      dialog.close();
    };
    const dialog = openDialog({
      id: 'promptFilePicker',
      label: HEADING,
      class: 'prompt-picker',
      unsaved: false,
      body: <Chooser reading={reading} limit={maxCharacters} onUse={use} onCancel={() => dialog.close()} />,
      onClose() {
        // Ends a reading that is still in progress, for example by terminating its worker. After a
        // finished reading this changes nothing.
        closed.abort();
        resolve(null);
      },
    });
  });
}
