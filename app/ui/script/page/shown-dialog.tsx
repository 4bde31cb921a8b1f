import { useLayoutEffect, useRef } from 'preact/hooks';
import type { ComponentChildren } from 'preact';
import { type DialogOptions, type OpenDialog, openDialog } from '../../kit/design/dialog.tsx';

interface ShownDialogProps extends Pick<DialogOptions, 'id' | 'label' | 'class' | 'busy' | 'onLeave'> {
  /** Called after Escape or a click beside the dialog, unless `onLeave` handles these. The caller must then stop drawing it. */
  onDismiss(): void;
  /** Called with the dialog's element after every redraw. */
  onDrawn?(element: HTMLDialogElement): void;
  children: ComponentChildren;
}

/** A modal dialog that is open for as long as it is drawn, and follows every redraw of the page. */
export function ShownDialog(props: ShownDialogProps): null {
  const latest = useRef(props);
  latest.current = props;
  const dialog = useRef<OpenDialog | null>(null);

  useLayoutEffect(() => {
    const { id, label, class: classes, children, busy, onLeave } = latest.current;
    const onClose = () => dialog.current && latest.current.onDismiss();
    const opened = openDialog({ id, label, class: classes, busy, unsaved: false, body: children, onLeave, onClose });
    dialog.current = opened;
    return () => {
      dialog.current = null;
      opened.finish();
    };
  }, []);

  useLayoutEffect(() => {
    if (!dialog.current?.open) return;
    dialog.current.update(props.children);
    props.onDrawn?.(dialog.current.element);
  });
  return null;
}
