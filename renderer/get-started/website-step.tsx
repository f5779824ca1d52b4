/*
 * Lets the person choose a website of one hosting or add a new one, and shows how the chosen one's
 * connection stands. An ADM Tools hosting is handed over to its own component. For the others, the
 * website and its readiness decide between the form for adding, the finished state and a waiting
 * state with a manual check. The choice itself is held by the parent: it goes up through onWebsite
 * and comes back as site.
 */
import type { Hosting, Website } from '../../shared/cloud/index.ts';
import { AddWebsite, CorrectAddress, checkWebsite, isAdmTools } from '../hostings/index.tsx';
import { BusyText, Button, Failure, SelectField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';
import { AdmWebsite } from './adm-website.tsx';
import { WebsiteState } from './website-state.tsx';

interface WebsiteStepProps {
  hosting: Hosting;
  site: Website | undefined;
  /**
   * Only matters once there is a site: it chooses between WebsiteState and the waiting view with
   * its check button.
   */
  isReady: boolean;
  /** A website is being added or checked: its choice stays. */
  isBusy: boolean;
  /** The host name that the person's AI proposes. */
  suggested: string | undefined;
  /**
   * An empty string stands for no website chosen, which brings up the form for adding one. The
   * selector's 'new' is turned into it.
   */
  onWebsite: (siteId: string) => void;
  onReviewHosting: () => void;
}

/** Which website of the hosting is set up. */
export function WebsiteStep(props: WebsiteStepProps) {
  const { hosting, site, isReady, isBusy, suggested, onWebsite, onReviewHosting } = props;
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  // Renamed because isBusy from the props locks the selector, while this one covers only the check
  // started here.
  const { isBusy: isChecking, failure, operate } = useOperation();
  const check = (website: Website) =>
    operate(async () => {
      // The refresh has to follow the check, since site comes from the workspace data and would
      // otherwise still show the state from before. If the check throws, the refresh is skipped.
      await checkWebsite(orgId, hosting, website, data);
      await store.refresh();
    });
  // Only this hosting's websites are offered; with none of them the selector is left out and the
  // form for adding stands alone.
  const sites = data.sites.filter(({ hosting_id }) => hosting_id === hosting.id);
  // Returns only after all hooks have run, so their order stays the same when the person moves
  // between kinds of hosting. The key gives each hosting a fresh component.
  if (isAdmTools(hosting))
    return <AdmWebsite key={hosting.id} hosting={hosting} site={site} onWebsite={onWebsite} />;
  return (
    <>
      {sites.length > 0 && (
        <SelectField
          label={t('onboarding.WebsiteOnboardingContinueSettingUpAWebsite')}
          disabled={isBusy}
          value={site?.id ?? 'new'}
          options={[
            { value: 'new', label: t('onboarding.WebsiteOnboardingAddAWebsiteFromThisHosting') },
            ...sites.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onValueChange={(value) => onWebsite(value === 'new' ? '' : value)}
        />
      )}
      {!site && (
        <AddWebsite
          key={hosting.id}
          hostingId={hosting.id}
          suggested={suggested}
          onManageHosting={onReviewHosting}
          onWebsite={(siteId) => onWebsite(siteId)}
        />
      )}
      {site && isReady && <WebsiteState site={site} />}
      {site && !isReady && (
        <div className="flex flex-col items-start gap-3">
          <p>{site.url}</p>
          <Failure text={site.last_check_error} />
          <CorrectAddress key={site.id} site={site} />
          <p role="status">{t('onboarding.WebsiteOnboardingWaitingForTheWebsiteConnectionTo')}</p>
          <Button variant="outline" disabled={isChecking} onClick={() => check(site)}>
            <BusyText
              busy={isChecking}
              idle={t('onboarding.WebsiteOnboardingCheckConnection')}
              working={t('onboarding.OnboardingWebsiteCheckingConnection')}
            />
          </Button>
          <Failure text={failure} />
          <Button variant="link" onClick={onReviewHosting}>
            {t('onboarding.WebsiteOnboardingReviewHostingConnection')}
          </Button>
        </div>
      )}
    </>
  );
}
