import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { type AnswerOf, hostingRequests } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { openHostingDiscovery } from '../chat/index.tsx';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import {
  type AppActionDetail,
  appActionEvent,
  OnboardingChatContext,
  useReportedWork,
  useWindowEvent,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { isSiteGround } from './kinds.ts';

export type ConnectionContext = AnswerOf<typeof hostingRequests.connectionContext>;
/** What a step answers; a refused one says why. */
type Answer = {
  ok?: boolean;
  error?: string | undefined;
  /** Of the exploration that it has begun. */
  chatId?: string | undefined;
  runId?: string | undefined;
};

export type RunStep = <Result extends Answer>(
  /** What the person reads meanwhile. */
  label: string,
  step: () => Promise<Result>,
  options?: {
    notice?: string | ((answer: Result) => string);
    /** Hears why the step was refused, and shows it where the person is. */
    onRefused?: (reason: string) => void;
  },
) => Promise<Result | undefined>;

/**
 * How the hosting is connected, as the cloud has it, and the one way to change it: a step at a time, after which
 * everything is read again.
 */
export function useConnection(hostingId: string, tab: string, showExploration: () => void) {
  const { orgId } = useWorkspace();
  const isInline = useContext(OnboardingChatContext) !== undefined;
  const store = useWindowStore();
  const place = { org: orgId, hosting: hostingId };
  const [context, setContext] = useState<ConnectionContext>();
  const [busy, setBusy] = useState('');
  useReportedWork(busy !== '');
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  const reading = useRef(0);

  async function read() {
    const own = ++reading.current;
    const answer = await ask(hostingRequests.connectionContext, place);
    if (reading.current === own) setContext(answer);
    return answer;
  }

  /** SiteGround's steps begin with a key, which is made for whoever comes to them. */
  async function prepareKey({ host, connection }: ConnectionContext) {
    if (tab !== 'connection' || !isSiteGround(host) || connection.siteground) return;
    setBusy('Preparing access key');
    try {
      await ask(hostingRequests.createSiteGroundKey, place);
      await read();
    } finally {
      setBusy('');
    }
  }

  async function reload() {
    await read();
    await store.refresh();
  }

  const load = useEffectEvent(async () => {
    const own = reading.current + 1;
    const answer = await read().catch(() => {
      // What was read before, or meanwhile, is still shown.
      if (!context && reading.current === own)
        setError(t('websites.HostingConnectionConnectionDetailsCouldNotBeLoaded'));
    });
    // Told only where nothing was read yet, and no longer true.
    if (answer && !context) setError('');
    if (answer)
      await prepareKey(answer).catch((failure) =>
        setError(cloudErrorMessage(failure, 'The connection could not be completed.')),
      );
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tab shows what is so by now
  useEffect(() => {
    load();
    return () => {
      reading.current++;
    };
  }, [tab]);

  // An agent may carry out the same steps.
  useWindowEvent(appActionEvent, (action: AppActionDetail | null) => {
    if (action?.kind === 'refresh' && action.orgId === orgId) load();
  });

  const run: RunStep = async (label, step, { notice: told, onRefused = setError } = {}) => {
    setBusy(label);
    setError('');
    setNotice('');
    try {
      const answer = await step();
      await reload();
      if (answer.ok === false)
        onRefused(answer.error || t('websites.HostingConnectionTheConnectionCouldNotBeVerified'));
      else {
        if (told) setNotice(typeof told === 'string' ? told : told(answer));
        await openHostingDiscovery(orgId, answer, isInline);
        if (answer.chatId) showExploration();
      }
      return answer;
    } catch (failure) {
      setError(cloudErrorMessage(failure, 'The connection could not be completed.'));
      await reload().catch(() => {});
      return undefined;
    } finally {
      setBusy('');
    }
  };

  return { place, context, busy, setBusy, error, setError, notice, run, reload };
}
