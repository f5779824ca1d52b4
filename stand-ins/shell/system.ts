import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { Clipboard, Shell } from 'electron';

async function openOutside(what: string) {
  const chosen = process.env.TRELLANE_OPEN_WITH;
  if (!chosen && process.argv.includes('--headless')) {
    console.log(`To be opened in your browser: ${what}`);
    return;
  }
  const program = chosen || 'xdg-open';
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

/** The desktop's clipboard; without one nothing is copied. */
export const clipboard: Pick<Clipboard, 'writeText'> = {
  async writeText(text: string) {
    const child = spawn('xclip', ['-selection', 'clipboard'], {
      // The program stays to hand the text out; with an open output this process would wait for it.
      stdio: ['pipe', 'ignore', 'ignore'],
    });
    child.on('error', () => {});
    child.stdin.on('error', () => {});
    child.stdin.end(text);
  },
};
