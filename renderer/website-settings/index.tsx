/*
 * Lays out the settings of the selected website as tabs, or asks the person to choose or add a
 * website when none is selected. The route decides which tab is open, and changing tabs navigates
 * instead of setting local state. `selectedSection` turns whatever the route holds into a known
 * section that the person may see. `SettingsOf` then mounts the content of that one section, and a
 * draft carries the wish for a staging website from the connections section to the publishing one.
 */
import type { ReactNode } from 'react';
import { hasOwnServerAccess, managesWorkspace, type Website } from '../../shared/cloud/index.ts';
import { WebsiteConnectors } from '../connectors/index.tsx';
import { Button, PageTop, Tabs, TabsContent, TabsList, TabsTrigger } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { ContextSurface, RepositoryExplorer } from '../repositories/index.ts';
import { ResourceSharing } from '../sharing/index.tsx';
import { WebsiteStudy } from '../study/index.ts';
import { NoWebsites } from '../websites/index.ts';
import { useDraft, useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { WebsiteConnections } from './connections/index.tsx';
import { WebsiteContextAvailability } from './context-availability.tsx';
import { WebsiteContextUpgrade } from './context-upgrade.tsx';
import { Publishing } from './publishing.tsx';

/**
 * The keys are the section names used in the route, and their order is the order of the tabs. The
 * values are English texts that go through `ownedCopy` when drawn.
 */
const SECTIONS = {
  overview: 'Website knowledge',
  study: 'Study',
  connections: 'Connections',
  connectors: 'Connectors',
  repositories: 'Repository',
  publishing: 'Publishing',
  sharing: 'People and access',
} as const;
type Section = keyof typeof SECTIONS;

/**
 * An unknown or missing section falls back to the overview: "schedules" gives "overview", and so
 * does "sharing" for a person who may not share. `Object.hasOwn` keeps out inherited names such as
 * "toString", which the `in` operator would accept and which have no content here.
 */
const selectedSection = (section: string | undefined, canShare: boolean): Section =>
  section && Object.hasOwn(SECTIONS, section) && (section !== 'sharing' || canShare)
    ? (section as Section)
    : 'overview';

/** Everything about one website that is not a conversation. */
export function WebsiteSettings() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { selectedSiteId } = useSelectedWebsite();
  // Undefined as well when the selected id is no longer among the workspace's websites; the person
  // then gets the page for choosing one.
  const site = data.sites.find(({ id }) => id === selectedSiteId);
  // The key holds workspace and website, so switching either mounts the settings anew and no
  // component state passes from one website to the next.
  if (site) return <SettingsOf key={`${orgId} ${site.id}`} site={site} />;
  return (
    <div className="mx-auto max-w-240 p-6">
      {data.sites.length ? (
        <PageTop
          title={t('websites.WebsiteSettingsChooseAWebsite')}
          text={t('websites.WebsiteSettingsOpenItsSettingsFromTheWebsite')}
        />
      ) : (
        <>
          <PageTop title={t('common.WorkbenchWebsiteSettings')} />
          <NoWebsites text={t('settings.AccountHomeNoWebsitesHaveBeenAddedTo')} />
        </>
      )}
    </div>
  );
}

function SettingsOf({ site }: { site: Website }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { route, navigate } = useNavigation();
  // Decides twice: whether the sharing tab is listed, and whether a route that names it directly
  // is followed.
  const canShare = managesWorkspace(data);
  // The raw `route.section` is still read further down: "schedules" and "skills" open the
  // overview, with a button above it that leads to the page for them.
  const section = selectedSection(route.section, canShare);
  /** The person has asked for a staging website, until that is chosen. On the web the next section is another page. */
  const asked = useDraft(`staging:${orgId}:${site.id}`, () => ({ wantsStaging: false }));
  // Elements for all sections are created on each render, but a component among them runs only
  // when its section is the one placed in the tab. The `Record` type demands an entry for each key
  // of `SECTIONS`.
  const contents: Record<Section, ReactNode> = {
    overview: (
      <>
        <WebsiteContextAvailability orgId={orgId} siteId={site.id} />
        <ContextSurface site={site} embedded onOpen={() => {}} />
      </>
    ),
    study: (
      <>
        {site.status === 'disabled' ? (
          <p role="status">{t('websites.WebsiteSettingsRestoreThisWebsiteUnderConnectionsTo')}</p>
        ) : (
          <WebsiteStudy site={site} />
        )}
        <WebsiteContextUpgrade orgId={orgId} siteId={site.id} />
      </>
    ),
    connections: (
      <WebsiteConnections
        site={site}
        onSetUpStaging={() => {
          // The wish is stored before leaving, because `Publishing` reads it as `wantsStaging`
          // when it appears. `Publishing` then calls `onStagingChosen`, which discards the draft,
          // so a later visit does not choose staging again.
          asked.edit({ wantsStaging: true });
          navigate('website-settings', 'publishing');
        }}
      />
    ),
    connectors: <WebsiteConnectors orgId={orgId} siteId={site.id} />,
    repositories: (
      <RepositoryExplorer
        orgId={orgId}
        siteId={site.id}
        address={site.url}
        query=""
        refreshKey={0}
        onGitHubSettings={() => navigate('settings')}
      />
    ),
    publishing: (
      <Publishing
        siteId={site.id}
        wantsStaging={asked.fields.wantsStaging}
        onStagingChosen={asked.discard}
      />
    ),
    sharing: (
      <ResourceSharing
        kind="site"
        id={site.id}
        name={site.name}
        nativeSupported={hasOwnServerAccess(
          data.website_keys.find(({ site_id }) => site_id === site.id),
          data.website_grants.find(({ site_id }) => site_id === site.id),
        )}
      />
    ),
  };

  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop title={site.name} text={t('common.WorkbenchWebsiteSettings')} />
      {site.status === 'disabled' && (
        <p role="status" className="text-warn">
          {t('websites.WebsiteSettingsWebsiteDisabledRestoreItUnderConnections')}
        </p>
      )}
      <Tabs value={section} onValueChange={(next) => navigate('website-settings', next)}>
        <TabsList variant="line" aria-label={t('websites.WebsiteSettingsWebsiteSettingsSections')}>
          {Object.entries(SECTIONS).map(([id, label]) =>
            id === 'sharing' && !canShare ? null : (
              <TabsTrigger key={id} value={id}>
                {ownedCopy(label)}
              </TabsTrigger>
            ),
          )}
        </TabsList>
        <TabsContent value={section} className="flex flex-col gap-4 pt-4">
          {route.section === 'schedules' && (
            <Button className="self-start" onClick={() => navigate('site-schedules')}>
              {t('common.navigationSchedules')}
            </Button>
          )}
          {route.section === 'skills' && (
            <Button className="self-start" onClick={() => navigate('site-agents')}>
              {t('websites.WebsiteSettingsManageWebsiteAgents')}
            </Button>
          )}
          {contents[section]}
        </TabsContent>
      </Tabs>
    </div>
  );
}
