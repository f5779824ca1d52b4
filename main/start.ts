import { existsSync } from 'node:fs';
import { app } from 'electron';
import { SCHEME } from '../shared/product.ts';
import { createLinks } from './app/links/index.ts';
import { announceOwnPage, serveOwnPage } from './app/window/index.ts';
import { createOpening } from './opening.ts';
import type { Place } from './place.ts';
import type { Program } from './program.ts';

/** With one of these in its profile, the app looks first whether and how its window may open. */
const DECIDING_FILES = ['update-installing.json', 'developer-runtime.json'];

/**
 * Takes the app from its start to its quit. A second start hands over to the first and ends. The window opens first; the
 * rest of the program is loaded while the browser starts, and whoever needs it waits.
 */
export function start(place: Place) {
  const opening = createOpening(place);
  const { appWindow, menus } = opening;
  let program: Program | undefined;
  let loading: Promise<Program> | undefined;
  const load = () => {
    loading ??= (async () => {
      await app.whenReady();
      const { createProgram } = await import('./program.ts');
      program = await createProgram(place, opening);
      return program;
    })().catch((error) => {
      // The shell tells the person of an error that nobody catches, and of no promise.
      setImmediate(() => {
        throw error;
      });
      throw error;
    });
    return loading;
  };
  const links = createLinks(async () => (await load()).links);
  if (!app.requestSingleInstanceLock()) return app.quit();

  announceOwnPage();
  // In development the program is the bare shell, which has to be told whose links these are.
  if (process.defaultApp)
    app.setAsDefaultProtocolClient(SCHEME, process.execPath, [app.getAppPath()]);
  else app.setAsDefaultProtocolClient(SCHEME);
  void app.whenReady().then(open);
  links.openAmong(process.argv);
  app.on('open-url', (event, link) => {
    event.preventDefault();
    void links.open(link);
    appWindow.show();
  });
  app.on('second-instance', (_event, launchArguments) => {
    links.openAmong(launchArguments);
    appWindow.show();
  });
  app.on('activate', appWindow.show);
  // Before the program is there, nothing runs that a quit would have to end.
  app.on('before-quit', (event) => program?.quit(event));
  app.on('window-all-closed', () => {
    if (!place.windowChrome.keepRunningWithoutWindows) app.quit();
  });

  async function open() {
    const { pageFolder, developmentPage, profileFile } = place;
    menus.show();
    serveOwnPage(pageFolder, load);
    // A page from elsewhere would not wait for the program.
    const opensLater =
      developmentPage !== undefined || DECIDING_FILES.some((name) => existsSync(profileFile(name)));
    if (opensLater && !(await load()).mayOpen) return;
    const [, { begin }] = await Promise.all([appWindow.start(), load()]);
    begin();
  }
}
