/*
 * Puts a website and its partners into a production and a staging section, with the website itself
 * in the section that fits its role. usePartners derives that role from the snapshot and loads the
 * delivery settings to find the partners. Until they have loaded, staging cannot be set up from
 * here. A partner is shown with the same environment panel in the opposite role, plus a link that
 * makes it the selected website.
 */
import { Fragment } from 'react';
import {
  actionRequests,
  editsWorkspace,
  managesWorkspace,
  type Website,
} from '../../../shared/cloud/index.ts';
import { providerOf } from '../../../shared/hosting-providers.ts';
import { asActionsChange, useRemote } from '../../cloud/index.ts';
import { stagingWebsite } from '../../delivery/index.ts';
import { Button, Failure, Loading, Section } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../../window/index.ts';
import { WebsiteEnvironment } from './environment.tsx';
import { SiteGroundCheck } from './siteground-check.tsx';
import { WebsiteAccess } from './website-access.tsx';

interface WebsiteConnectionsProps {
  site: Website;
  /**
   * Called from the staging section, whose button appears for a production website when the person
   * may edit the workspace.
   */
  onSetUpStaging: () => void;
}

/** Where a website lives, together with its staging or production partner, and whether it is in use at all. */
export function WebsiteConnections({ site, onSetUpStaging }: WebsiteConnectionsProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { navigate } = useNavigation();
  const { role, isKnown, error, reload, partners } = usePartners(site);
  // Two separate rights: this one decides whether the access section appears, the next one whether
  // staging can be set up.
  const mayChange = managesWorkspace(data);
  const mayManage = editsWorkspace(data);
  const isStaging = role === 'staging';
  // Partners found in the snapshot show even before the settings have loaded. The note that there
  // are none waits until they have, since the list could still fill. After an error neither the
  // note nor the loading text appears, as the failure at the top speaks for it.
  const others = partners.length ? (
    partners.map((partner) => (
      <Partner key={partner.id} site={partner} role={isStaging ? 'production' : 'staging'} />
    ))
  ) : isKnown ? (
    <p role="note" className="text-muted">
      {t(
        isStaging
          ? 'websites.WebsiteConnectionsNoProductionWebsiteUsesThisStaging'
          : 'websites.WebsiteConnectionsNoStagingWebsiteConnected',
      )}
    </p>
  ) : (
    !error && <Loading>{t('websites.WebsiteConnectionsLoading')}</Loading>
  );
  const hosting = data.hosting.find(({ id }) => id === site.hosting_id);
  // The missing hosting is ruled out first because the next test reads its provider. Where the
  // check does not apply, the last recorded error is shown instead.
  const isChecked =
    hosting !== undefined &&
    providerOf(hosting.provider).listsWebsites === 'browser' &&
    hosting.status !== 'revoked';
  // The key mounts the panel anew for another workspace or website. Its server choice is read once
  // at mounting and would otherwise remain that of the website before.
  const own = (
    <Fragment key={`${orgId} ${site.id}`}>
      <WebsiteEnvironment site={site} role={role} />
      {isChecked ? <SiteGroundCheck site={site} /> : <Failure text={site.last_check_error} />}
    </Fragment>
  );
  return (
    <section
      aria-label={t('websites.WebsiteConnectionsConnections')}
      className="flex flex-col gap-6"
    >
      <Failure text={error} retry={reload} />
      <Section title={t('websites.WebsiteConnectionsProduction')}>
        {isStaging ? others : own}
      </Section>
      <Section
        title={t('websites.WebsiteConnectionsStaging')}
        actions={
          !isStaging &&
          mayManage && (
            <Button
              variant="outline"
              size="sm"
              disabled={!isKnown || error !== undefined}
              onClick={onSetUpStaging}
            >
              {t(
                partners.length
                  ? 'websites.WebsiteConnectionsChangeStaging'
                  : 'websites.WebsiteConnectionsSetUpStaging',
              )}
            </Button>
          )
        }
      >
        {isStaging ? own : others}
      </Section>
      {mayChange && (
        <WebsiteAccess key={site.id} site={site} onRemoved={() => navigate('websites')} />
      )}
    </section>
  );
}

function Partner({ site, role }: { site: Website; role: 'production' | 'staging' }) {
  const t = useT();
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();

  function open() {
    // The navigation carries no website id, so the partner has to be made the selected website as
    // well.
    selectWebsite(site.id);
    navigate('website-settings', 'connections');
  }

  return (
    <div className="flex flex-col items-start gap-2">
      <WebsiteEnvironment site={site} role={role} />
      <Button variant="link" onClick={open}>
        {t('websites.WebsiteConnectionsOpenSettings', { name: site.name })}
      </Button>
    </div>
  );
}

/** Which of the two the website is, and those that it belongs together with. */
function usePartners(site: Website) {
  const { orgId, data } = useWorkspace();
  // A website that has been detached may still carry the id of its former production website. The
  // detachment overrides it, and null then stands for no attachment.
  const attachedTo = site.staging_detached_at ? null : site.trellane_site_id;
  const environment = data.site_environments.find(
    ({ site_id }) => site_id === site.id,
  )?.environment;
  // Either sign is enough: an attachment to a production website or a saved environment of
  // "staging".
  const isStaging = attachedTo !== null || environment === 'staging';
  // The link is stored with the production website, as its stagingSiteId. A production website can
  // ask for its own settings, but a staging one needs those of the whole workspace to find who
  // names it.
  const query = { only: 'settings' as const, ...(!isStaging && { siteId: site.id }) };
  const { value, error, reload } = useRemote(
    actionRequests.list,
    { org: orgId, query },
    asActionsChange,
  );
  const settings = value?.settings ?? [];
  // Gives a list of matches rather than one website or undefined, so an id that is not in the
  // snapshot simply vanishes in flatMap.
  const siteOf = (id: string | null | undefined) => data.sites.filter((other) => other.id === id);
  const named = settings.find(({ site_id }) => site_id === site.id)?.delivery.stagingSiteId;
  const staging = stagingWebsite(data.sites, site.id, named);
  const production = siteOf(attachedTo);
  // Searches the link backwards: if the settings of A and B both name S as staging, then S gets A
  // and B.
  const users = settings
    .filter(({ delivery }) => delivery.stagingSiteId === site.id)
    .flatMap(({ site_id }) => siteOf(site_id));
  // For a staging website a direct attachment wins over those that name it in their settings.
  // While the settings load, isKnown is false although partners may already hold an attached
  // website.
  return {
    role: isStaging ? ('staging' as const) : ('production' as const),
    isKnown: value !== undefined,
    error,
    reload,
    partners: isStaging ? (production.length ? production : users) : staging ? [staging] : [],
  };
}
