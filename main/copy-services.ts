/*
 * Ties the services for website backups and clones to the session, the window and the platform,
 * and hands back what the rest of the app calls. Both are built on first use over the same root
 * folder; clones take their space from the backups service, so building them asks for that one
 * too. Setup backups and verifyCopy go through these same services instead of making their own.
 * The session, the language and the setups are read through functions at the moment of use, as
 * they can change or come later.
 */
import { join } from 'node:path';
import { dialog, type OpenDialogOptions, shell } from 'electron';
import { withLocalCommands } from '../content/index.ts';
import { copyRequests } from '../shared/cloud/index.ts';
import { LOCAL_GUIDE } from '../shared/product.ts';
import type { RunInput } from '../shared/runs/index.ts';
import { type Locale, translate } from '../shared/texts/index.ts';
import type { Session } from './account/session/index.ts';
import type { TaskTickOptions } from './actions/runner/index.ts';
import { onFirstUse } from './base/first-use/index.ts';
import type { AppState } from './base/state.ts';
import { ask } from './cloud/call/index.ts';
import { systemReference } from './context/runtime-content/index.ts';
import {
  createCopyRequest,
  createProgressText,
  unacceptedLinks,
  verifyForTask,
  WebsiteBackups,
} from './copies/backups/index.ts';
import { type CopyScope, SiteCopyJobs } from './copies/jobs/index.ts';
import { closeCopyPreviewWindow, openCopyPreviewWindow } from './local/preview-windows/index.ts';
import type { Place } from './place.ts';
import { type DesktopPlatform, keepsCopies } from './platform/index.ts';
import type { WebsiteSources } from './repositories/website-source/index.ts';
import {
  CLONE_CONTEXT_CHANGED,
  CLONE_SIGNED_OUT,
  createOwnerPreparation,
  createWebsiteClones,
} from './setup/clones/index.ts';
import type { SetupBackups, WorkflowSetups } from './setup/delivery/index.ts';
import { createOnboardingFolders } from './setup/folders/index.ts';
import type { AiProcesses } from './setup/launched-work/index.ts';

interface Options extends Pick<Place, 'profileFile'> {
  platform: DesktopPlatform;
  /**
   * Held as an object and not as a window, so that each use sees the window of that moment, or
   * none.
   */
  state: Pick<AppState, 'window'>;
  session: () => Session | undefined;
  locale: () => Locale;
  deviceId: () => Promise<string>;
  processes: AiProcesses;
  isAnswering: (orgId: string, chatId: string) => boolean;
  /** Answers a message in the window. */
  startRun: (run: RunInput) => Promise<unknown>;
  stopReply: (orgId: string, chatId: string) => Promise<void>;
  sources: WebsiteSources;
  /** Known later: they work with the copies that are kept here. */
  setups: () => Pick<WorkflowSetups, 'folder' | 'handle'>;
}

const BACKUP_SIGNED_OUT = 'Sign in before preparing a website backup.';

