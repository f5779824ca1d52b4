/*
 * Connects the requests of the window to the services of the main process. Every request passes
 * the same sender check first, and some have a guard that refuses them during sign-out or where
 * website copies aren't available. Most handlers only pass the request on; the others translate
 * failures into sentences for the person, check input or bring the menus up to date. What can
 * change while the app runs, such as the window or the sign-out state, is read at the time of the
 * request and not at registration.
 */
import { clipboard, ipcMain } from 'electron';
import { unknownFailure, userErrorMessage } from '../shared/errors/index.ts';
import { studyDevice } from './account/device-id/index.ts';
import { createInterfaceLanguageRequest, menuNames } from './account/languages/index.ts';
import { type BridgeEvent, checkSender, hear, registerRequests } from './app/bridge/index.ts';
import { isInvitationLink } from './app/links/index.ts';
import { OWN_PAGE } from './app/window/index.ts';
import { safeToolMessage } from './base/errors/index.ts';
import { createContextAvailabilityRequest } from './context/working-folder/index.ts';
import type { Place } from './place.ts';
import { type DesktopPlatform, describeComputer } from './platform/index.ts';
import type { Services } from './services.ts';

const COPY_UNFINISHED =
  'The website backup could not finish. Existing copies were preserved. Resume when access and free space are available.';

const CLONE_UNREAD =
  'The clone status could not be read. Nothing was changed; it will be checked again.';

const CONNECTOR_UNFINISHED =
  'The connector request could not complete. Check your account access and try again.';

