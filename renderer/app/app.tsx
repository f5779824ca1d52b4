/*
 * Decides what the whole window shows and owns the state that reaches across its pages. A
 * WindowStore made once holds the person and the workspace; the route, the AI tools and the
 * session come from hooks, and all of it goes down through WindowContexts. Rendering falls through
 * in a fixed order: waiting, a session that could not be made out, signing in, then the workbench
 * on the desktop or the account's home on the web. Signing out first gathers what would be lost,
 * asks if there is something to tell, and then ends the session.
 */
import { LoaderCircle } from 'lucide-react';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { runningHereTexts } from '../../shared/texts/index.ts';
import { BackgroundChatScope, forgetConversations, ProviderInteraction } from '../chat/index.tsx';
import { outdatedEvent } from '../cloud/index.ts';
import { AccountHome } from '../console/index.tsx';
import { AccountConnectionsProvider } from '../github/index.tsx';
import { HostingRunsProvider } from '../guided-connections/index.ts';
import { ConfirmDialog, Contained } from '../kit/index.ts';
import { applyLanguage, getLocale, useT } from '../language/index.ts';
import { LinkTarget } from '../markdown/index.tsx';
import {
  AuthPage,
  hasAuthContinuation,
  signOut as signOutOfWeb,
  UnknownSession,
} from '../sign-in/index.tsx';
import { UpdateToast } from '../updates/index.ts';
import {
  type Navigate,
  SetupVisitContext,
  useStore,
  useWindowEvent,
  WindowContexts,
  WindowStore,
} from '../window/index.ts';
import { type WebsiteRequest, Workbench } from '../workbench/index.ts';
import { CreateWorkspace } from './create-workspace.tsx';
import { PageSwitch } from './page-switch.tsx';
import { hasUnsavedWords } from './unsaved-words.ts';
import { startUsageAnalytics, type UsageAnalytics } from './usage/index.ts';
import { useArrival } from './use-arrival.ts';
import { useForegroundRefresh, useTaskTick } from './use-background-work.ts';
import { useMove } from './use-move.ts';
import { useProviders } from './use-providers.ts';
import { useRoute } from './use-route.ts';
import { useSession } from './use-session.ts';
import { useSetupVisits } from './use-setup-visits.ts';

/**
 * The bridge is there only in the desktop app, and its presence decides between the two for as
 * long as the window lives.
 */
const desktop = Boolean(window.trellane);

