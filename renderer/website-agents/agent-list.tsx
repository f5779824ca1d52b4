import { useState } from 'react';
import {
  type AgentInstance,
  filled,
  type WebsiteAgent,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { queueConversationLaunch } from '../chat/index.tsx';
import { asActionsChange, ask, transientApiError, useRemote } from '../cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { openChat, useAi, useOperation, useWorkspace } from '../window/index.ts';
import { AgentRow } from './agent-row.tsx';
import { AgentSetup } from './agent-setup.tsx';

type AgentListProps = {
  siteId: string;
  /** The one that is open at first. */
  initialAgent?: string;
  mayManage: boolean;
};

/** A website's agents: what they do there, when, and on whose computer. */
export function AgentList({ siteId, initialAgent, mayManage }: AgentListProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { selection } = useAi();
  const place = { org: orgId, site: siteId };
  const { value, error, reload } = useRemote(
    websiteAgentRequests.ofWebsite,
    place,
    asActionsChange,
  );
  const [openAgent, setOpenAgent] = useState(initialAgent);
  const [notice, setNotice] = useState('');
  const { isBusy, failure, operate } = useOperation();

  const change = (work: () => Promise<unknown>) =>
    operate(async () => {
      setNotice('');
      await work();
      await reload();
    });

  const runOnce = ({ id, agent_id: agent, revision }: AgentInstance) =>
    change(async () => {
      if (!selection) return;
      // Kept until the outcome is known, so that pressing again after a lost answer makes no second run.
      const { path } = filled(websiteAgentRequests.ofWebsite, place);
      const key = `agent-run:${value?.currentUserId}:${path}:${id}`;
      const requestId = sessionStorage.getItem(key) ?? crypto.randomUUID();
      sessionStorage.setItem(key, requestId);
      try {
        const body = { revision, requestId, selection };
        await ask(websiteAgentRequests.run, { ...place, agent, body });
        sessionStorage.removeItem(key);
        setNotice(t('actions.ScheduledAgents36'));
      } catch (reason) {
        if (!transientApiError(reason)) sessionStorage.removeItem(key);
        throw reason;
      }
    });

  const activate = ({ agent_id: agent, revision, schedule_status }: AgentInstance) =>
    change(() => {
      const enabled = schedule_status !== 'active';
      const body = { revision, enabled, ...(enabled && selection && { selection }) };
      return ask(websiteAgentRequests.activate, { ...place, agent, body });
    });

  const setUpWithAi = ({ id: agent }: WebsiteAgent) =>
    change(async () => {
      const { prompt, ...chat } = await ask(websiteAgentRequests.openSetupChat, {
        ...place,
        agent,
      });
      queueConversationLaunch(orgId, chat.id, prompt);
      openChat(orgId, chat);
    });

  const instanceOf = (agent: WebsiteAgent) =>
    value?.instances.find(({ agent_id }) => agent_id === agent.id);
  const opened = value?.definitions.find(({ id }) => id === openAgent);
  return (
    <section aria-label={t('actions.ScheduledAgents1')} className="action-list">
      <Failure text={failure} />
      <Failure text={error} />
      {notice && (
        <p role="status" className="text-muted">
          {notice}
        </p>
      )}
      {value && opened ? (
        <>
          <div className="flex flex-wrap justify-between gap-2">
            <Button
              variant="ghost"
              size="sm"
              onClick={() => {
                setOpenAgent(undefined);
                reload();
              }}
            >
              {t('actions.ScheduledAgents2')}
            </Button>
            <Button
              variant="outline"
              size="sm"
              disabled={!mayManage || isBusy || error !== undefined}
              onClick={() => setUpWithAi(opened)}
            >
              {t('actions.ScheduledAgents3')}
            </Button>
          </div>
          <h2 className="font-semibold text-strong text-title">{ownedCopy(opened.name)}</h2>
          <p className="text-muted">{ownedCopy(opened.description)}</p>
          <AgentSetup
            key={instanceOf(opened)?.revision ?? 0}
            agent={opened}
            instance={instanceOf(opened)}
            devices={value.runnerDevices}
            siteId={siteId}
            readOnly={!mayManage || error !== undefined}
            onSaved={() => {
              setOpenAgent(undefined);
              reload();
            }}
          />
          <h3 className="text-strong">{t('actions.ScheduledAgents4')}</h3>
          <ol className="list-decimal ps-6 text-muted">
            {opened.skills.map((skill) => (
              <li key={skill}>{skill.replace(/^brightfen-/, '').replaceAll('-', ' ')}</li>
            ))}
          </ol>
        </>
      ) : (
        <>
          <h2 className="font-semibold text-strong text-title">{t('actions.ScheduledAgents1')}</h2>
          <p className="text-muted">{t('actions.ScheduledAgents37')}</p>
          {!value && !error && (
            <p role="status" className="text-muted">
              {t('actions.ScheduledAgents5')}
            </p>
          )}
          <ul className="action-rows">
            {value?.definitions.map((agent) => (
              <AgentRow
                key={agent.id}
                agent={agent}
                instance={instanceOf(agent)}
                devices={value.runnerDevices}
                isLocked={!mayManage || isBusy || error !== undefined}
                isBusy={isBusy}
                onOpen={() => setOpenAgent(agent.id)}
                onSetUp={() => setUpWithAi(agent)}
                onRun={runOnce}
                onActivate={activate}
              />
            ))}
          </ul>
        </>
      )}
    </section>
  );
}
