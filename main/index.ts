import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import {
  app,
  type BrowserWindow,
  clipboard,
  dialog,
  ipcMain,
  safeStorage,
  screen,
  shell,
} from 'electron';
import { TRELLANE_MEMBERS } from '../shared/bridge/index.ts';
import { SCHEME } from '../shared/product.ts';
import type { RunEvent } from '../shared/runs/index.ts';
import { createSupportDiagnostics } from '../shared/support-diagnostics.ts';
import { defaultLocale, translate } from '../shared/texts/index.ts';
import { createReplyAttachments } from './attached-websites/index.ts';
import { type BridgeEvent, checkSender, push, registerRequests, signal } from './bridge/index.ts';
import { createChatRuns } from './chat-run/index.ts';
import { asksBeforeClosing, createQuitSequence } from './closing/index.ts';
import { createCloudCall } from './cloud-call/index.ts';
import { createCloudGate } from './cloud-gate/index.ts';
import { studyDevice } from './device-id/index.ts';
import { createDeviceSettings } from './device-settings/index.ts';
import { isInvitationLink } from './invitation-link.ts';
import { createInterfaceLanguageRequest, InterfaceLanguages } from './languages/index.ts';
import { notBuilt } from './not-built.ts';
import {
  chooseDesktopPlatform,
  type DeveloperProfile,
  readDeveloperProfile,
} from './platform/index.ts';
import { createAiTools } from './providers/index.ts';
import { type SshRelayOptions, startNativeSsh } from './relay/index.ts';
import { prepareBrightfenCore, prepareWindowsCore } from './runtime-content/index.ts';
import {
  createAuthStorage,
  createIdentity,
  createRegistration,
  createSignInClient,
  keptInMemory,
  type PersonalServices,
  registrationIntent,
  systemSecrets,
} from './sign-in/index.ts';
import { cloudOrigin, userDataFolder } from './start-values.ts';
import { createState } from './state.ts';
import { createTerminals } from './terminals/index.ts';
import { createUpdates } from './updates/index.ts';
import { createMainWindow, createTabStripWindowDrag, setApplicationMenu } from './window/index.ts';
import {
  createContextAvailabilityRequest,
  createWorkspacePreparation,
} from './workspaces/index.ts';

// The whole program is tied together here, and everything in this file up to the ready sequence runs
// without a wait: handlers and link events are in place before the shell is ready.

const packaged = app.isPackaged;
const desktopPlatform = chooseDesktopPlatform(
  { systemName: process.platform, packaged, environment: process.env },
  {
    sealedCore: { prepare: prepareBrightfenCore },
    windowsCore: { prepare: prepareWindowsCore },
  },
);

const userData = userDataFolder({
  chosen: app.commandLine.getSwitchValue('user-data-dir'),
  applicationData: app.getPath('appData'),
  packaged,
});
const profileFile = (name: string) => join(userData, name);
app.setPath('userData', userData);
app.setName(packaged ? 'Trellane by Brightfen' : 'Trellane by Brightfen Dev');
const apiOrigin = cloudOrigin(process.env.TRELLANE_API_ORIGIN);

const state = createState();
const { persistent } = desktopPlatform.signIn;
const authStorage = createAuthStorage(persistent ? profileFile('sign-in.json') : undefined);
const authClient = createSignInClient({
  apiOrigin,
  storage: authStorage,
  secrets: persistent ? systemSecrets(safeStorage) : keptInMemory,
  openBrowser: (address) => shell.openExternal(address),
  onSignedIn: () => signal(state.window?.webContents, 'onAuthenticated'),
});

const diagnostics = createSupportDiagnostics(app.getVersion(), desktopPlatform.os);
diagnostics.record('app-started');

const deviceSettings = createDeviceSettings();
let developerProfile: DeveloperProfile | undefined;
const providerWorkspace = () => developerProfile?.workspace ?? profileFile('provider-workspace');