/** The whole window: the sign-in page, or the workbench of the selected workspace. */
export function App() {
  const t = useT();
  // The initializer runs once, so every render shares one store. On the desktop the address is not
  // read, and the false that leaves becomes undefined.
  const [store] = useState(() => new WindowStore((!desktop && workspaceInAddress()) || undefined));
  const state = useStore(store);
  const { user, orgId, data, readyOrg, error } = state;
  const { route, push, replace } = useRoute();
  /** What is lost with the sign-out that somebody has asked for. */
  const [leaving, setAskingToLeave] = useState<{
    hasWords: boolean;
    running: string[];
    /** The folder of the backups that stay. */
    backups: string | null;
  }>();
  // Not the same as leaving: that one holds the open question, this one is true while the sign-out
  // itself runs.
  const [isLeaving, setLeaving] = useState(false);
  const { loading, unknown, checkSession } = useSession(store, {
    isSignedIn: Boolean(user),
    isLeaving,
  });
  const ai = useProviders();
  const { refreshProvider } = ai;
  // Set by useArrival or by openConnection, and handed on to Workbench.
  const [websiteRequest, setWebsiteRequest] = useState<WebsiteRequest>();
  const [isCreating, setCreating] = useState(false);

  useArrival({
    store,
    state,
    route,
    replaceRoute: replace,
    requestWebsite: setWebsiteRequest,
    refreshProvider,
  });
  useTaskTick(state, !loading);
  useForegroundRefresh(store, state, refreshProvider);
  useMove(store, state, { route, replace });
  useWindowEvent(outdatedEvent, () => store.refresh({ silent: true }));
  useEffect(() => {
    // On the web a workspace can be named in the address, before anybody is known.
    store.refresh();
  }, [store]);

  const setup = useSetupVisits(route, store.scopeKey, push);
  const { enter } = setup;
  // For a hosting connection the second argument is the hosting's id and the third its section;
  // for other pages the second is the section and the third is dropped. So
  // navigate('hosting-connection', 'h1', 'connection') leads to hostingId 'h1' with section
  // 'connection'.
  const navigate: Navigate = useCallback(
    (page, section, detail) => {
      store.agentReads.cancel();
      enter(page);
      push(
        page === 'hosting-connection'
          ? { page, hostingId: section, section: detail }
          : { page, section },
      );
    },
    [store, push, enter],
  );
  // Memoized, as is the workspace below, so that a render of App alone does not hand a new object
  // to everything that reads these contexts.
  const navigation = useMemo(() => ({ route, navigate }), [route, navigate]);
  // An empty orgId means that no workspace is selected, and it must not pass as ready just because
  // readyOrg is empty too. After a switch this is false until readyOrg has caught up.
  const ready = orgId !== '' && readyOrg === orgId;
  const workspace = useMemo(() => ({ orgId, data, ready }), [orgId, data, ready]);

  const isShown = !loading;
  const shownPage = user ? route.page : 'account';
  // Kept as state so that its arrival runs the next effect again; otherwise a screen already shown
  // by then would go untold.
  const [usage, setUsage] = useState<UsageAnalytics>();
  useEffect(() => {
    const analytics = startUsageAnalytics(desktop ? 'desktop' : 'web');
    setUsage(analytics);
    return analytics.stop;
  }, []);
  // Waits for the end of loading, since until then a missing user does not yet mean signed out and
  // would be told as 'account'.
  useEffect(() => {
    if (isShown) usage?.screen(shownPage);
  }, [usage, isShown, shownPage]);

  // Whoever signs out leaves at once; what still runs for them ends out of sight.
  if (loading || isLeaving)
    return (
      <div
        role="status"
        // Nothing can be pressed here, so all of it moves the window.
        className="flex h-full items-center justify-center gap-2 text-muted [-webkit-app-region:drag]"
      >
        <LoaderCircle className="size-4 animate-spin" />
        {/* Whose language it is shows with the person. */}
        <span className={isLeaving ? undefined : 'sr-only'}>
          {t(isLeaving ? 'common.AppSigningOut' : 'common.AppOpeningYourWorkspace')}
        </span>
      </div>
    );
  // Comes before the sign-in page, because there may well be a session here: the person gets
  // another try instead of a form. The hooks of App all stand above these returns, as React needs
  // the same ones in every render.
  if (!user && unknown) return <UnknownSession reason={unknown.reason} onRetry={checkSession} />;
  // On the web even somebody signed in stays on this page while the address carries a sign-in
  // still to be finished.
  if (!user || (!desktop && hasAuthContinuation(window.location)))
    return (
      <AuthPage
        user={user}
        notice={error}
        onDone={() => {
          // The route changes before the session is checked, so that the workbench opens on the
          // chat and not on an older page.
          if (desktop) replace({ page: 'chat' });
          return checkSession();
        }}
      />
    );

  // Asks only where there is something to tell, and otherwise signs out at once. A bridge that is
  // absent or fails counts as having nothing to tell, so it cannot keep anybody from leaving.
  async function askToSignOut({ id }: { id: string }) {
    const here = await window.trellane?.runningHere().catch(() => {});
    const running = runningHereTexts(getLocale(), here ?? {});
    const hasWords = await hasUnsavedWords(id);
    // A computer that keeps no backups has none to name.
    const backups = (await window.trellane?.backupFolder().catch(() => null)) ?? null;
    if (hasWords || running.length || backups) setAskingToLeave({ hasWords, running, backups });
    else await signOut(id);
  }

  // Closes the question and shows the waiting screen before the first await. The conversations are
  // forgotten only once the session has ended, and the address is changed before the store loses
  // its person, so that the sign-in page does not come up over the old one.
  async function signOut(personId: string) {
    setAskingToLeave(undefined);
    store.refuse('');
    setLeaving(true);
    try {
      await (window.trellane ? window.trellane.auth('sign-out') : signOutOfWeb());
      await forgetConversations(personId);
      applyLanguage(null);
      // The address may name something of this person's, which is no place for the next one to begin.
      if (desktop) replace({ page: 'chat' });
      else window.history.replaceState(null, '', '/sign-in');
      store.signedInAs(undefined);
    } catch {
      // The main process may have given up the session all the same: show what is true.
      if (desktop) await checkSession();
      // Read from the store anew, because the user of this closure is the one from before the
      // session was checked. If they are gone by now, the sign-out has worked and no failure is
      // told.
      if (store.getState().user) store.refuse(t('common.AppCouldNotSignOutPleaseTry'));
    } finally {
      // Runs on both paths; without it a failed sign-out would leave the window waiting for good.
      setLeaving(false);
    }
  }

  // Without a website the hosting's own page opens. With one, the request names the website
  // together with its workspace, and the page that opens is the website's settings.
  function openConnection(hostingId: string, siteId: string | undefined) {
    if (!siteId) return navigate('hosting-connection', hostingId, 'connection');
    setWebsiteRequest({ id: siteId, orgId });
    navigate('website-settings', 'connections');
  }

  // A changed accountIdentity remounts everything below its key, so component state does not pass
  // from one account to the next; workbenchKey does so for the workbench alone. The dialogs stand
  // outside the workbench and outlast its remounting.
  return (
    <WindowContexts {...{ store, person: user, workspace, navigation, ai }}>
      <AccountConnectionsProvider key={store.accountIdentity}>
        {desktop ? (
          <BackgroundChatScope identity={store.accountIdentity}>
            <HostingRunsProvider onOpen={openConnection} otherwise={<UpdateToast />}>
              {/* Replies and Actions go on behind it. */}
              <Contained key={store.workbenchKey}>
                <Workbench
                  websiteRequest={websiteRequest}
                  onNewWorkspace={() => setCreating(true)}
                  onSignOut={() => askToSignOut(user)}
                >
                  <SetupVisitContext value={setup.visit}>
                    <PageSwitch onNewWorkspace={() => setCreating(true)} />
                  </SetupVisitContext>
                </Workbench>
              </Contained>
            </HostingRunsProvider>
          </BackgroundChatScope>
        ) : (
          <Contained>
            <AccountHome onSignOut={() => askToSignOut(user)} />
          </Contained>
        )}
        <Contained isAbove>
          <ProviderInteraction />
        </Contained>
        {desktop && (
          <Contained otherwise={null}>
            <LinkTarget />
          </Contained>
        )}
        <Contained isAbove>
          {leaving && (
            <ConfirmDialog
              title={t(leavingTitle(leaving))}
              description={[
                ...leaving.running,
                leaving.hasWords && t('common.signOutUnsavedDescription'),
                leaving.backups && t('common.signOutBackupsDescription'),
              ]
                .filter(Boolean)
                .join(' ')}
              keep={t('common.signOutStay')}
              confirm={t('common.SidebarSignOut')}
              isBusy={false}
              onKeep={() => setAskingToLeave(undefined)}
              onConfirm={() => signOut(user.id)}
            >
              {leaving.backups && <p className="wrap-anywhere">{leaving.backups}</p>}
            </ConfirmDialog>
          )}
          {isCreating && (
            <CreateWorkspace
              onCreated={(id) => store.refreshWorkspaces(id)}
              onClose={() => setCreating(false)}
            />
          )}
        </Contained>
      </AccountConnectionsProvider>
    </WindowContexts>
  );
}

/**
 * Running work comes before unsaved words, and those before backups. The dialog opens only where
 * at least one of the three holds, so with the first two absent it must be the backups.
 */
function leavingTitle({ running, hasWords }: { running: string[]; hasWords: boolean }) {
  if (running.length) return 'common.signOutRunning';
  return hasWords ? 'common.signOutUnsaved' : 'common.signOutBackups';
}

/**
 * A missing parameter gives null, turned into undefined here. '?workspace=' gives an empty text,
 * which the store's initializer turns into undefined as well.
 */
const workspaceInAddress = () =>
  new URLSearchParams(window.location.search).get('workspace') ?? undefined;
