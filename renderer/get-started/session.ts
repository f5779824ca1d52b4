import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../shared/parsed.ts';
import { useT } from '../language/index.ts';
import { usePerson, useWorkspace } from '../window/index.ts';
import { isAccountStep, STEPS, type Step } from './steps.ts';

/** How far a person has come with a website, kept in the window's own storage. */
export interface Session {
  schema: 1;
  actorId: string;
  workspaceId: string;
  step: Step;
  /** Empty for none. */
  hostingId: string;
  siteId: string;
  /** The person connects a hosting that the workspace has not. */
  addsHosting: boolean;
}

export const sessionKey = (actorId: string, workspaceId: string) =>
  `trellane:onboarding:v1:${encodeURIComponent(actorId)}:${encodeURIComponent(workspaceId)}`;

/** An empty one for whatever is no session of this person and workspace. */
export function readSession(text: string | null, actorId: string, workspaceId: string): Session {
  const empty: Session = {
    schema: 1,
    actorId,
    workspaceId,
    step: 'ai',
    hostingId: '',
    siteId: '',
    addsHosting: false,
  };
  const saved = text === null ? undefined : parsedJson(text);
  const isOwn =
    isObject(saved) &&
    saved.schema === 1 &&
    saved.actorId === actorId &&
    saved.workspaceId === workspaceId;
  if (!isOwn) return empty;
  const { step, hostingId, siteId, addsHosting } = saved;
  return {
    ...empty,
    step: STEPS.find((known) => known === step) ?? 'ai',
    ...(typeof hostingId === 'string' && { hostingId }),
    ...(typeof siteId === 'string' && { siteId }),
    addsHosting: addsHosting === true,
  };
}

/** The website that the person looks at, else the saved one, else the workspace's first. */
export function withWebsite(
  session: Session,
  { sites, hosting }: Pick<WorkspaceSnapshot, 'sites' | 'hosting'>,
  selectedSiteId: string | undefined,
): Session {
  const wanted = selectedSiteId ?? session.siteId;
  const isBegun = session.siteId !== '' || session.hostingId !== '' || !isAccountStep(session.step);
  const site = sites.find(({ id }) => id === wanted) ?? (isBegun ? undefined : sites[0]);
  const isKnown = site && hosting.some(({ id }) => id === site.hosting_id);
  return isKnown
    ? { ...session, siteId: site.id, hostingId: site.hosting_id, addsHosting: false }
    : session;
}

/** The session of this visit. What cannot be saved counts as long as the window is open. */
export function useSession(startsNew: boolean, selectedSiteId: string | undefined) {
  const t = useT();
  const { id: actorId } = usePerson();
  const { orgId, data } = useWorkspace();
  const key = sessionKey(actorId, orgId);
  const [session, setSession] = useState(() =>
    startsNew
      ? readSession(null, actorId, orgId)
      : withWebsite(readSession(localStorage.getItem(key), actorId, orgId), data, selectedSiteId),
  );
  const [problem, setProblem] = useState('');
  const save = useEffectEvent(() => {
    try {
      localStorage.setItem(key, JSON.stringify(session));
      setProblem('');
    } catch {
      setProblem(t('onboarding.WebsiteOnboardingSetupProgressCouldNotBeSaved'));
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: every session is saved, a new one at once
  useEffect(() => save(), [session]);
  return {
    session,
    problem,
    update: useCallback(
      (changes: Partial<Omit<Session, 'schema' | 'actorId' | 'workspaceId'>>) =>
        setSession((latest) => ({ ...latest, ...changes })),
      [],
    ),
  };
}
