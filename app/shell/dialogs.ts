/*
 * Shows message boxes and file choosers by running a program of the system, and picks the set of
 * dialogs that fits the platform and the installed tools. A dialog's options become command-line
 * arguments on Linux, or data for a PowerShell or AppleScript script on Windows and macOS. The
 * answer comes back as exit code and printed output: a message box resolves to the index of a
 * button, a chooser to a path or to an empty string. No state is kept between dialogs.
 */
import { dirname, join } from 'node:path';
import { appleScript, type Ended, onPath, powerShell, runProgram } from './programs.ts';
import type { FileFilter, MessageBox, NativeDialogs } from './types.ts';

type Box = Required<MessageBox>;

/**
 * The order of the spread matters: values in `box` replace the defaults, and `buttons` comes last
 * so that an explicit `undefined` can't remove the default button. Without a `cancelId` the last
 * button counts as cancel: index 2 of three buttons, index 0 of one.
 */
const complete = (box: MessageBox): Box => {
  const buttons = box.buttons ?? ['确定'];
  return { type: 'info', title: 'DaveduAI', detail: '', defaultId: 0, cancelId: buttons.length - 1, ...box, buttons };
};
const textOf = ({ message, detail }: Box) => (detail ? `${message}\n\n${detail}` : message);

/** The path that a file chooser printed; empty when the user closed it. */
const path = ({ code, output }: Ended): string => (code === 0 ? output.replace(/\r?\n$/, '') : '');

const zenity: NativeDialogs = {
  async message(options) {
    const box = complete(options);
    // `--switch` removes zenity's own OK and Cancel, so that only the extra buttons remain. With a
    // single button, a question is shown as `--info`, because zenity's question dialog would bring
    // a second button.
    const kind =
      box.buttons.length > 1 ? ['--question', '--switch'] : [{ question: '--info' }[box.type as string] ?? `--${box.type}`];
    const buttons =
      box.buttons.length > 1 ? box.buttons.map(label => `--extra-button=${label}`) : [`--ok-label=${box.buttons[0]}`];
    const { output } = await runProgram('zenity', [
      ...kind,
      `--title=${box.title}`,
      '--no-markup',
      '--width=420',
      `--text=${textOf(box)}`,
      ...buttons,
    ]);
    // Zenity prints the label of the extra button that was pressed, so labels must differ: of two
    // equal ones, the first index is returned. Closing the dialog, or pressing the only OK button,
    // prints no label; `indexOf` then gives -1 and the answer is `cancelId`.
    const pressed = box.buttons.indexOf(output.trim());
    return pressed < 0 ? box.cancelId : pressed;
  },
  // A trailing separator means "inside this folder".
  chooseFolder: async ({ title, startIn }) =>
    path(
      await runProgram('zenity', [
        '--file-selection',
        '--directory',
        `--title=${title}`,
        ...(startIn ? [`--filename=${join(startIn, '/')}`] : []),
      ]),
    ),
  chooseFile: async ({ title, startIn, filter }) =>
    path(
      await runProgram('zenity', [
        '--file-selection',
        `--title=${title}`,
        ...(startIn ? [`--filename=${join(startIn, '/')}`] : []),
        ...zenityFilter(filter),
      ]),
    ),
  saveFile: async ({ title, path: proposed, filter }) =>
    path(
      await runProgram('zenity', [
        '--file-selection',
        '--save',
        '--confirm-overwrite',
        `--title=${title}`,
        `--filename=${proposed}`,
        ...zenityFilter(filter),
      ]),
    ),
};
const patterns = (filter: FileFilter) => filter.extensions.map(extension => `*.${extension}`).join(' ');
/**
 * A filter named Video with mp4 and mov becomes `--file-filter=Video | *.mp4 *.mov`. The result is
 * an array, so that spreading it adds no argument at all when there is no filter.
 */
const zenityFilter = (filter?: FileFilter) => (filter ? [`--file-filter=${filter.name} | ${patterns(filter)}`] : []);