const packagedPage = fileURLToPath(new URL('../renderer/index.html', import.meta.url));
const developmentPage = () => (packaged ? undefined : process.env.TRELLANE_DEV_PAGE || undefined);

function trusted(event: BridgeEvent) {
  checkSender(event, {
    contents: () => state.window?.webContents,
    packagedPage: pathToFileURL(packagedPage).href,
    developmentPage,
  });
  identity.dropVanishedPerson();
}

const aiTools = createAiTools({
  platform: desktopPlatform,
  developerProfile: () => developerProfile,
  settings: deviceSettings,
  workspace: providerWorkspace,
  openBrowser: (address) => shell.openExternal(address),
  state,
  signedIn: () => !state.signingOut && !!state.repositoryUser && !!authClient.getCookie(),
  terminalRuns: () => terminals.hasRunningProgram(),
});

const { browserBridge } = desktopPlatform;
const cloudCall = createCloudCall({
  apiOrigin,
  cookie: authClient.getCookie,
  startBrowserBridge: () => browserBridge.start(),
});
/** What has to let go when the person signs out or another one signs in. */
const personalServices: PersonalServices = {
  cancelProviderLogin: aiTools.cancelProviderLogin,
  clearProviderSessions: () => aiTools.clearProviderSessions(),
  stopLocalWordPress: () => desktopPlatform.localWordPress.stop?.() ?? Promise.resolve(),
};
const identity = createIdentity({
  state,
  client: authClient,
  storage: authStorage,
  services: personalServices,
});
const registration = createRegistration({
  state,
  api: cloudCall,
  startBrowserBridge: () => browserBridge.start(),
  async showMainWindow() {
    await app.whenReady();
    showMainWindow();
  },
  beginSignIn: () => authClient.begin(),
});

const workspaces = createWorkspacePreparation(desktopPlatform.bundledCore.prepare);
const signedInPerson = () =>
  state.signingOut || !authClient.getCookie() ? undefined : state.repositoryUser;
const cloudGate = createCloudGate({
  api: cloudCall,
  identity: state,
  supportActor: identity.supportActor,
  record: diagnostics.record,
  verifyOwnerPreparation: notBuilt,
  prepareWebsiteWorkspace: (identity, options) =>
    workspaces.prepareWebsiteWorkspace(providerWorkspace(), identity, options),
  clearProviderSessions: aiTools.clearProviderSessions,
});

const startRelay = (options: Omit<SshRelayOptions, 'localSsh'>) =>
  startNativeSsh({ ...options, localSsh: desktopPlatform.localSsh });

const chatRuns = createChatRuns({
  state,
  apiOrigin,
  appVersion: app.getVersion(),
  cookie: authClient.getCookie,
  api: cloudCall,
  aiTools,
  providerRequestWaits: aiTools.providerRequestWaits,
  workspace: providerWorkspace,
  workspaces,
  startRelay,
  attachments: createReplyAttachments(
    { origin: apiOrigin, cookie: authClient.getCookie, workspace: providerWorkspace },
    { ...workspaces, startNativeSsh: startRelay },
  ),
});
personalServices.stopContextUploads = chatRuns.stopUploads;

const terminals = createTerminals({
  state,
  cookie: authClient.getCookie,
  api: cloudCall,
  origin: apiOrigin,
  terminalShell: desktopPlatform.terminalShell,
  programs: aiTools.programs,
  base: providerWorkspace,
  preparation: workspaces,
  startRelay,
  directory: profileFile('local-terminals'),
  event: (event) => push(state.window?.webContents, 'onTerminalEvent', event),
});
personalServices.resetTerminals = () => terminals.reset();

const localRepositories = desktopPlatform.localWorkspace.createRepositories({
  root: profileFile('repositories'),
  apiOrigin,
  user: () => state.repositoryUser ?? null,
  api: cloudCall,
  async openFolder(folder) {
    if (await shell.openPath(folder))
      throw new Error('Could not open the local repository folder.');
  },
});
personalServices.clearRepositories = () => localRepositories.clear();

