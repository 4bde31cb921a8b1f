/*
 * Shows a button that opens a hidden file input and hands the one chosen file to the caller.
 */
import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Button, type ButtonProps } from '../../kit/design/button.tsx';

interface FileButtonProps extends Pick<ButtonProps, 'kind' | 'size' | 'icon' | 'disabled' | 'children'> {
  /** Of the file input. */
  id?: string;
  accept: string;
  onFile(file: File): void;
}

/** Opens the file chooser. The same file can be chosen again. */
export function FileButton({ id, accept, onFile, ...button }: FileButtonProps): VNode {
  const input = useRef<HTMLInputElement>(null);
  const chosen = ({ currentTarget: field }: { currentTarget: HTMLInputElement }) => {
    const file = field.files?.[0];
    // Read the file before this line: clearing the value also empties `files`. Without clearing,
    // choosing the same file again would raise no change event.
    field.value = '';
    if (file) onFile(file);
  };
  return (
    <>
      <Button {...button} onClick={() => input.current?.click()} />
      <input ref={input} id={id} type="file" accept={accept} disabled={button.disabled} hidden onChange={chosen} />
    </>
  );
}