const kdialog: NativeDialogs = {
  async message(options) {
    const box = complete(options);
    const title = ['--title', box.title];
    if (box.buttons.length === 1) {
      const kind = { info: '--msgbox', question: '--msgbox', warning: '--sorry', error: '--error' }[box.type];
      await runProgram('kdialog', [...title, kind, textOf(box)]);
      return 0;
    }
    // kdialog has three buttons at most. Enter presses the first one, and closing the dialog counts as the last one.
    const order = box.buttons.map((_label, index) => index).filter(index => index !== box.cancelId);
    // With the buttons Save, Discard, Cancel and `cancelId` 2, `order` is [0, 1]: yes is Save, no
    // is Discard, and Cancel gets the third label. With two buttons `order` has one entry, so the
    // no button takes the cancel label.
    const labels = ['--yes-label', box.buttons[order[0] ?? 0] ?? '', '--no-label', box.buttons[order[1] ?? box.cancelId] ?? ''];
    const more = order.length > 1 ? ['--cancel-label', box.buttons[box.cancelId] ?? ''] : [];
    const { code } = await runProgram('kdialog', [
      ...title,
      order.length > 1 ? '--yesnocancel' : '--yesno',
      textOf(box),
      ...labels,
      ...more,
    ]);
    // Exit code 0 means yes and 1 means no, which are positions in `order`, not in `buttons`. A
    // code without an entry there, or no code at all, gives `cancelId`.
    return order[code ?? -1] ?? box.cancelId;
  },
  chooseFolder: async ({ title, startIn }) =>
    path(await runProgram('kdialog', ['--title', title, '--getexistingdirectory', startIn || '.'])),
  // The start folder is a positional argument. The `.` holds its place when none is given;
  // otherwise kdialog would take the filter for the folder.
  chooseFile: async ({ title, startIn, filter }) =>
    path(
      await runProgram('kdialog', [
        '--title',
        title,
        '--getopenfilename',
        startIn || '.',
        ...(filter ? [`${filter.name} (${patterns(filter)})`] : []),
      ]),
    ),
  saveFile: async ({ title, path: proposed, filter }) =>
    path(
      await runProgram('kdialog', [
        '--title',
        title,
        '--getsavefilename',
        proposed,
        ...(filter ? [`${filter.name} (${patterns(filter)})`] : []),
      ]),
    ),
};

