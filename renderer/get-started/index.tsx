import { editsWorkspace } from '../../shared/cloud/index.ts';
import { Button, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import {
  useNavigation,
  usePerson,
  useSelectedWebsite,
  useSetupVisit,
  useWorkspace,
} from '../window/index.ts';
import { ClientRepoSetup } from './client-repo-setup.tsx';
import { SetupWizard } from './wizard.tsx';

/**
 * The pages "get-started" and "websites": a website is set up, step by step. Whoever takes over a prepared one is led
 * through their own part of it on the first.
 */
export function GetStarted() {
  const t = useT();
  const { id } = usePerson();
  const { orgId, data } = useWorkspace();
  const { number, finishLater } = useSetupVisit();
  const { route } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  const handedOver = selectedSiteId
    ? data.handoff_sites.find(({ siteId }) => siteId === selectedSiteId)
    : data.handoff_sites[0];
  if (route.page === 'get-started' && handedOver?.connectionReady)
    return <ClientRepoSetup key={`${id} ${orgId} ${handedOver.siteId}`} site={handedOver} />;
  const mayEdit = editsWorkspace(data);
  if (mayEdit) return <SetupWizard key={`${id} ${orgId} ${number}`} />;
  const count = data.sites.length;
  return (
    <div className="mx-auto flex max-w-180 flex-col items-start gap-4 p-6">
      {count ? (
        <PageTop
          title={t('onboarding.websitesReady')}
          text={t('onboarding.websitesReadyText', { count })}
        />
      ) : (
        <PageTop
          title={t('onboarding.WebsiteOnboardingSetUpAWebsite')}
          text={t('onboarding.WebsiteOnboardingAWorkspaceOwnerAdministratorOrEditor')}
        />
      )}
      <Button onClick={finishLater}>{t('onboarding.WebsiteOnboardingBackToWorkspace')}</Button>
    </div>
  );
}
