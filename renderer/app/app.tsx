import { LoaderCircle } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { BackgroundChatScope, ProviderInteraction } from '../chat/index.tsx';
import { AccountConnectionsProvider } from '../connections/index.tsx';
import { applyLanguage, useT } from '../language/index.ts';
import { AuthPage, hasAuthContinuation, signOut as signOutOfWeb } from '../sign-in/index.tsx';
import { type Navigate, type WebsiteRequest, Workbench } from '../workbench/index.ts';
import { CreateWorkspace } from './create-workspace.tsx';
import { PageSwitch, pageTitle } from './page-switch.tsx';
import { useArrival } from './use-arrival.ts';
import { useForegroundRefresh, useTaskTick } from './use-background-work.ts';
import { useProviders } from './use-providers.ts';
import { useRoute } from './use-route.ts';
import { useSession } from './use-session.ts';
import { WebHome } from './web-home.tsx';
import { WindowStore } from './window-store.ts';

const desktop = Boolean(window.trellane);

/** The whole window: the sign-in page, or the workbench of the selected workspace. */
export function App() {
  const t = useT();
  const [store] = useState(() => new WindowStore((!desktop && workspaceInAddress()) || undefined));
  const state = useSyncExternalStore(store.subscribe, store.getState);
  const { user, orgId, data, workspaces, busy, error } = state;
  const { route, push, replace } = useRoute();
  const { loading, failure, checkSession } = useSession(store, Boolean(user));
  const { providers, selection, selectModel, refreshProvider } = useProviders();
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
  useTaskTick(state);
  useForegroundRefresh(store, state, refreshProvider);
  useEffect(() => {
    // On the web a workspace can be named in the address, before anybody is known.
    store.refresh();
  }, [store]);

  if (loading)
    return (
      <div
        role="status"
        // Nothing can be pressed here, so all of it moves the window.
        className="flex h-full items-center justify-center gap-2 text-muted [-webkit-app-region:drag]"
      >
        <LoaderCircle className="size-4 animate-spin" />
        {t('common.AppOpeningYourWorkspace')}
      </div>
    );
  if (!user || (!desktop && hasAuthContinuation(window.location)))
    return (
      <AuthPage
        user={user}
        notice={error || failure}
        onDone={() => {
          if (desktop || !hasAuthContinuation(window.location)) replace({ page: 'chat' });
          return checkSession();
        }}
      />
    );

  const navigate: Navigate = (page, section, detail) => {
    store.agentReads.cancel();
    push(
      page === 'hosting-connection'
        ? { page, hostingId: section, section: detail }
        : { page, section },
    );
  };

  async function signOut() {
    try {
      await (window.trellane ? window.trellane.auth('sign-out') : signOutOfWeb());
      applyLanguage(null);
      // The address may name something of this person's, which is no place for the next one to begin.
      if (desktop) replace({ page: 'chat' });
      else window.history.replaceState(null, '', '/sign-in');
      store.signedInAs(undefined);
    } catch {
      // The main process may have given up the session all the same: show what is true.
      await checkSession();
      store.fail(t('common.AppCouldNotSignOutPleaseTry'));
    }
  }

  if (!desktop) return <WebHome email={user.email} error={error} onSignOut={signOut} />;

  const { scopeKey } = store;
  /** For what a screen does later: by then it may belong to another person or workspace. */
  const inScope =
    <Values extends unknown[]>(act: (...values: Values) => void) =>
    (...values: Values) => {
      if (store.scopeKey === scopeKey) act(...values);
    };
  const ready = orgId !== '' && state.readyOrg === orgId;

  return (
    <AccountConnectionsProvider key={store.accountIdentity}>
      <BackgroundChatScope identity={store.accountIdentity}>
        <Workbench
          key={scopeKey}
          user={user}
          workspaces={workspaces}
          orgId={orgId}
          data={data}
          ready={ready}
          page={route.page}
          providers={providers}
          selection={selection}
          busy={busy}
          error={error}
          titleOverride={pageTitle(route, data)}
          websiteRequest={websiteRequest}
          onSelectModel={selectModel}
          onWorkspace={(id) => store.selectWorkspace(id)}
          onNewWorkspace={() => setCreating(true)}
          onSignOut={signOut}
          onNavigate={navigate}
          onBusy={(running) => store.setBusy(running)}
          onRefresh={() => store.retry()}
          onChatCreated={inScope((org, chat) => store.includeChat(org, chat))}
          onChatRenamed={inScope((org, chatId, title) => store.renameChat(org, chatId, title))}
        >
          {() => (
            <PageSwitch
              route={route}
              ready={ready}
              error={error}
              onRetry={() => store.retry()}
              settings={{ data, providers, refreshProvider }}
            />
          )}
        </Workbench>
      </BackgroundChatScope>
      <ProviderInteraction />
      {isCreating && (
        <CreateWorkspace
          onCreated={(id) => store.refreshWorkspaces(id)}
          onClose={() => setCreating(false)}
        />
      )}
    </AccountConnectionsProvider>
  );
}

const workspaceInAddress = () =>
  new URLSearchParams(window.location.search).get('workspace') ?? undefined;