/** Registers every request of the window with the service that answers it. */
export function serveWindow(
  { developmentPage }: Place,
  platform: DesktopPlatform,
  services: Services,
) {
  const { state, identity, aiTools, chatRuns, deviceSettings, signedInPerson } = services;

  // Shared by the drag listener and all registered requests. The result of checkSender isn't used,
  // so it can refuse only by throwing, and then the identity below is left as it was.
  function trusted(event: BridgeEvent) {
    checkSender(event, {
      // A function, because the window may be absent or another one by the time a request arrives.
      contents: () => state.window?.webContents,
      ownPage: OWN_PAGE,
      developmentPage: () => developmentPage,
    });
    identity.dropVanishedPerson();
  }
  // Reads the state on each call, so requests are refused only for as long as signingOut is set.
  function refuseDuringSignOut() {
    if (state.signingOut) throw new Error('Sign-out is in progress.');
  }
  const interfaceLanguage = createInterfaceLanguageRequest({
    // Looked up when it is needed, so a later replacement of the languages on the profile is seen.
    languages: () => services.profile.languages,
    actor: signedInPerson,
  });
  // The guard of every request about copies, backups and clones, so it throws before any of their
  // services is fetched.
  const refuseWithoutCopies = () => platform.siteCopyNative.assertAvailable();

  // A drag phase that arrives while there is no window is dropped.
  hear(ipcMain, trusted, 'tabStripWindowDrag', (phase) => {
    if (state.window) services.tabStripWindowDrag(state.window, phase);
  });

  registerRequests(
    ipcMain,
    trusted,
    {
      serviceConnector: {
        guard: refuseDuringSignOut,
        // Whatever goes wrong, the window gets the one fixed sentence, and the cause goes no
        // further than here.
        async serve(request) {
          try {
            // The await matters: without it a rejected promise would leave the try block and skip
            // the catch.
            return await services.serviceConnectors.handle(request);
          } catch {
            throw new Error(CONNECTOR_UNFINISHED);
          }
        },
      },
      repository: {
        guard: refuseDuringSignOut,
        serve: (request) => services.localRepositories.handle(request),
      },
      websiteSource: {
        guard: refuseDuringSignOut,
        serve: (request) => services.websiteSources.handle(request),
      },
      registration: (action) => services.registration.registration(action),
      thisComputer: () => describeComputer(platform),
      auth: (action) => identity.auth(action),
      supportDiagnostics: () => services.diagnostics.snapshot(),
      supportDraft: services.supportDrafts.handle,
      runningHere: services.runningHere,
      api: services.cloudGate,
      copyPublicKey: (key) => clipboard.writeText(key),
      copyInvitationLink(address) {
        // Only text that passes as an invitation link reaches the clipboard; anything else is
        // refused before the write.
        if (!isInvitationLink(address)) throw new Error('Invalid invitation link');
        clipboard.writeText(address);
      },
      actionNotices: services.actionNotices.handle,
      setAside: services.setAside.handle,
      setAsideFile: services.setAside.file,
      contextAvailability: createContextAvailabilityRequest({
        session: services.account.session,
        root: services.workingRoot,
        preparation: services.workingFolders,
      }),
      terminal: (request) => services.terminals.handle(request),
      siteCopy: {
        guard: refuseWithoutCopies,
        async serve(request) {
          try {
            // Both awaits stand inside the try, so a failure to get the backups service is worded
            // the same way as a failure of the request itself.
            return await (await services.copies.backups.get()).handle(request);
          } catch (error) {
            // An error with a message meant for the person keeps it. Only the general
            // unknownFailure is replaced, by a sentence that says the existing copies remain.
            const reason = userErrorMessage(error);
            throw new Error(reason === unknownFailure ? COPY_UNFINISHED : reason);
          }
        },
      },
      websiteBackups: {
        guard: refuseWithoutCopies,
        serve: async (website) => (await services.copies.backups.get()).foldersOf(website),
      },
      backupFolder: {
        guard: refuseWithoutCopies,
        serve: async () => (await services.copies.backups.get()).folder(),
      },
      withoutBackupRoom: {
        guard: refuseWithoutCopies,
        serve: async (siteIds) => (await services.copies.backups.get()).withoutRoom(siteIds),
      },
      wayBack: {
        guard: refuseWithoutCopies,
        serve: async (request) => (await services.copies.backups.get()).wayBack(request),
      },
      workflowSetup: {
        guard: refuseDuringSignOut,
        serve: (request) => services.workflowSetups.handle(request),
      },
      siteClone: {
        guard: refuseWithoutCopies,
        async serve(request) {
          try {
            // Awaited here so that failures to get the clones service and failures of the request
            // both reach the catch. There, Object() keeps a null or undefined request from
            // throwing a second error.
            return await (await services.copies.clones.get()).handle(request);
          } catch (error) {
            // A status is read again by itself; whoever asks for more is told why it can't be.
            const reason = Object(request).action === 'status' ? undefined : safeToolMessage(error);
            // A failed status always ends as CLONE_UNREAD. Other actions do so only where
            // safeToolMessage has nothing to tell.
            throw new Error(reason ?? CLONE_UNREAD);
          }
        },
      },
      runAttach: (chat) => chatRuns.attach(chat, services.tellWindow),
      contextUpgrade: (request) => services.contextUpgrades.start(request, services.tellWindow),
      contextUpgradeState: services.contextUpgrades.stateOf,
      hostingConnector: (request) => services.hostingConnectors.handle(request),
      providers: aiTools.providers,
      // The call inside reaches the constant made above and not this method, since a shorthand
      // method doesn't bind its own name.
      async interfaceLanguage(choice) {
        const answer = await interfaceLanguage(choice);
        // The menus follow the locale that was answered, which needn't be the choice that was
        // sent. A request that fails leaves them unchanged.
        services.menus.show(menuNames(answer.locale));
        return answer;
      },
      // Without an argument this reads the settings; with one it saves them.
      deviceSettings: (update) =>
        update === undefined
          ? deviceSettings.deviceSettings()
          : deviceSettings.saveDeviceSettings(update),
      connectProvider: aiTools.connectProvider,
      disconnectProvider: aiTools.disconnectProvider,
      cancelProviderLogin: aiTools.cancelProviderLogin,
      respondToProvider: aiTools.answerProviderRequest,
      // The action is taken off, so taskTick gets only the remaining fields. Every action other
      // than tick is answered with the device ID of the working root.
      async workflow({ action, ...scope }) {
        if (action === 'tick') return services.taskTick(scope);
        return { deviceId: await studyDevice(services.workingRoot()) };
      },
      stopTask: services.stopTask,
      run: (input) => chatRuns.run(input, services.tellWindow),
      async cancel(runId) {
        // Waits until stopReply is done, then answers null whatever that returned.
        await services.stopReply(runId);
        return null;
      },
      updates: (request) => services.updates.handle(request),
    },
    services.websiteStudies,
  );
}
