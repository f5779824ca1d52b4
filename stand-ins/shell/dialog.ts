import { execFile } from 'node:child_process';
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
} from 'electron';
import { BrowserWindowStandIn } from './browser-window.ts';
import { commandLine } from './command-line.ts';

type Shown<Options> = [window: unknown, options: Options] | [options: Options];

/** Boxes appear in the window itself, so that they can be answered without a desktop as well. */
export const dialog = {
  /** Often shown when there is no window, so it goes to the terminal and to the desktop. */
  showErrorBox(title: string, text: string) {
    console.error(`${title}\n${text}`);
    if (hasDesktop())
      execFile(
        'zenity',
        ['--error', `--title=${title}`, `--text=${text}`, '--no-markup'],
        () => {},
      );
  },

  async showMessageBox(...values: Shown<MessageBoxOptions>): Promise<MessageBoxReturnValue> {
    const { options, window } = shown(values);
    const { message, detail = '', buttons = ['OK'], defaultId = 0, cancelId = 0 } = options;
    const question = { kind: 'box' as const, message, detail, buttons, defaultId };
    const choice = await window?.webContents.ask(question);
    return { response: choice?.index ?? cancelId, checkboxChecked: false };
  },

  /** Chooses one folder: in the desktop's own box, else by its path. */
  async showOpenDialog(...values: Shown<OpenDialogOptions>): Promise<OpenDialogReturnValue> {
    const { options, window } = shown(values);
    const path = (await desktopFolder(options)) ?? (await typedFolder(options, window));
    return { canceled: !path, filePaths: path ? [path] : [] };
  },
} satisfies Record<
  keyof Pick<Dialog, 'showErrorBox' | 'showMessageBox' | 'showOpenDialog'>,
  unknown
>;

function shown<Options>(values: Shown<Options>) {
  const [first] = values;
  return {
    options: values[values.length - 1] as Options,
    window: first instanceof BrowserWindowStandIn ? first : BrowserWindowStandIn.getAllWindows()[0],
  };
}

const hasDesktop = () =>
  !commandLine.hasSwitch('headless') && Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** The empty text when the person chose none; nothing when the desktop has no such box. */
function desktopFolder({ title = '', defaultPath = '' }: OpenDialogOptions) {
  if (!hasDesktop()) return;
  const start = defaultPath ? [`--filename=${defaultPath}/`] : [];
  const command = ['--file-selection', '--directory', `--title=${title}`, ...start];
  return new Promise<string | undefined>((resolve) => {
    execFile('zenity', command, (error, text) =>
      resolve(error?.code === 'ENOENT' ? undefined : text.replace(/\n$/, '')),
    );
  });
}

async function typedFolder(
  { title, message, buttonLabel = 'Open', defaultPath = '' }: OpenDialogOptions,
  window: BrowserWindowStandIn | undefined,
) {
  const choice = await window?.webContents.ask({
    kind: 'box',
    message: title ?? message ?? 'Open a folder',
    detail: 'Path of the folder:',
    buttons: ['Cancel', buttonLabel],
    defaultId: 1,
    text: defaultPath,
  });
  return choice?.index === 1 ? choice.text?.trim() : undefined;
}
