import { join } from 'node:path';
import {
  app,
  clipboard,
  dialog,
  type OpenDialogOptions,
  safeStorage,
  screen,
  shell,
} from 'electron';
import { accountRequests, localRoute } from '../shared/cloud/index.ts';
import { hashOf } from '../shared/hash.ts';
import { LOCAL_GUIDE } from '../shared/product.ts';
import type { RunEvent } from '../shared/runs/index.ts';
import { createSupportDiagnostics } from '../shared/support-diagnostics.ts';
import { defaultLocale } from '../shared/texts/index.ts';
import { createActionNotices } from './action-notices/index.ts';
import { createAiProcesses } from './ai-processes/index.ts';
import { createReplyAttachments } from './attached-websites/index.ts';
import { push, signal } from './bridge/index.ts';
import { createChatRuns } from './chat-run/index.ts';
import { createCloseQuestion } from './closing/index.ts';
import { ask, createCloudCall } from './cloud-call/index.ts';
import { createCloudGate } from './cloud-gate/index.ts';
import { createBackgroundUploads, createWaitingEdits } from './context-save/index.ts';
import { createContextUpgrade } from './context-upgrade/index.ts';
import { studyDevice } from './device-id/index.ts';
import { createDeviceSettings } from './device-settings/index.ts';
import { onFirstUse } from './first-use/index.ts';
import { CONNECTORS, createHostingConnectors } from './hosting-connectors/index.ts';
import type { InterfaceLanguages } from './languages/index.ts';
import { notBuilt } from './not-built.ts';
import { createOnboardingFolders } from './onboarding-folders/index.ts';
import { holdsNothing, type PersonalServices } from './personal-services/index.ts';
import type { Place } from './place.ts';
import { type DeveloperProfile, keepsCopies } from './platform/index.ts';
import { createAiTools } from './providers/index.ts';
import { type SshRelayOptions, startNativeSsh } from './relay/index.ts';
import {
  createAuthStorage,
  createIdentity,
  createRegistration,
  createSignInClient,
  keepsSecrets,
  keptInMemory,
  systemSecrets,
  tellFailedSignIn,
} from './sign-in/index.ts';
import { createState } from './state.ts';
import { SupportOutbox } from './support-outbox/index.ts';
import { createTaskTick, runNextTask } from './task-runner/index.ts';
import { createTerminals } from './terminals/index.ts';
import { loadAutoUpdater, UpdateController } from './updates/index.ts';
import {
  backupProgress,
  createCopyRequest,
  verifyForTask,
  WebsiteBackups,
} from './website-backups/index.ts';
import {
  CLONE_CONTEXT_CHANGED,
  CLONE_SIGNED_OUT,
  createWebsiteClones,
} from './website-clones/index.ts';
import { SiteCopyJobs } from './website-copies/index.ts';
import { checkoutGitHubSource, createWebsiteSources } from './website-source/index.ts';
import { createAppWindow, createTabStripWindowDrag } from './window/index.ts';
import { createWorkflowSetups } from './workflow-setups/index.ts';
import { createWorkspacePreparation } from './workspaces/index.ts';

export type Services = ReturnType<typeof createServices>;

