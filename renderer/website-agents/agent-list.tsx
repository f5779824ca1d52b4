/*
 * Loads a website's agents and shows either the list of them or the setup of the one that is open.
 * The answer holds definitions, what agents exist, and instances, how this website uses them;
 * `instanceOf` joins the two for both views. The rows only report presses, and the requests are
 * made here. Running, activating and setting up with AI all go through `change`, so they share one
 * busy flag, one failure text and a reload at the end.
 */
import { useState } from 'react';
import {
  type AgentInstance,
  filled,
  type WebsiteAgent,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { queueConversationLaunch } from '../chat/index.tsx';
import {
  asActionsChange,
  ask,
  tellActionsChanged,
  transientApiError,
  useRemote,
} from '../cloud/index.ts';
import { Button, Failure, Loading, PageTop, Section, WithAi } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { openChat, useAi, useOperation, useWorkspace } from '../window/index.ts';
import { AgentRow } from './agent-row.tsx';
import { AgentSetup } from './agent-setup.tsx';

type AgentListProps = {
  siteId: string;
  /** The one that is open at first. */
  initialAgent?: string;
  mayManage: boolean;
  onChangeWebsite?: () => void;
};

/** A website's agents: what they do there, when, and on whose computer. */
export function AgentList(props: AgentListProps) {
  const { siteId, initialAgent, mayManage, onChangeWebsite } = props;
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { selection } = useAi();
  const place = { org: orgId, site: siteId };
  const { value, error, reload } = useRemote(
    websiteAgentRequests.ofWebsite,
    place,
    asActionsChange,
  );
  // `initialAgent` counts only at the first render; a later change of the prop does not open
  // another agent.
  const [openAgent, setOpenAgent] = useState(initialAgent);
  const [notice, setNotice] = useState('');
  const { isBusy, failure, operate } = useOperation();

  // Clears the old notice first, so that it cannot stand beside a new failure. If `work` throws,
  // the reload is skipped and the error goes to `operate`.
  const change = (work: () => Promise<unknown>) =>
    operate(async () => {
      setNotice('');
      await work();
      await reload();
    });

  const runOnce = ({ id, agent_id: agent, revision }: AgentInstance) =>
    change(async () => {
      // Without a chosen AI nothing is sent, though `change` still reloads.
      if (!selection) return;
      // Kept until the outcome is known, so that pressing again after a lost answer makes no second run.
      const { path } = filled(websiteAgentRequests.ofWebsite, place);
      // Person, website path and instance are all in the key, so a kept id is reused only for the
      // same agent, on the same website, by the same person.
      const key = `agent-run:${value?.currentUserId}:${path}:${id}`;
      // If the first press stores an id and its answer is lost, the second press finds that id and
      // sends it again; only when none is stored is a new one made.
      const requestId = sessionStorage.getItem(key) ?? crypto.randomUUID();
      sessionStorage.setItem(key, requestId);
      try {
        const body = { revision, requestId, selection };
        await ask(websiteAgentRequests.run, { ...place, agent, body });
        tellActionsChanged(orgId);
        sessionStorage.removeItem(key);
        setNotice(t('actions.ScheduledAgents36'));
      } catch (reason) {
        // A transient error leaves the outcome open, so the id stays for the next press. Any other
        // error settles it, and the next press gets a new id.
        if (!transientApiError(reason)) sessionStorage.removeItem(key);
        // Thrown on so that `operate` learns of the failure and `change` does not go on to reload.
        throw reason;
      }
    });

  const activate = ({ agent_id: agent, revision, schedule_status }: AgentInstance) =>
    change(() => {
      // The press asks for the opposite of the present schedule: 'active' sends `enabled: false`
      // and no selection, while any other status sends `enabled: true`, with the selection if one
      // is chosen.
      const enabled = schedule_status !== 'active';
      const body = { revision, enabled, ...(enabled && selection && { selection }) };
      return ask(websiteAgentRequests.activate, { ...place, agent, body });
    });

  const setUpWithAi = ({ id: agent }: WebsiteAgent) =>
    change(async () => {
      // `prompt` is taken out of the answer, as `openChat` gets only the chat itself.
      const { prompt, ...chat } = await ask(websiteAgentRequests.openSetupChat, {
        ...place,
        agent,
      });
      // The prompt is queued before the chat is opened, so that it is already waiting under the
      // chat's id.
      queueConversationLaunch(orgId, chat.id, prompt);
      openChat(orgId, chat);
    });

  // Undefined for an agent this website has no instance of; rows and setup both accept that.
  const instanceOf = (agent: WebsiteAgent) =>
    value?.instances.find(({ agent_id }) => agent_id === agent.id);
  // Looked up by id on each render, so a reload brings fresh data to the open agent. An id that
  // matches nothing, or a list not yet loaded, falls back to the list view.
  const opened = value?.definitions.find(({ id }) => id === openAgent);
  const siteName = data.sites.find(({ id }) => id === siteId)?.name;
  const changeWebsite = onChangeWebsite && (
    <Button variant="ghost" onClick={onChangeWebsite}>
      {t('actions.AgentsChangeWebsite')}
    </Button>
  );
  return (
    <section aria-label={t('actions.ScheduledAgents1')} className="action-list">
      {opened ? (
        <PageTop
          parent={
            <button
              type="button"
              onClick={() => {
                // The reload lets the list show what changed while the agent was open.
                setOpenAgent(undefined);
                reload();
              }}
            >
              {t('actions.ScheduledAgents2')}
            </button>
          }
          title={ownedCopy(opened.name)}
          text={`${siteName} · ${ownedCopy(opened.description)}`}
        >
          {changeWebsite}
          <Button
            variant="outline"
            disabled={!mayManage || isBusy || error !== undefined || !thisComputer().runsAi}
            onClick={() => setUpWithAi(opened)}
          >
            {t('actions.ScheduledAgents3')}
          </Button>
        </PageTop>
      ) : (
        <PageTop
          title={t('actions.ScheduledAgents1')}
          text={`${siteName} · ${t('actions.ScheduledAgents37')}`}
        >
          {changeWebsite}
        </PageTop>
      )}
      {!mayManage && <p className="text-muted">{t('actions.onlyEditors')}</p>}
      <WithAi />
      <Failure text={failure} />
      <Failure text={error} retry={reload} />
      {notice && (
        <p role="status" className="text-muted">
          {notice}
        </p>
      )}
      {value && opened ? (
        <>
          <AgentSetup
            key={opened.id}
            agent={opened}
            instance={instanceOf(opened)}
            devices={value.runnerDevices}
            siteId={siteId}
            readOnly={!mayManage || error !== undefined}
            onSaved={() => {
              // Closing unmounts the setup, and the reload brings the new revision that the next
              // save must send.
              setOpenAgent(undefined);
              reload();
            }}
          />
          <Section title={t('actions.ScheduledAgents4')}>
            <ol className="list-decimal ps-6 text-muted">
              {opened.skills.map((skill) => (
                <li key={skill}>{skill.replace(/^brightfen-/, '').replaceAll('-', ' ')}</li>
              ))}
            </ol>
          </Section>
        </>
      ) : (
        <>
          {!value && !error && <Loading>{t('actions.ScheduledAgents5')}</Loading>}
          <ul className="action-rows">
            {value?.definitions.map((agent) => (
              <AgentRow
                key={agent.id}
                siteId={siteId}
                agent={agent}
                instance={instanceOf(agent)}
                devices={value.runnerDevices}
                userId={value.currentUserId}
                isLocked={!mayManage || isBusy || error !== undefined}
                isBusy={isBusy}
                onOpen={() => setOpenAgent(agent.id)}
                onSetUp={() => setUpWithAi(agent)}
                onRun={runOnce}
                onActivate={activate}
                reload={reload}
              />
            ))}
          </ul>
        </>
      )}
    </section>
  );
}
