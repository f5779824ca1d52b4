import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef } from 'react';
import type { ConnectorInput, HostingConnectorState } from '../../shared/bridge/index.ts';
import { editsWorkspace } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { useStore, useWindowStore, useWorkspace } from '../window/index.ts';
import { FailureNotice } from './failure-notice.tsx';
import { lastSuccess } from './last-success.ts';
import { RunStore } from './run-store.ts';

const HostingRunsContext = createContext(new RunStore());

type HostingRunsProviderProps = {
  /** Shows the connection of a website, or else of a hosting. */
  onOpen: (hostingId: string, siteId: string | undefined) => void;
  /** Stands in the corner while nothing has failed. */
  otherwise: ReactNode;
  children: ReactNode;
};

/** The guided connections of hostings, for all screens below. One that has failed is told wherever the person is. */
export function HostingRunsProvider({ onOpen, otherwise, children }: HostingRunsProviderProps) {
  const store = useWindowStore();
  const { orgId, data } = useWorkspace();
  const runs = useMemo(() => new RunStore(), []);
  const reading = useRef(new Set<string>());
  const hostings = editsWorkspace(data) ? data.hosting : [];
  const asked = hostings
    .filter(({ provider }) => providerOf(provider).connects !== 'by-hand')
    .map(({ id }) => id)
    .sort()
    .join();

  useEffect(
    () =>
      window.trellane?.onHostingConnectorEvent((state) => {
        runs.accept(state);
        if (connectionActive(state) || state.orgId !== store.getState().orgId) return;
        // The workspace shows by now what came of it. Only what it shows later has overtaken the run.
        reading.current.add(state.runId);
        store.refresh().finally(() => {
          reading.current.delete(state.runId);
          if (state.orgId === store.getState().readyOrg)
            runs.observe(state, lastSuccess(state, store.getState().data));
        });
      }),
    [runs, store],
  );
  const { states } = useStore(runs);
  useEffect(() => {
    for (const state of states.values())
      if (!connectionActive(state) && state.orgId === orgId && !reading.current.has(state.runId))
        runs.observe(state, lastSuccess(state, data));
  }, [runs, states, orgId, data]);
  useEffect(() => {
    if (orgId && asked) return runs.readAgain(orgId, asked.split(','));
  }, [runs, orgId, asked]);

  return (
    <HostingRunsContext value={runs}>
      {children}
      <FailureNotice runs={runs} hostings={hostings} onOpen={onOpen} otherwise={otherwise} />
    </HostingRunsContext>
  );
}

/** The latest guided connection of a hosting, how its choice is answered, and how the next one is started. */
export function useHostingRun(hostingId: string): {
  state: HostingConnectorState | undefined;
  hasChosen: boolean;
  choose: (domain: string) => Promise<void>;
  start: (input: Omit<ConnectorInput, 'runId' | 'orgId' | 'hostingId'>) => Promise<void>;
} {
  const { orgId } = useWorkspace();
  const runs = useContext(HostingRunsContext);
  const { states, chosen, overtaken } = useStore(runs);
  const last = states.get(`${orgId}:${hostingId}`);
  const state = last && overtaken.has(last.runId) ? undefined : last;
  const runId = state?.runId ?? '';
  return {
    state,
    hasChosen: chosen.has(runId),
    choose: (domain) => runs.choose(runId, domain),
    start: (input) => runs.start({ runId: crypto.randomUUID(), orgId, hostingId, ...input }),
  };
}

export const connectionActive = (state: HostingConnectorState | undefined) =>
  state?.status === 'running' || state?.status === 'waiting';
