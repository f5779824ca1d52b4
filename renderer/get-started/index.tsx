import { editsWorkspace } from '../../shared/cloud/index.ts';
import {
  useNavigation,
  usePerson,
  useSelectedWebsite,
  useSetupVisit,
  useWorkspace,
} from '../window/index.ts';
import { ClientRepoSetup } from './client-repo-setup.tsx';
import { SharedWebsites } from './shared-websites.tsx';
import { SetupWizard } from './wizard.tsx';

/**
 * The pages "get-started" and "websites": a website is set up, step by step. Whoever takes over a prepared one is led
 * through their own part of it on the first.
 */
export function GetStarted() {
  const { id } = usePerson();
  const { orgId, data } = useWorkspace();
  const { number } = useSetupVisit();
  const { route } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  const handedOver = selectedSiteId
    ? data.handoff_sites.find(({ siteId }) => siteId === selectedSiteId)
    : data.handoff_sites[0];
  if (route.page === 'get-started' && handedOver?.connectionReady)
    return <ClientRepoSetup key={`${id} ${orgId} ${handedOver.siteId}`} site={handedOver} />;
  return editsWorkspace(data) ? (
    <SetupWizard key={`${id} ${orgId} ${number}`} />
  ) : (
    <SharedWebsites />
  );
}
