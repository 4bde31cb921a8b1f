/*
 * Shows a text in a wide dialog, where it can be read but not edited, and returns the dialog to
 * the caller, who can then control it further.
 */
import { DialogClose, type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import './dialogs.css';

interface TextDialog {
  id: string;
  title: string;
  titleId?: string;
  /** One line below the title. */
  name?: string;
  closeLabel: string;
  text: string;
}

export function openTextDialog({ id, title, titleId, name, closeLabel, text }: TextDialog): OpenDialog {
  // The close handler may name `dialog` inside its own initializer, since it runs only on a later
  // press.
  const dialog = openDialog({
    id,
    class: 'wide studio-dialog',
    label: title,
    unsaved: false,
    body: (
      <>
        <header>
          <h2 id={titleId}>{title}</h2>
          {name && <p class="hint">{name}</p>}
          <DialogClose label={closeLabel} onPress={() => dialog.close()} />
        </header>
        <div class="content">
          <pre>{text}</pre>
        </div>
      </>
    ),
  });
  return dialog;
}
