/*
 * Picks what fills the main area for a section. The checks run in a fixed order: pages that cope
 * without a workspace, then readiness, then access, and last the page itself. Pages of the
 * console's own are named here, and the others come from the app's page list.
 */
import { PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { pageEntry, whenOpened } from '../pages/index.ts';
import { useStore, useWindowStore } from '../window/index.ts';
import { type Section, sectionAddress } from './address.ts';
import { Overview } from './overview.tsx';
import { MEMBERS_ONLY } from './sidebar.tsx';

/**
 * The import runs inside the callback, so these pages are not part of the code that is loaded at
 * first.
 */
const ConsoleSettings = whenOpened(
  async () => (await import('./console-settings.tsx')).ConsoleSettings,
);
const Schedules = whenOpened(async () => (await import('./schedules.tsx')).Schedules);
const Websites = whenOpened(async () => (await import('./websites.tsx')).Websites);

/** The page of a section, or why it can't be shown now. */
export function SectionContent({ section, title }: { section: Section; title: string }) {
  const t = useT();
  const { orgId, readyOrg, workspacesLoaded, data, error } = useStore(useWindowStore());
  // Before the readiness check, because these two have their own texts for a workspace that is
  // loading or absent.
  if (section === 'settings') return <ConsoleSettings />;
  if (section === 'account') return <Overview />;
  const isReady = orgId !== '' && readyOrg === orgId;
  if (!isReady && section !== 'contact')
    return (
      <Page title={title}>
        <p role="status">{t(whatIsMissing())}</p>
      </Page>
    );
  // The sidebar leaves these entries out, but their addresses can still be opened directly.
  if (data.shared && MEMBERS_ONLY.includes(section))
    return (
      <Page title={t('settings.AccountHomeWorkspaceManagementUnavailable')}>
        <p>{t('settings.AccountHomeYourAccessIsLimitedToThe')}</p>
        <a href={sectionAddress('websites', orgId)} className="text-accent hover:underline">
          {t('settings.AccountHomeViewSharedWebsites')}
        </a>
      </Page>
    );
  if (section === 'websites') return <Websites />;
  if (section === 'schedules') return <Schedules />;
  const { screen: Screen } = pageEntry(section);
  return <Screen />;

  function whatIsMissing() {
    // Without an error, a chosen workspace or an unfinished list means that waiting will help. The
    // texts below are for when it won't.
    if (!error && (!workspacesLoaded || orgId)) return 'settings.AccountHomeLoadingYourWorkspace';
    if (section === 'connectors') return 'settings.AccountHomeChooseAnAvailableWorkspaceToManage';
    return error
      ? 'settings.AccountHomeWorkspaceDataIsUnavailableTryLoading'
      : 'settings.AccountHomeAcceptAWorkspaceOrWebsiteInvitation';
  }
}

function Page({ title, children }: { title: string; children: React.ReactNode }) {
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-3 p-6">
      <PageTop title={title} />
      {children}
    </div>
  );
}