let interfaceLanguages: InterfaceLanguages | undefined;
const interfaceLanguage = createInterfaceLanguageRequest({
  languages: () => interfaceLanguages,
  actor: signedInPerson,
});

const tabStripWindowDrag = createTabStripWindowDrag(() => screen.getCursorScreenPoint());
ipcMain.on(TRELLANE_MEMBERS.tabStripWindowDrag.channel, (event, phase) => {
  try {
    trusted(event);
  } catch {
    return;
  }
  if (state.window) tabStripWindowDrag(state.window, phase);
});

/** Also of a reply that was started from a window that has been closed since. */
const tellWindow = (event: RunEvent) => push(state.window?.webContents, 'onRunEvent', event);

const updates = createUpdates({
  appVersion: app.getVersion(),
  packaged,
  updater: desktopPlatform.updater,
  autoInstall: deviceSettings.autoInstallUpdates,
  saveAutoInstall: (enabled) => deviceSettings.saveDeviceSettings({ autoInstallUpdates: enabled }),
  publish: (update) => push(state.window?.webContents, 'onUpdateEvent', update),
});

function refuseDuringSignOut() {
  if (state.signingOut) throw new Error('Sign-out is in progress.');
}
const refuseWithoutCopies = () => desktopPlatform.siteCopyNative.assertAvailable();

registerRequests(
  ipcMain,
  trusted,
  {
    serviceConnector: { guard: refuseDuringSignOut, serve: notBuilt },
    repository: {
      guard: refuseDuringSignOut,
      serve: (request) => localRepositories.handle(request),
    },
    websiteSource: { guard: refuseDuringSignOut, serve: notBuilt },
    registration: (action) => registration.registration(action),
    auth: (action) => identity.auth(action),
    supportDiagnostics: () => diagnostics.snapshot(),
    api: cloudGate,
    copyPublicKey: (key) => clipboard.writeText(key),
    copyInvitationLink(address) {
      if (!isInvitationLink(address)) throw new Error('Invalid invitation link');
      clipboard.writeText(address);
    },
    actionNotices: () => [],
    contextAvailability: createContextAvailabilityRequest({
      actor: signedInPerson,
      api: cloudCall,
      root: providerWorkspace,
      preparation: workspaces,
    }),
    terminal: (request) => terminals.handle(request),
    siteCopy: { guard: refuseWithoutCopies, serve: notBuilt },
    workflowSetup: notBuilt,
    siteClone: { guard: refuseWithoutCopies, serve: notBuilt },
    runAttach: (chat) => chatRuns.attach(chat, tellWindow),
    contextUpgrade: notBuilt,
    hostingConnector: notBuilt,
    providers: aiTools.providers,
    interfaceLanguage,
    deviceSettings: (update) =>
      update === undefined
        ? deviceSettings.deviceSettings()
        : deviceSettings.saveDeviceSettings(update),
    connectProvider: aiTools.connectProvider,
    disconnectProvider: aiTools.disconnectProvider,
    cancelProviderLogin: aiTools.cancelProviderLogin,
    respondToProvider: aiTools.answerProviderRequest,
    async workflow({ action }) {
      if (action === 'tick') return { busy: true };
      return { deviceId: await studyDevice(providerWorkspace()) };
    },
    run: (input) => chatRuns.run(input, tellWindow),
    async cancel(runId) {
      const run = state.runs.get(runId);
      run?.cancel();
      await run?.settled;
      return null;
    },
    updates: (request) => updates.handle(request),
  },
  { start: notBuilt, status: () => null, stop: () => {} },
);

