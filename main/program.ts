import { app, dialog, net } from 'electron';
import { loadTexts } from '../shared/texts/index.ts';
import { InterfaceLanguages } from './account/languages/index.ts';
import { createQuitSequence } from './account/personal-services/index.ts';
import { registrationIntent } from './account/sign-in/index.ts';
import { createQuitQuestion, watchSystemEnd } from './app/closing/index.ts';
import type { LinkReceivers } from './app/links/index.ts';
import { stepAsideForUpdate, writeHandoff } from './app/updates/index.ts';
import { createSystemFetch } from './base/network/index.ts';
import type { Opening } from './opening.ts';
import { ownPlatform } from './own-platform.ts';
import type { Place } from './place.ts';
import { type DesktopPlatform, readDeveloperProfile } from './platform/index.ts';
import { createServices, type Services } from './services.ts';
import { serveWindow } from './window-requests.ts';

export type Program = Awaited<ReturnType<typeof createProgram>>;

/** Everything behind the window: what the app can do, and who answers the window's requests. */
export async function createProgram(place: Place, opening: Opening) {
  // Whatever this process asks of others, it asks by the same road as the person's browser.
  globalThis.fetch = createSystemFetch(net, fetch);
  await loadTexts('uk');
  const { platform, servesBrowser } = ownPlatform(place);
  const { userData, appVersion } = place;
  const { state } = opening;
  const services = createServices(place, platform, opening);
  serveWindow(place, platform, services);
  const { updates, personalServices, authClient, registration } = services;

  const links: LinkReceivers = {
    isHandOff: (link) => registrationIntent(link) !== undefined,
    receivers: [authClient.complete, registration.openRegistration],
  };
  const quit = createQuitSequence({
    state,
    account: services.account,
    services: personalServices,
    noteInstallation() {
      const version = platform.updater.afterQuitInstall && updates.pendingInstall();
      if (version) writeHandoff(userData, { version, from: appVersion, at: Date.now() });
    },
    closeBrowserBridge: () => platform.browserBridge.close(),
    // Its window closes as by a person's hand, so that its page still keeps what was typed last.
    quit: () => app.quit(),
  });

  const isEndedBySystem = watchSystemEnd();
  const staysForPerson = createQuitQuestion({
    running: services.runningHere,
    locale: services.locale,
    // Where the app ends with its window, that has asked.
    isDecided: () =>
      isEndedBySystem() ||
      updates.isRestarting ||
      state.quitting ||
      (!state.window && !place.windowChrome.keepRunningWithoutWindows),
  });

  return {
    links,
    quit: (event: { preventDefault(): void }) => staysForPerson(event) || quit(event),
    /** False where the app ends without a window. */
    mayOpen: await readProfile(place, platform, services),
    /** What has time until the window's page is there. */
    begin() {
      if (servesBrowser) void platform.browserBridge.start().catch(() => {});
      updates.start();
      const resending = setInterval(personalServices.reconcileSupport, 30_000).unref();
      const returning = setInterval(services.workflowSetups.bringBackLeft, 20_000).unref();
      // Questions of its AI need somebody who can read them.
      const begin = () => void (state.window && services.waitingWorks.look());
      const beginning = setInterval(begin, 3_000).unref();
      // A quit that was only asked for may still be held back.
      app.once('will-quit', () => {
        clearInterval(resending);
        clearInterval(returning);
        clearInterval(beginning);
        updates.stop();
      });
    },
  };
}

/** Reads what lies on the disk, and answers whether the app may open its window. */
async function readProfile(place: Place, platform: DesktopPlatform, services: Services) {
  const { packaged, profileFile, userData, appVersion } = place;
  const { state, profile, deviceSettings, aiTools } = services;
  const { afterQuitInstall } = platform.updater;
  if (await stepAsideForUpdate({ packaged, folder: userData, appVersion, afterQuitInstall })) {
    state.steppingAside = true;
    app.quit();
    return false;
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
    return false;
  }
  await deviceSettings.initializeDeviceSettings(profileFile('device-settings.json'));
  const languages = new InterfaceLanguages(profileFile('interface-languages.json'));
  profile.languages = languages;
  await languages.load();
  return true;
}
