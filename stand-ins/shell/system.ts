import { execFile, execFileSync, spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { Clipboard, Dialog, MessageBoxOptions, OpenDialogOptions, Shell } from 'electron';

/** Runs one of the desktop's own programs; its exit code is the answer, and a missing program says no. */
const ask = (program: string, args: string[]) =>
  new Promise<{ code: number; text: string }>((resolve) => {
    execFile(program, args, (error, text) => {
      const code = typeof error?.code === 'number' ? error.code : error ? -1 : 0;
      resolve({ code, text: text.trim() });
    });
  });

async function openOutside(what: string) {
  const program = process.env.TRELLANE_OPEN_WITH || 'xdg-open';
  const child = spawn(program, [what], { stdio: 'ignore', detached: true });
  child.unref();
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', () => reject(new Error(`${program} could not be started.`)));
  });
}

export const shell: Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'> = {
  openExternal: openOutside,
  openPath: (path) =>
    openOutside(path).then(
      () => '',
      (error: Error) => error.message,
    ),
  showItemInFolder: (path) => void openOutside(dirname(path)).catch(() => {}),
};

let clipboardText = '';

/** The desktop's clipboard; without one the app still has its own. */
export const clipboard: Pick<Clipboard, 'writeText' | 'readText'> = {
  async writeText(text: string) {
    clipboardText = text;
    const child = spawn('xclip', ['-selection', 'clipboard'], {
      // The program stays to hand the text out; with an open output this process would wait for it.
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    child.on('error', () => {});
    child.stdin.on('error', () => {});
    child.stdin.end(text);
  },
  async readText() {
    try {
      return execFileSync('xclip', ['-selection', 'clipboard', '-o'], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
      });
    } catch {
      return clipboardText;
    }
  },
};

type Shown<Options> = [window: unknown, options: Options] | [options: Options];
const optionsOf = <Options>(values: Shown<Options>) => values[values.length - 1] as Options;

export const dialog = {
  showErrorBox(title: string, text: string) {
    console.error(`${title}\n${text}`);
    void ask('zenity', ['--error', `--title=${title}`, `--text=${text}`, '--no-markup']);
  },
  /** Two buttons at the most; a box that cannot be shown or is dismissed answers its cancel button. */
  async showMessageBox(...values: Shown<MessageBoxOptions>) {
    const { message, buttons = ['OK'], cancelId = 0 } = optionsOf(values);
    const other = buttons.findIndex((_, index) => index !== cancelId);
    const labels = [`--cancel-label=${buttons[cancelId]}`, `--ok-label=${buttons[other] ?? 'OK'}`];
    const { code } = await ask('zenity', ['--question', `--text=${message}`, ...labels]);
    return { response: code === 0 && other >= 0 ? other : cancelId, checkboxChecked: false };
  },
  async showOpenDialog(...values: Shown<OpenDialogOptions>) {
    const { title = '', defaultPath = '' } = optionsOf(values);
    const args = ['--file-selection', '--directory', `--title=${title}`];
    const { code, text } = await ask('zenity', [...args, `--filename=${defaultPath}/`]);
    return { canceled: code !== 0, filePaths: code === 0 && text ? [text] : [] };
  },
} satisfies Record<
  keyof Pick<Dialog, 'showErrorBox' | 'showMessageBox' | 'showOpenDialog'>,
  unknown
>;

/** A browser's window has an Edit menu of its own at the pointer, and the keys of every editor. */
export const Menu = {
  buildFromTemplate: (_template: unknown) => ({ popup() {} }),
  setApplicationMenu(_menu: unknown) {},
};