async function createWindow() {
  await createMainWindow({
    chrome: desktopPlatform.windowChrome,
    developerProfile: developerProfile !== undefined,
    bridgeScript: fileURLToPath(new URL('../bridge/index.cjs', import.meta.url)),
    packagedPage,
    developmentPage: developmentPage(),
    onCreated(window) {
      state.window = window;
    },
    onBlur: (window) => tabStripWindowDrag(window, 'end'),
    onClose: closeQuestion,
    onClosed(window) {
      if (state.window === window) state.window = undefined;
    },
  });
}

/** Closing stops whatever runs, so the person is asked first. */
function closeQuestion(window: BrowserWindow, event: { preventDefault(): void }) {
  if (!asksBeforeClosing(state.runs.keys(), state.pollingRuns)) return;
  event.preventDefault();
  const locale = interfaceLanguages?.get(state.repositoryUser) ?? defaultLocale;
  const text = (key: 'closeActivity' | 'keepOpen' | 'stopAndClose') =>
    translate(locale, `native.${key}`);
  void dialog
    .showMessageBox(window, {
      type: 'question',
      message: text('closeActivity'),
      buttons: [text('keepOpen'), text('stopAndClose')],
      defaultId: 0,
      cancelId: 0,
    })
    .then(({ response }) => {
      if (response !== 1) return;
      for (const run of state.runs.values()) run.cancel();
      if (!window.isDestroyed()) window.destroy();
    });
}

const quitSequence = createQuitSequence({
  runs: state.runs,
  first: [() => personalServices.resetTerminals?.()],
  stops: () =>
    [
      personalServices.stopLocalWordPress?.(),
      personalServices.stopWebsiteCopies?.(),
      personalServices.stopWebsiteClones?.(),
    ].filter((stop) => stop !== undefined),
  last: [
    () => personalServices.clearServiceConnectors?.(),
    () => personalServices.clearProviderSessions?.(),
    () => browserBridge.close(),
    () => personalServices.cancelProviderLogin?.(),
  ],
  quit() {
    // What still runs was waited for long enough: the window must not ask about it.
    state.window?.destroy();
    app.quit();
  },
});

/** Start-up opens the first window itself, however early a link or a second start asks for one. */
let started = false;

function showMainWindow() {
  if (state.steppingAside || !started) return;
  const { window } = state;
  if (!window || window.isDestroyed()) {
    void createWindow().catch(() => {});
    return;
  }
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}

async function whenReady() {
  try {
    developerProfile = await readDeveloperProfile(
      profileFile('developer-runtime.json'),
      desktopPlatform.os,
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
  setApplicationMenu({ applicationMenu: desktopPlatform.windowChrome.applicationMenu, packaged });
  interfaceLanguages = new InterfaceLanguages(profileFile('interface-languages.json'));
  await interfaceLanguages.load();
  started = true;
  await createWindow();
  if (packaged) void browserBridge.start().catch(() => {});
  updates.start();
}

/** Outside macOS the system hands a link over as an argument of a start. */
function openLinkAmong(launchArguments: string[]) {
  const links = launchArguments.filter((value) => value.startsWith(`${SCHEME}:`));
  const link = links.find(registrationIntent) ?? links[0];
  if (link) openLink(link);
}

/** A link of the app's own scheme: the end of a browser sign-in, or a hand-off from the cloud's pages. */
function openLink(link: string) {
  void authClient.complete(link).catch(() => {});
  void registration.openRegistration(link).catch(() => {});
}

if (app.requestSingleInstanceLock()) {
  app.setAsDefaultProtocolClient(SCHEME);
  void app.whenReady().then(whenReady);
  openLinkAmong(process.argv);
  app.on('open-url', (event, link) => {
    event.preventDefault();
    openLink(link);
  });
  app.on('second-instance', (_event, launchArguments) => {
    openLinkAmong(launchArguments);
    showMainWindow();
  });
  app.on('activate', showMainWindow);
  app.on('before-quit', quitSequence);
  app.on('window-all-closed', () => {
    if (!desktopPlatform.windowChrome.keepRunningWithoutWindows) app.quit();
  });
} else {
  app.quit();
}
