import { app, dialog } from 'electron';
import { SCHEME } from '../shared/product.ts';
import { InterfaceLanguages } from './account/languages/index.ts';
import { createQuitSequence } from './account/personal-services/index.ts';
import { registrationIntent } from './account/sign-in/index.ts';
import { createLinks } from './app/links/index.ts';
import { stepAsideForUpdate, writeHandoff } from './app/updates/index.ts';
import { announceOwnPage, serveOwnPage, setApplicationMenu } from './app/window/index.ts';
import type { Place } from './place.ts';
import { readDeveloperProfile } from './platform/index.ts';
import type { Services } from './services.ts';

/** Takes the app from its start to its quit. A second start hands over to the first and ends. */
export function start(place: Place, services: Services) {
  const { platform, userData, appVersion } = place;
  const { state, appWindow, personalServices, updates } = services;
  const links = createLinks({
    ready: app.whenReady(),
    isHandOff: (link) => registrationIntent(link) !== undefined,
    receivers: [services.authClient.complete, services.registration.openRegistration],
  });
  if (!app.requestSingleInstanceLock()) return app.quit();

  announceOwnPage();
  // In development the program is the bare shell, which has to be told whose links these are.
  if (process.defaultApp)
    app.setAsDefaultProtocolClient(SCHEME, process.execPath, [app.getAppPath()]);
  else app.setAsDefaultProtocolClient(SCHEME);
  void app.whenReady().then(() => open(place, services));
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
  app.on(
    'before-quit',
    createQuitSequence({
      state,
      account: services.account,
      services: personalServices,
      noteInstallation() {
        const version = platform.updater.afterQuitInstall && updates.pendingInstall();
        if (version) writeHandoff(userData, { version, from: appVersion, at: Date.now() });
      },
      closeBrowserBridge: () => platform.browserBridge.close(),
      quit() {
        // What still runs was waited for long enough: the window must not ask about it.
        state.window?.destroy();
        app.quit();
      },
    }),
  );
  app.on('window-all-closed', () => {
    if (!platform.windowChrome.keepRunningWithoutWindows) app.quit();
  });
}

/** Reads what lies on the disk, and opens the window. */
async function open(place: Place, services: Services) {
  const { platform, packaged, servesBrowser, profileFile, userData, appVersion } = place;
  const { state, profile, deviceSettings, appWindow, updates, aiTools } = services;
  const { afterQuitInstall } = platform.updater;
  if (await stepAsideForUpdate({ packaged, folder: userData, appVersion, afterQuitInstall })) {
    state.steppingAside = true;
    return app.quit();
  }
  void aiTools.endLeftBehind().catch((error) => {
    console.error('What an earlier start has left running could not be ended.', error);
  });
  try {
    profile.developer = await readDeveloperProfile(
      profileFile('developer-runtime.json'),
      platform.os,
    );
  } catch (error) {
    dialog.showErrorBox(
      'Developer profile could not start',
      (error instanceof Error && error.message) ||
        'Invalid developer runtime profile. No personal runtime was started.',
    );
    app.quit();
    return;
  }
  await deviceSettings.initializeDeviceSettings(profileFile('device-settings.json'));
  setApplicationMenu({ applicationMenu: platform.windowChrome.applicationMenu, packaged });
  const languages = new InterfaceLanguages(profileFile('interface-languages.json'));
  profile.languages = languages;
  await languages.load();
  serveOwnPage(place.pageFolder);
  await appWindow.start();
  if (servesBrowser) void platform.browserBridge.start().catch(() => {});
  updates.start();
  const resending = setInterval(services.personalServices.reconcileSupport, 30_000).unref();
  // A quit that was only asked for may still be held back.
  app.once('will-quit', () => {
    clearInterval(resending);
    updates.stop();
  });
}
