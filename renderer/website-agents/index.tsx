/*
 * Leads to the agents of one website, either straight away or after the person has picked an agent
 * and then a website. The route decides which: "site-agents" with a selected website opens the
 * list at once, otherwise the chooser loads the agent definitions of the workspace. The chooser's
 * view follows from two values, the agent and the website id. Without an agent it shows the
 * definitions, with an agent alone it shows the website search, and with both it shows the list
 * with that agent preselected.
 */
import { useState } from 'react';
import {
  editsWorkspace,
  type WebsiteAgent,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { asActionsChange, useRemote } from '../cloud/index.ts';
import { Button, Failure, Input, Loading, PageTop, Section } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { NoWebsites } from '../websites/index.ts';
import { useNavigation, usePageState, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { AgentList } from './agent-list.tsx';

/** The pages "agents" and "site-agents". */
export function WebsiteAgents() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { route } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  // A website selected in the window counts on "site-agents" alone. On the "agents" page it is
  // ignored, and "site-agents" without a selection falls back to the chooser as well.
  const siteId = route.page === 'site-agents' ? selectedSiteId : undefined;
  const mayManage = editsWorkspace(data);
  // The keys make React mount a new list or chooser when the workspace or website changes, so
  // component state from one is not carried into the other.
  return (
    <section
      aria-label={t('actions.AgentsPageAgents')}
      className="mx-auto flex max-w-240 flex-col gap-3 p-6"
    >
      {siteId ? (
        <AgentList key={`${orgId} ${siteId}`} siteId={siteId} mayManage={mayManage} />
      ) : (
        <AgentChooser key={orgId} mayManage={mayManage} />
      )}
    </section>
  );
}

/** First the agent, then the website that it is to look after. */
function AgentChooser({ mayManage }: { mayManage: boolean }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { value, error, reload } = useRemote(
    websiteAgentRequests.list,
    { org: orgId },
    asActionsChange,
  );
  // Holds the whole definition rather than its id, so the website step has its name and
  // description without looking into the loaded list.
  const [agent, setAgent] = usePageState<WebsiteAgent | undefined>(undefined);
  const [siteId, setSiteId] = usePageState('');
  const [search, setSearch] = useState('');
  // Looked up on each render: if the chosen website leaves the snapshot, this becomes undefined
  // and the person is back at the website choice with the agent kept.
  const site = data.sites.find(({ id }) => id === siteId);

  function goBack() {
    setAgent(undefined);
    setSiteId('');
    setSearch('');
  }

  if (agent && site)
    return (
      <AgentList
        key={`${siteId} ${agent.id}`}
        siteId={siteId}
        initialAgent={agent.id}
        mayManage={mayManage}
        onChangeWebsite={() => {
          // Clearing the website id is enough to return to the website choice, because the agent
          // stays set. The search is emptied so that the full choice shows again.
          setSiteId('');
          setSearch('');
        }}
      />
    );
  if (agent) {
    // A disabled website or one with a trellane_site_id is not offered. If nothing else is left,
    // the notice about connecting a website replaces the search.
    const websites = data.sites.filter(
      ({ status, trellane_site_id }) => status !== 'disabled' && !trellane_site_id,
    );
    // Name and address are searched as one lower-case text, so "SHOP" finds a website named "Blue
    // Shop". An empty search matches all of them.
    const matching = websites.filter(({ name, url }) =>
      `${name} ${url}`.toLowerCase().includes(search.toLowerCase()),
    );
    return (
      <>
        <PageTop
          parent={
            <button type="button" onClick={goBack}>
              {t('actions.ScheduledAgents2')}
            </button>
          }
          title={ownedCopy(agent.name)}
          text={ownedCopy(agent.description)}
        />
        {!websites.length && <NoWebsites text={t('actions.AgentsConnectWebsite')} />}
        <Section title={t('actions.AgentsChooseWebsite')} hidden={!websites.length}>
          {websites.length > 0 && (
            <Input
              type="search"
              aria-label={t('actions.AgentsSearchWebsites')}
              placeholder={t('actions.AgentsSearchWebsites')}
              value={search}
              onChange={(event) => setSearch(event.target.value)}
            />
          )}
          {matching.map(({ id, name, url }) => (
            <Button
              key={id}
              variant="ghost"
              className="justify-start gap-3 text-start"
              onClick={() => setSiteId(id)}
            >
              <span className="text-strong">{name}</span>
              <span className="truncate text-muted">{url}</span>
            </Button>
          ))}
          {!matching.length && (
            <p className="text-muted">{t('actions.AgentsNoMatchingWebsites')}</p>
          )}
        </Section>
      </>
    );
  }
  // Loading shows while there is neither a value nor an error. The rows depend on the value alone,
  // so an error next to an earlier value leaves them in place.
  return (
    <>
      <PageTop title={t('actions.AgentsPageAgents')} text={t('actions.ScheduledAgents37')} />
      <Failure text={error} retry={reload} />
      {!value && !error && <Loading>{t('actions.ScheduledAgents5')}</Loading>}
      <ul className="action-rows">
        {value?.definitions.map((definition) => (
          <li key={definition.id}>
            <div className="min-w-0">
              <h2 className="text-strong">{ownedCopy(definition.name)}</h2>
              <p className="text-muted">{ownedCopy(definition.description)}</p>
            </div>
            <Button variant="outline" size="sm" onClick={() => setAgent(definition)}>
              {t('actions.AgentsChooseWebsite')}
            </Button>
          </li>
        ))}
      </ul>
    </>
  );
}
