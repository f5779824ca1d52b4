/*
 * Draws the console's landing page from the window's store: a few websites with links to their
 * settings, a way to the team, and the app download. It is shown before a workspace is ready and
 * also when there is none, so the websites section chooses between loading, list, request for
 * access, empty and invitation texts. Its links are plain addresses from `sectionAddress`, and
 * following one loads the next page as a new document.
 */
import { Globe } from 'lucide-react';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { RepositoryRequests } from '../github/index.tsx';
import { Button, Empty, Loading, PageTop, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { appDownload } from '../this-computer/index.ts';
import { AwaitsAccess } from '../websites/index.ts';
import { usePerson, useStore, useWindowStore } from '../window/index.ts';
import { sectionAddress } from './address.ts';
import { PrepareClientWorkspace } from './prepare-client-workspace.tsx';

/**
 * With eight websites, the first five in the store's order are listed, and the link above the list
 * leads to the rest.
 */
const SHOWN_WEBSITES = 5;

/** The first page: the workspace's websites, its team, and the app in which the work is done. */
export function Overview() {
  const t = useT();
  // Compared in lower case with `SUPPORT_ADDRESS`, so that constant has to be in lower case itself
  // for the client form to appear.
  const { email } = usePerson();
  const { workspaces, workspacesLoaded, orgId, readyOrg, data, error } = useStore(useWindowStore());
  // Undefined while nothing is chosen or the list does not hold the id yet. The heading then names
  // the account instead.
  const workspace = workspaces.find(({ id }) => id === orgId);
  // Ready has two meanings here. With a workspace, its own data must have arrived; without one, it
  // is enough that the list has loaded, and the invitation text can be shown. If `w2` is chosen
  // while `readyOrg` is still `w1`, the page waits rather than list the websites of `w1`.
  const isReady = orgId ? readyOrg === orgId : workspacesLoaded;
  // An error ends the loading text even though nothing is ready. The request for access can stand
  // below a list of websites, but it takes the place of the empty text, which also needs a
  // workspace to add a website to.
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-6 p-6">
      <PageTop
        title={workspace?.name ?? t('settings.AccountHomeYourTrellaneAccount')}
        text={t('settings.AccountHomeManageYourWebsitesTeamAccessAnd')}
      />
      <RepositoryRequests />
      {email.toLowerCase() === SUPPORT_ADDRESS && <PrepareClientWorkspace />}
      <Section
        title={t('settings.AccountHomeYourWebsites')}
        actions={
          <a href={sectionAddress('websites', orgId)} className="text-accent hover:underline">
            {t('settings.AccountHomeViewAllWebsites')}
          </a>
        }
      >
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
          <Empty icon={Globe} text={t('settings.AccountHomeNoWebsitesHaveBeenAddedTo')}>
            <Button asChild>
              <a href={sectionAddress('websites', orgId)}>{t('settings.AccountHomeAddAWebsite')}</a>
            </Button>
          </Empty>
        )}
        {isReady && !orgId && (
          <p className="text-muted">{t('settings.AccountHomeAcceptAnInvitationToAShared')}</p>
        )}
      </Section>
      {!data.shared && (
        <a href={sectionAddress('team', orgId)} className="rounded-lg border border-line p-4">
          <strong className="block text-strong">{t('settings.AccountHomeTeamAccess')}</strong>
          <span className="text-muted">
            {t('settings.AccountHomeManageTeammatesAndInvitations')}
          </span>
        </a>
      )}
      <Section title={t('settings.AccountHomeWorkInTheMacApp')} className="items-start">
        <p className="text-muted">{t('settings.AccountHomeUseTheSameAccountInTrellane')}</p>
        <a href={appDownload()} className="text-accent hover:underline">
          {t('settings.AccountHomeDownloadTrellaneForMac')}
        </a>
      </Section>
    </div>
  );
}