/** Builds what keeps copies of websites on this computer, and ties it to the rest of the app. */
export function createCopyServices(options: Options) {
  const { platform, profileFile, state, session, deviceId } = options;
  const native = platform.siteCopyNative;
  const root = profileFile('site-copies');
  const request = createCopyRequest();
  // Gives undefined when nobody is signed in, while a failed question to the cloud rejects.
  async function addressOf({ orgId: org, siteId: site }: CopyScope) {
    const person = session();
    return person && (await ask(person.api, copyRequests.source, { org, site })).url;
  }
  // Each call makes a new SiteCopyJobs, yet all of them work on the same jobs folder. What the
  // services share therefore lies on disk, not in this object.
  const place = async () => {
    const id = await deviceId();
    const text = ['way-back', 'orders'].map((name) =>
      systemReference(`system-skills/brightfen-project/${name}.md`),
    );
    const guide = { text: withLocalCommands(text.join('\n')), addressOf };
    const jobs = new SiteCopyJobs({ root: join(root, 'jobs'), deviceId: id, guide });
    return { root, deviceId: id, jobs, session, native, closePreview: closeCopyPreviewWindow };
  };

  let hasGuides = false;

  const backups = onFirstUse({
    session,
    signedOut: BACKUP_SIGNED_OUT,
    changed: 'The signed-in website copy context changed.',
    build: async () =>
      new WebsiteBackups({
        ...(await place()),
        request,
        // The session is read again here, because the person may have signed out since the service
        // was built.
        async waysBack() {
          const person = session();
          if (!person) throw new Error(BACKUP_SIGNED_OUT);
          return (await ask(person.api, copyRequests.waysBack, {})).backups;
        },
        showFolder: (path) => shell.showItemInFolder(path),
        installLocal: () => void shell.openExternal(LOCAL_GUIDE),
        async openPreview(url) {
          await openCopyPreviewWindow(url);
        },
      }),
  });

  const folders = createOnboardingFolders({
    root: profileFile('onboarding-folders'),
    session,
    sources: options.sources,
    installations: {
      // These stay wrapped in functions: naming options.setups().folder directly would ask for the
      // setups now, before they are known.
      discover: (...sought) => platform.localWordPress.discover(...sought),
      folder: (...site) => options.setups().folder(...site),
      setUp: (request) => options.setups().handle(request),
    },
    async choose(defaultPath) {
      const asked: OpenDialogOptions = {
        title: translate(options.locale(), 'native.chooseWebsiteFolder'),
        defaultPath,
        properties: ['openDirectory', 'createDirectory'],
      };
      // With a window the dialog belongs to it; without one it stands alone. Cancelling gives
      // undefined, not an error.
      const { canceled, filePaths } = await (state.window
        ? dialog.showOpenDialog(state.window, asked)
        : dialog.showOpenDialog(asked));
      return canceled ? undefined : filePaths[0];
    },
  });

  const clones = onFirstUse({
    session,
    signedOut: CLONE_SIGNED_OUT,
    changed: CLONE_CONTEXT_CHANGED,
    // Waits for the backups service because the clones use its space, so a failure to build
    // backups fails this as well.
    build: async () =>
      createWebsiteClones({
        ...(await place()),
        space: (await backups.get()).space,
        processes: options.processes,
        isAnswering: options.isAnswering,
        // Refused before the run begins, since its answer appears in the window.
        async startRun(run) {
          if (!state.window) throw new Error('Open the Trellane window to continue this work.');
          await options.startRun(run);
        },
        stopReply: options.stopReply,
        // Fits the clones' call to that of folders: the website's id is dropped, and the mode is
        // taken out of the workflow.
        chooseFolder: (action, orgId, _siteId, { website, workflow: { mode } }, selection) =>
          folders(action, orgId, website, mode, selection),
      }),
  });

  // Every entry calls get() only when it is used, so putting this object together builds neither
  // service.
  const setupBackups: SetupBackups = {
    readers: [
      async (...reading) => (await clones.get()).verifiedReceipt(...reading),
      async (...reading) => (await backups.get()).savedReceipt(...reading),
    ],
    earlier: async (...sought) => (await backups.get()).earlierReceipt(...sought),
    // The kind marks the request as coming from a setup, and the caller's signal and admit travel
    // with it.
    make: async (request, signal, admit) =>
      (await backups.get()).handle(request, { kind: 'setup', signal, admit }),
  };
  const verifyCopy: TaskTickOptions['verifyCopy'] = async (
    orgId,
    siteId,
    attempt,
    signal,
    progress,
    isAnew = false,
  ) => {
    // This and the sign-in check come before the first wait, so a task that can't run fails
    // without building the backups service.
    native.assertAvailable();
    const person = session();
    if (!person) throw new Error(BACKUP_SIGNED_OUT);
    const progressText = createProgressText();
    const { capturedAt, backupDirectory, links, gaps } = await verifyForTask(await backups.get(), {
      orgId,
      siteId,
      attempt,
      isAnew,
      signal,
      onProgress: (view) => progress(progressText(view)),
    });
    // Asks with the session taken at the start, not with that of whoever is signed in once the
    // verification is over.
    const missing = await unacceptedLinks(person.api, { org: orgId, site: siteId }, links);
    return { at: capturedAt, folder: backupDirectory, missing, gaps };
  };

  return {
    backups,
    clones,
    /** Once for each start of the app, which may have brought a newer guide than lies beside its backups. */
    async renewGuides() {
      if (hasGuides) return;
      // Set before the waiting begins, so a second call made meanwhile returns at once and doesn't
      // renew twice. It also stays set after a failure, so the next attempt comes with the next
      // start. Going through place() means that neither service is built for this.
      hasGuides = true;
      await (await place()).jobs.renewGuides();
    },
    verifyCopy,
    verifyOwnerPreparation: createOwnerPreparation({
      session,
      clones: clones.get,
      assertAvailable: native.assertAvailable,
    }),
    setupBackups: keepsCopies(native) ? setupBackups : undefined,
    stopBackups: () => backups.stop((service) => service.stop()),
    stopClones: () => clones.stop((service) => service.stop()),
  };
}
