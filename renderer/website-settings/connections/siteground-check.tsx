/*
 * Starts a connection check for one website and shows either its progress or the recorded result.
 * The run state is fetched by hosting, so it may concern another website, and purpose and domain
 * decide whether it counts as this one's. While its own run is active the message comes from that
 * run, and otherwise from the snapshot.
 */
import type { Website } from '../../../shared/cloud/index.ts';
import { connectionActive, useHostingRun } from '../../guided-connections/index.ts';
import { Button, Failure } from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import { healthSummary, websiteHealth } from '../../websites/index.ts';
import { useAi, useOperation, useWorkspace } from '../../window/index.ts';

/** Has the app on this computer look for the website on its SiteGround server, and follows how that goes. */
export function SiteGroundCheck({ site }: { site: Website }) {
  const t = useT();
  const { data } = useWorkspace();
  const { selection } = useAi();
  const { state, start } = useHostingRun(site.hosting_id);
  const { failure, operate } = useOperation();
  // If the bridge is missing, the start button is disabled and the optional call for stopping does
  // nothing.
  const bridge = window.trellane;
  // URL.parse returns null for an unreadable address instead of throwing. The domain is then
  // undefined, which disables the start button.
  const targetDomain = URL.parse(site.url)?.hostname;
  const own =
    state?.purpose === 'website' && state.targetDomain === targetDomain ? state : undefined;
  const isActive = connectionActive(own);
  // The website's own run is over without being complete. Its message is shown as the last attempt
  // unless it merely repeats the recorded error.
  const hasEnded = own && !isActive && own.status !== 'complete';
  const grant = data.website_grants.find(({ site_id }) => site_id === site.id);
  const isVerified = site.status === 'verified';
  // A verified website gets a summary of its health and its last check, any other one the text
  // that it is ready to be checked.
  const recorded = isVerified
    ? healthSummary(websiteHealth(site, grant), site.last_check_at)
    : t('websites.SiteGroundWebsiteConnectionReadyToCheckThisWordPressInstallation');
  // Holds a translation key and not a text; the button translates it, or the key for a running
  // check.
  const idle = isVerified
    ? 'websites.SiteGroundWebsiteConnectionTestWebsiteAccess'
    : 'websites.SiteGroundWebsiteConnectionConnectWebsite';

  // Starting is blocked by any active run in the state, even one for another website of the
  // hosting. The button's label and the stop button look at the website's own run, so a foreign
  // run cannot be stopped from here.
  return (
    <section
      aria-label={t('websites.SiteGroundWebsiteConnectionWebsiteConnection')}
      className="source-card"
    >
      <h3 className="font-semibold text-strong">
        {t('websites.SiteGroundWebsiteConnectionConnectionCheck')}
      </h3>
      <p role="status">{isActive ? ownedCopy(own?.message ?? '') : recorded}</p>
      {!isActive && <Failure text={site.last_check_error ?? ''} />}
      {hasEnded && own.message !== site.last_check_error && (
        <p>
          {t('websites.SiteGroundWebsiteConnectionLastAttemptFromThisApp', {
            message: ownedCopy(own.message),
          })}
        </p>
      )}
      <p className="text-muted">
        {t('websites.SiteGroundWebsiteConnectionThisChecksTheWebsiteAddressInstallation')}
      </p>
      <div className="flex gap-2">
        <Button
          variant="outline"
          disabled={connectionActive(state) || !bridge || !targetDomain}
          onClick={() => start({ targetDomain, ...(selection && { selection }) })}
        >
          {t(isActive ? 'websites.SiteGroundWebsiteConnectionCheckingWebsite' : idle)}
        </Button>
        {isActive && own && (
          <Button
            variant="outline"
            onClick={() =>
              operate(async () => bridge?.hostingConnector({ action: 'stop', runId: own.runId }))
            }
          >
            {t('websites.SiteGroundWebsiteConnectionStopChecking')}
          </Button>
        )}
      </div>
      <Failure text={failure} />
    </section>
  );
}