/** PowerShell starts with a hidden console, and then Windows hides the first window, too. So the first window is an empty one. */
const LOAD_FORMS = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing; [Windows.Forms.Application]::EnableVisualStyles();
  $first = New-Object Windows.Forms.Form -Property @{Opacity = 0}; $first.Show(); $first.Hide();`;
/** Choosers open behind other windows unless a topmost one owns them. */
const OWNER = '$owner = New-Object Windows.Forms.Form -Property @{TopMost = $true};';
/**
 * Only `type` is put into the script text; title, folder, name and filter are read from `$in`, so
 * quotes in them can't break the script. Empty fields are skipped. A closed dialog writes no
 * answer, which `path` turns into an empty string.
 */
const fileDialog = (type: string) =>
  `${LOAD_FORMS}${OWNER}$d = New-Object Windows.Forms.${type}; $d.Title = $in.title; if ($in.folder) { $d.InitialDirectory = $in.folder }; if ($in.name) { $d.FileName = $in.name };
  if ($in.filter) { $d.Filter = $in.filter }; if ($d.ShowDialog($owner) -eq 'OK') { Write-Answer $d.FileName }`;
/**
 * Windows wants the name and the patterns apart, as in `Video|*.mp4;*.mov`. Only the patterns have
 * their spaces replaced, so the name may contain some.
 */
const windowsFilter = (filter?: FileFilter) => (filter ? `${filter.name}|${patterns(filter).replaceAll(' ', ';')}` : '');

const windows: NativeDialogs = {
  async message(options) {
    const box = complete(options);
    // The answer starts as `cancelId`, so closing the window without a button returns that. Each
    // button carries its index in `Tag`, and the click handler needs the `$script:` scope, since a
    // plain assignment would stay local to the handler.
    const script = `${LOAD_FORMS}
      $f = New-Object Windows.Forms.Form -Property @{Text = $in.title; TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'; MinimizeBox = $false; MaximizeBox = $false; AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; Padding = 16; Font = [Drawing.SystemFonts]::MessageBoxFont};
      $all = New-Object Windows.Forms.TableLayoutPanel -Property @{AutoSize = $true; ColumnCount = 1};
      $all.Controls.Add((New-Object Windows.Forms.Label -Property @{Text = $in.text; AutoSize = $true; MaximumSize = '420,0'; Margin = '0,0,0,20'}));
      $row = New-Object Windows.Forms.FlowLayoutPanel -Property @{AutoSize = $true; Anchor = 'Right'};
      $script:answer = $in.cancelId; $i = 0;
      foreach ($label in $in.buttons) { $b = New-Object Windows.Forms.Button -Property @{Text = $label; AutoSize = $true; Tag = $i}; $b.Add_Click({ $script:answer = $this.Tag; $f.Close() }); $row.Controls.Add($b); if ($i -eq $in.defaultId) { $f.AcceptButton = $b }; $i++ };
      $all.Controls.Add($row); $f.Controls.Add($all); [void]$f.ShowDialog(); Write-Answer $script:answer`;
    const { code, output } = await powerShell(script, { ...box, text: textOf(box) });
    // Without this check, a failed script with empty output would count as a press of the first
    // button, because `Number('')` is 0.
    if (code !== 0) throw new Error('系统对话框无法打开');
    return Number(output);
  },
  chooseFolder: async ({ title, startIn }) =>
    path(
      await powerShell(
        `${LOAD_FORMS}${OWNER}$d = New-Object Windows.Forms.FolderBrowserDialog -Property @{Description = $in.title; ShowNewFolderButton = $true}; if ($in.folder) { $d.SelectedPath = $in.folder }; if ($d.ShowDialog($owner) -eq 'OK') { Write-Answer $d.SelectedPath }`,
        { title, folder: startIn },
      ),
    ),
  chooseFile: async ({ title, startIn, filter }) =>
    path(await powerShell(fileDialog('OpenFileDialog'), { title, folder: startIn, filter: windowsFilter(filter) })),
  saveFile: async ({ title, path: proposed, filter }) =>
    path(
      await powerShell(fileDialog('SaveFileDialog'), {
        title,
        folder: dirname(proposed),
        name: proposed.split(/[\\/]/).pop(),
        filter: windowsFilter(filter),
      }),
    ),
};

/** Every macOS dialog script begins with this. If the user closes a file or folder chooser, its script ends with an error. */
const APP = 'const app = Application.currentApplication(); app.includeStandardAdditions = true; app.activate();';
/**
 * Expects the folder under the key `startIn` in the script's data, which is why `saveFile` below
 * passes its folder under that name.
 */
const START_FOLDER = 'const at = data.startIn ? { defaultLocation: Path(data.startIn) } : {};';
const macOs: NativeDialogs = {
  async message(options) {
    const box = complete(options);
    // AppleScript counts buttons from 1, so `defaultId` 0 becomes 1. The alert returns a label,
    // which is turned back into an index; an error from the alert counts as `cancelId`.
    const script = `${APP} const icon = { error: 'stop', warning: 'caution' }[data.type] || 'note';
      try { const { buttonReturned } = app.displayAlert(data.message, { message: data.detail, as: data.type === 'error' ? 'critical' : 'informational',
        buttons: data.buttons, defaultButton: data.defaultId + 1 }); return data.buttons.indexOf(buttonReturned); } catch (error) { return data.cancelId; }`;
    const { code, output } = await appleScript(script, box);
    if (code !== 0) throw new Error('系统对话框无法打开');
    return Number(output);
  },
  chooseFolder: async options =>
    path(
      await appleScript(`${APP}${START_FOLDER} return app.chooseFolder({ withPrompt: data.title, ...at }).toString();`, options),
    ),
  chooseFile: async options =>
    path(
      await appleScript(
        `${APP}${START_FOLDER} return app.chooseFile({ withPrompt: data.title, ...(data.filter && { ofType: data.filter.extensions }), ...at }).toString();`,
        options,
      ),
    ),
  // The proposed path is split into folder and name, because the chooser takes them separately.
  // The filter isn't used: `chooseFileName` has no option for file types.
  saveFile: async ({ title, path: proposed }) =>
    path(
      await appleScript(
        `${APP}${START_FOLDER} return app.chooseFileName({ withPrompt: data.title, defaultName: data.name, ...at }).toString();`,
        {
          title,
          name: proposed.split('/').pop(),
          startIn: dirname(proposed),
        },
      ),
    ),
};

const missing = async (): Promise<never> => {
  throw new Error('系统缺少对话框程序，请安装 zenity 或 kdialog。');
};
/**
 * The error appears when a dialog is first wanted, not when `nativeDialogs` is called, so a
 * program without either tool can still start.
 */
const none: NativeDialogs = { message: missing, chooseFolder: missing, chooseFile: missing, saveFile: missing };

export function nativeDialogs(): NativeDialogs {
  if (process.platform === 'win32') return windows;
  if (process.platform === 'darwin') return macOs;
  const onKde = /kde/i.test(process.env['XDG_CURRENT_DESKTOP'] ?? '');
  // KDE gets kdialog if it is installed; other desktops get it only when zenity is missing. So
  // GNOME with both tools uses zenity, and KDE with only zenity uses zenity, too.
  if (onPath('kdialog') && (onKde || !onPath('zenity'))) return kdialog;
  return onPath('zenity') ? zenity : none;
}
