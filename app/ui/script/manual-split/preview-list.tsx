/*
 * Draws found shots as a numbered list of folds, and a status line that is announced to screen
 * readers. The list knows nothing about the shots: the caller's entry function turns each one into
 * a title, hint and text. Only the first PREVIEW_SHOTS are drawn, and the caller's array stays
 * whole for saving.
 */
import './manual-split.css';
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Fold } from '../assets/parts.tsx';
import { PREVIEW_SHOTS, type StatusLine } from './manual-form.ts';

interface Entry {
  title: string;
  /** Shown after the title. */
  hint?: string;
  text: string;
}

/** A shot may be a whole chapter, so its text is drawn only once it has been opened. */
function PreviewEntry({ number, title, hint, text }: Entry & { number: number }): VNode {
  // Never goes back to false, so closing a fold keeps its text in place.
  const [opened, setOpened] = useState(false);
  return (
    <Fold title={`${number}. ${title}`} hint={hint} onToggle={() => setOpened(true)}>
      {opened && <p>{text}</p>}
    </Fold>
  );
}

export function PreviewList<Shot>({ id, shots, entry }: { id: string; shots: readonly Shot[]; entry(shot: Shot): Entry }): VNode {
  return (
    <div id={id} class="split-preview">
      {shots.slice(0, PREVIEW_SHOTS).map((shot, index) => (
        <PreviewEntry key={index} number={index + 1} {...entry(shot)} />
      ))}
    </div>
  );
}

export const SplitStatus = ({ id, status }: { id: string; status: StatusLine }): VNode => (
  <p id={id} class={status.error ? 'hint is-error' : 'hint'} role="status" aria-live="polite">
    {status.text}
  </p>
);
