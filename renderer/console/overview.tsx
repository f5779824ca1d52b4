import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { RepositoryRequests } from '../github/index.tsx';
import { Button, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { AwaitsAccess } from '../websites/index.ts';
import { usePerson, useStore, useWindowStore } from '../window/index.ts';
import { sectionAddress } from './address.ts';
import { PrepareClientWorkspace } from './prepare-client-workspace.tsx';

const SHOWN_WEBSITES = 5;

/** The first page: the workspace's websites, its team, and the app in which the work is done. */
export function Overview() {
  const t = useT();
  const { email } = usePerson();
  const { workspaces, workspacesLoaded, orgId, readyOrg, data, error } = useStore(useWindowStore());
  const workspace = workspaces.find(({ id }) => id === orgId);
  const isReady = orgId ? readyOrg === orgId : workspacesLoaded;
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-6 p-6">
      <RepositoryRequests />
      {email.toLowerCase() === SUPPORT_ADDRESS && <PrepareClientWorkspace />}
      <header>
        <h1 className="font-semibold text-strong text-title">
          {workspace?.name ?? t('settings.AccountHomeYourTrellaneAccount')}
        </h1>
        <p className="text-muted">{t('settings.AccountHomeManageYourWebsitesTeamAccessAnd')}</p>
      </header>
      <section className="flex flex-col items-start gap-3">
        <div className="flex w-full items-center gap-3">
          <h2 className="me-auto text-strong">{t('settings.AccountHomeYourWebsites')}</h2>
          <a href={sectionAddress('websites', orgId)} className="text-accent hover:underline">
            {t('settings.AccountHomeViewAllWebsites')}
          </a>
        </div>
        {!isReady && !error && <Loading>{t('settings.AccountHomeLoadingYourWorkspace')}</Loading>}
        {isReady && data.sites.length > 0 && (
          <ul className="action-rows w-full">
            {data.sites.slice(0, SHOWN_WEBSITES).map(({ id, name, url }) => (
              <li key={id}>
                <a
                  href={sectionAddress('website-settings', orgId, {
                    site: id,
                    section: 'connections',
                  })}
                  className="flex flex-1 items-center gap-3"
                >
                  <span className="me-auto">
                    <strong className="block text-strong">{name}</strong>
                    <small className="text-muted">{url}</small>
                  </span>
                  {t('settings.AccountHomeSettings')}
                </a>
              </li>
            ))}
          </ul>
        )}
        {isReady && data.awaits_access && <AwaitsAccess />}
        {isReady && !data.sites.length && !data.awaits_access && orgId && (
          <>
            <p className="text-muted">{t('settings.AccountHomeNoWebsitesHaveBeenAddedTo')}</p>
            <Button asChild>
              <a href={sectionAddress('websites', orgId)}>{t('settings.AccountHomeAddAWebsite')}</a>
            </Button>
          </>
        )}
        {isReady && !orgId && (
          <p className="text-muted">{t('settings.AccountHomeAcceptAnInvitationToAShared')}</p>
        )}
      </section>
      {!data.shared && (
        <a href={sectionAddress('team', orgId)} className="rounded-lg border border-line p-4">
          <strong className="block text-strong">{t('settings.AccountHomeTeamAccess')}</strong>
          <span className="text-muted">
            {t('settings.AccountHomeManageTeammatesAndInvitations')}
          </span>
        </a>
      )}
      <section className="flex flex-col items-start gap-2">
        <h2 className="text-strong">{t('settings.AccountHomeWorkInTheMacApp')}</h2>
        <p className="text-muted">{t('settings.AccountHomeUseTheSameAccountInTrellane')}</p>
        <a href="/download/mac" className="text-accent hover:underline">
          {t('settings.AccountHomeDownloadTrellaneForMac')}
        </a>
      </section>
    </div>
  );
}
