import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Button, type ButtonProps } from './button.tsx';

interface FileButtonProps extends Omit<ButtonProps, 'onClick'> {
  /** The id of the hidden file input. */
  fieldId?: string;
  accept: string;
  multiple?: boolean;
  /** Called before the file chooser opens. */
  onOpen?(): void;
  onFiles(first: File, all: File[]): void;
}

/** A button that opens the file chooser. The same file can be chosen twice in a row. */
export function FileButton({ fieldId, accept, multiple, onOpen, onFiles, ...button }: FileButtonProps): VNode {
  const field = useRef<HTMLInputElement>(null);
  const open = () => {
    onOpen?.();
    field.current?.click();
  };
  const chosen = ({ currentTarget }: { currentTarget: HTMLInputElement }) => {
    const files = [...(currentTarget.files ?? [])];
    currentTarget.value = '';
    if (files[0]) onFiles(files[0], files);
  };
  const { disabled } = button;
  return (
    <>
      <Button {...button} onClick={open} />
      <input ref={field} id={fieldId} type="file" hidden {...{ accept, multiple, disabled }} onChange={chosen} />
    </>
  );
}