/** Builds every service with what it needs. None of them knows another. */
export function createServices(place: Place) {
  const { platform, packaged, profileFile, apiOrigin, appVersion } = place;
  const state = createState();
  /** What only the start can read from the disk. */
  const profile: { developer?: DeveloperProfile; languages?: InterfaceLanguages } = {};
  const developerProfile = () => profile.developer;
  /** The folder in which the AI tools work. */
  const workspace = () => profile.developer?.workspace ?? profileFile('provider-workspace');
  /** What is kept on this computer for one person alone, also while they are signed out. */
  const personalFolder = (userId: string) => profileFile(join('people', hashOf(userId)));

  const diagnostics = createSupportDiagnostics(appVersion, platform.os);
  diagnostics.record('app-started');
  const deviceSettings = createDeviceSettings();
  const { persistent } = platform.signIn;
  const authStorage = createAuthStorage(persistent ? profileFile('sign-in.json') : undefined);
  const authClient = createSignInClient({
    apiOrigin,
    storage: authStorage,
    secrets: persistent ? systemSecrets(safeStorage) : keptInMemory,
    openBrowser: (address) => shell.openExternal(address),
    onSignedIn: () => signal(state.window?.webContents, 'onAuthenticated'),
    onFailed: () => void appWindow.opened.then(() => tellFailedSignIn(state.window)),
  });
  const cookie = authClient.getCookie;
  const signedInPerson = () => (state.signingOut || !cookie() ? undefined : state.repositoryUser);
  const startBrowserBridge = () => platform.browserBridge.start();
  const cloudCall = createCloudCall({ apiOrigin, cookie, startBrowserBridge });

  const aiTools = createAiTools({
    platform,
    developerProfile,
    settings: deviceSettings,
    workspace,
    processFile: profileFile('ai-processes.json'),
    openBrowser: (address) => shell.openExternal(address),
    state,
    signedIn: () => signedInPerson() !== undefined,
    terminalRuns: () => terminals.hasRunningProgram(),
  });
  const workspaces = createWorkspacePreparation(platform.bundledCore.prepare);
  const startRelay = (options: Omit<SshRelayOptions, 'localSsh'>) =>
    startNativeSsh({ ...options, localSsh: platform.localSsh });
  const contextUploads = createBackgroundUploads();
  const waitingEdits = createWaitingEdits({
    state,
    api: cloudCall,
    personalFolder,
    workspace,
    workspaces,
    uploads: contextUploads,
  });
  const websiteSources = createWebsiteSources({
    file: profileFile('website-source-bindings.json'),
    workspaceRoot: profileFile('trellanes'),
    user: () => (state.signingOut ? null : (state.repositoryUser ?? null)),
    api: (path, signal) => cloudCall(path, 'GET', undefined, undefined, signal),
    origin: apiOrigin,
    checkout: (cwd, endpoint, signal = new AbortController().signal) =>
      checkoutGitHubSource({ cwd, endpoint, origin: apiOrigin, cookie, api: cloudCall, signal }),
    showInFolder: (path) => shell.showItemInFolder(path),
  });
  const deviceId = () => studyDevice(workspace());
  const isAnswering = (orgId: string, chatId: string) =>
    state.activeChatRuns.has(`${orgId}:${chatId}`);
  const copiesFolder = profileFile('site-copies');
  const copyRequest = createCopyRequest({ apiOrigin, cookie });
  const copyJobs = (deviceId: string) =>
    new SiteCopyJobs({ root: join(copiesFolder, 'jobs'), deviceId });
  const websiteBackups = onFirstUse({
    actor: signedInPerson,
    signedOut: 'Sign in before preparing a website backup.',
    changed: 'The signed-in website copy context changed.',
    async build() {
      const id = await deviceId();
      return new WebsiteBackups({
        root: copiesFolder,
        deviceId: id,
        jobs: copyJobs(id),
        actor: signedInPerson,
        request: copyRequest,
        native: platform.siteCopyNative,
        showFolder: (path) => shell.showItemInFolder(path),
        installLocal: () => void shell.openExternal(LOCAL_GUIDE),
        openPreview: notBuilt,
        closePreview: holdsNothing,
      });
    },
  });
  const aiProcesses = createAiProcesses({
    folder: profileFile('ai-processes'),
    hasFileModes: platform.os !== 'windows',
    deviceId,
    actor: signedInPerson,
    api: cloudCall,
    isAnswering,
  });
  const onboardingFolders = createOnboardingFolders({
    root: profileFile('onboarding-folders'),
    actor: signedInPerson,
    sources: websiteSources,
    async choose(defaultPath) {
      const options: OpenDialogOptions = {
        title: 'Choose website folder',
        defaultPath,
        properties: ['openDirectory', 'createDirectory'],
      };
      const { canceled, filePaths } = await (state.window
        ? dialog.showOpenDialog(state.window, options)
        : dialog.showOpenDialog(options));
      return canceled ? undefined : filePaths[0];
    },
  });
  const websiteClones = onFirstUse({
    actor: signedInPerson,
    signedOut: CLONE_SIGNED_OUT,
    changed: CLONE_CONTEXT_CHANGED,
    async build() {
      const id = await deviceId();
      return createWebsiteClones({
        root: copiesFolder,
        deviceId: id,
        jobs: copyJobs(id),
        actor: signedInPerson,
        api: cloudCall,
        native: platform.siteCopyNative,
        processes: aiProcesses,
        isAnswering,
        async startRun(run) {
          if (!state.window) throw new Error('Open the Trellane window to continue this work.');
          await chatRuns.run(run, tellWindow);
        },
        async chooseFolder(action, orgId, _siteId, { website, workflow: { mode } }) {
          // A website that is served on this computer lies where its server expects it.
          if (localRoute(mode)) return undefined;
          return onboardingFolders(action, orgId, website, mode);
        },
        closePreview: holdsNothing,
      });
    },
  });
  const workflowSetups = createWorkflowSetups({
    processes: aiProcesses,
    deviceId,
    api: cloudCall,
    actor: signedInPerson,
    isAnswering,
    sources: websiteSources,
    backups: keepsCopies(platform.siteCopyNative)
      ? {
          readers: [
            async (...reading) => (await websiteClones.get()).verifiedReceipt(...reading),
            async (...reading) => (await websiteBackups.get()).savedReceipt(...reading),
          ],
          make: async (request, signal, admit) =>
            (await websiteBackups.get()).handle(request, { kind: 'setup', signal, admit }),
        }
      : undefined,
    async startRun(run) {
      if (!state.window) throw new Error('Open Trellane to continue setup.');
      await chatRuns.run(run, tellWindow);
    },
  });
  const chatRuns = createChatRuns({
    state,
    apiOrigin,
    appVersion,
    cookie,
    api: cloudCall,
    aiTools,
    providerRequestWaits: aiTools.providerRequestWaits,
    personalFolder,
    workspace,
    workspaces,
    startRelay,
    sources: websiteSources,
    uploads: contextUploads,
    waitingEdits,
    setups: workflowSetups,
    clones: {
      forChat: async (...chat) => (await websiteClones.get()).forChat(...chat),
      tools: async (...reply) => (await websiteClones.get()).tools(...reply),
    },
    assess: ({ orgId, ...assessment }) =>
      runNextTask({
        ...assessment,
        orgId,
        origin: apiOrigin,
        cookie,
        aiTools,
        workspaces,
        startRelay,
        root: workspace(),
        source: (siteId, signal) => websiteSources.status(orgId, siteId, signal),
      }),
    attachments: createReplyAttachments(
      { origin: apiOrigin, cookie, workspace },
      { ...workspaces, startNativeSsh: startRelay, waitingEdits },
    ),
  });
  const contextUpgrade = createContextUpgrade({
    state,
    api: cloudCall,
    aiTools,
    workspace,
    workspaces,
    prepareCore: platform.bundledCore.prepare,
  });
  const terminals = createTerminals({
    state,
    cookie,
    api: cloudCall,
    origin: apiOrigin,
    terminalShell: platform.terminalShell,
    programs: aiTools.programs,
    base: workspace,
    preparation: workspaces,
    startRelay,
    directory: profileFile('local-terminals'),
    event: (event) => push(state.window?.webContents, 'onTerminalEvent', event),
  });
  const localRepositories = platform.localWorkspace.createRepositories({
    root: profileFile('repositories'),
    apiOrigin,
    user: () => state.repositoryUser ?? null,
    api: cloudCall,
    async openFolder(folder) {
      if (await shell.openPath(folder))
        throw new Error('Could not open the local repository folder.');
    },
  });
  const actionNotices = createActionNotices({
    publish: (notices) => push(state.window?.webContents, 'onActionNotices', notices),
    copy: (text) => clipboard.writeText(text),
  });
  const updates = new UpdateController({
    appVersion,
    packaged,
    windows: platform.os === 'windows',
    updater: platform.updater,
    feedBase: place.updateFeed,
    readRing: async () => (await ask(cloudCall, accountRequests.updateRing, {})).ring,
    isBusy: () => state.runs.size > 0,
    autoInstall: deviceSettings.autoInstallUpdates,
    saveAutoInstall: async (enabled) =>
      (await deviceSettings.saveDeviceSettings({ autoInstallUpdates: enabled })).autoInstallUpdates,
    openExternal: (address) => shell.openExternal(address),
    publish: (update) => push(state.window?.webContents, 'onUpdateEvent', update),
    load: loadAutoUpdater,
  });

  const supportOutbox = new SupportOutbox({
    // Messages for one cloud service are none of another's business.
    root: profileFile(join('support-outbox', hashOf(apiOrigin))),
    secrets: safeStorage,
    usable: () => keepsSecrets(safeStorage),
    supportActor: () => identity.supportActor(),
    post: (path, body) => cloudCall(path, 'POST', body),
  });

  const personalServices: PersonalServices = {
    cancelProviderLogin: aiTools.cancelProviderLogin,
    resetTerminals: () => terminals.reset(),
    clearServiceConnectors: holdsNothing,
    clearRepositories: () => localRepositories.clear(),
    forgetWebsiteSources: websiteSources.forget,
    stopHostingChatBrowser: holdsNothing,
    stopLocalWordPress: () => platform.localWordPress.stop?.(),
    stopWebsiteCopies: () => websiteBackups.stop((backups) => backups.stop()),
    stopWebsiteClones: () => websiteClones.stop((clones) => clones.stop()),
    finishContextUploads: contextUploads.finish,
    stopContextUploads: contextUploads.stop,
    stopKeptReplies() {
      chatRuns.stopKeptReplies();
      waitingEdits.stop();
    },
    forgetHostingConnectors: () => hostingConnectors.forget(),
    clearActionNotices: actionNotices.clear,
    clearProviderSessions: () => aiTools.clearProviderSessions(),
    signedOut: () => updates.signedOut(),
    reconcileSupport() {
      if (identity.supportActor() && supportOutbox.usable())
        supportOutbox.reconcile().catch(() => diagnostics.record('request-failed'));
    },
    sendKeptReplies() {
      chatRuns.sendKeptReplies();
      waitingEdits.sendWaitingEdits();
    },
  };
  const identity = createIdentity({
    state,
    client: authClient,
    storage: authStorage,
    services: personalServices,
  });
  const cloudGate = createCloudGate({
    api: cloudCall,
    identity: state,
    supportActor: identity.supportActor,
    outbox: supportOutbox,
    record: diagnostics.record,
    verifyOwnerPreparation: notBuilt,
    prepareWebsiteWorkspace: (identity, options) =>
      workspaces.prepareWebsiteWorkspace(workspace(), identity, options),
    clearProviderSessions: aiTools.clearProviderSessions,
    conversationWhole: chatRuns.conversationWhole,
  });

  const tabStripWindowDrag = createTabStripWindowDrag(() => screen.getCursorScreenPoint());
  const appWindow = createAppWindow({
    ...place,
    chrome: platform.windowChrome,
    state,
    developerProfile: () => profile.developer !== undefined,
    onBlur: (window) => tabStripWindowDrag(window, 'end'),
    onClose: createCloseQuestion({
      runs: state.runs,
      pollingRuns: state.pollingRuns,
      locale: () => profile.languages?.get(state.repositoryUser) ?? defaultLocale,
    }),
  });
  /** Also of a reply that was started from a window that has been closed since. */
  const tellWindow = (event: RunEvent) => push(state.window?.webContents, 'onRunEvent', event);
  const taskTick = createTaskTick({
    state,
    api: cloudCall,
    origin: apiOrigin,
    cookie,
    aiTools,
    providerRequestWaits: aiTools.providerRequestWaits,
    workspace,
    workspaces,
    startRelay,
    source: websiteSources.status,
    async verifyCopy(orgId, siteId, attempt, signal, progress) {
      platform.siteCopyNative.assertAvailable();
      await verifyForTask(await websiteBackups.get(), {
        orgId,
        siteId,
        attempt,
        // The Action's own runtime on this computer is another thing than its way back.
        localFirst: false,
        signal,
        onProgress: (view) => progress(backupProgress(view)),
      });
    },
    push: tellWindow,
    showWindow: () => appWindow.show(),
  });
  const hostingConnectors = createHostingConnectors({
    state,
    signedInPerson,
    api: cloudCall,
    browserBridge: platform.browserBridge,
    workspace,
    prepareCore: platform.bundledCore.prepare,
    connectors: CONNECTORS,
    chatBrowser: { progress: () => null, stop: async () => {} },
    push: (event) => push(state.window?.webContents, 'onHostingConnectorEvent', event),
    showWindow: () => appWindow.show(),
  });
  const registration = createRegistration({
    state,
    api: cloudCall,
    startBrowserBridge,
    async showMainWindow() {
      await app.whenReady();
      appWindow.show();
    },
    beginSignIn: () => authClient.begin(),
  });

  return {
    state,
    profile,
    workspace,
    diagnostics,
    deviceSettings,
    authClient,
    signedInPerson,
    cloudCall,
    aiTools,
    workspaces,
    chatRuns,
    contextUpgrade,
    terminals,
    localRepositories,
    websiteSources,
    updates,
    actionNotices,
    aiProcesses,
    workflowSetups,
    websiteBackups,
    websiteClones,
    personalServices,
    identity,
    cloudGate,
    tabStripWindowDrag,
    appWindow,
    hostingConnectors,
    registration,
    taskTick,
    tellWindow,
  };
}
