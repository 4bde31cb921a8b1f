import type { VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Button, type ButtonProps } from '../../kit/design/button.tsx';

interface FileButtonProps extends ButtonProps {
  /** The name of the file input for screen readers. */
  label: string;
  accept?: string;
  onFile(file: File): void;
  /** Called instead of opening the file dialog. `openChoice` opens the dialog, and throws if the browser refuses. */
  onPress?(openChoice: () => void): unknown;
}

/** A button for choosing one file. The same file can be chosen twice in a row. */
export function FileButton({ label, accept, onFile, onPress = open => open(), ...button }: FileButtonProps): VNode {
  const picker = useRef<HTMLInputElement>(null);
  const chosen = ({ currentTarget }: { currentTarget: HTMLInputElement }) => {
    const file = currentTarget.files?.[0];
    currentTarget.value = '';
    if (file) onFile(file);
  };
  return (
    <>
      <Button {...button} onClick={() => onPress(() => picker.current?.showPicker())} />
      <input type="file" hidden aria-label={label} accept={accept} ref={picker} onChange={chosen} />
    </>
  );
}
