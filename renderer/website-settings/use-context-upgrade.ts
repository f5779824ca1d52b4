import { useEffect, useEffectEvent, useState } from 'react';
import type { ContextUpgradeState } from '../../shared/bridge/index.ts';
import type { AiSelection } from '../../shared/runs/index.ts';

const LOOK_EVERY = 1000;

/** The upgrade of a website's context. It goes on while its page is closed, and whoever comes back finds it here. */
export function useContextUpgrade(
  orgId: string,
  siteId: string,
  /** Completes when the page shows what has become of the context. */
  onEnd: () => Promise<unknown>,
) {
  const bridge = window.trellane;
  const [state, setState] = useState<ContextUpgradeState>({ kind: 'none' });
  /** Also of one that could not begin, or was canceled. */
  const [refusal, setRefusal] = useState<string>();
  const runId = state.kind === 'running' ? state.runId : undefined;

  const look = useEffectEvent(async () => {
    const now = await bridge?.contextUpgradeState({ orgId, siteId }).catch(() => undefined);
    if (!now) return;
    if (runId && now.kind !== 'running') await onEnd();
    setState(now);
  });
  useEffect(() => {
    look();
    if (!runId) return;
    const looking = setInterval(() => look(), LOOK_EVERY);
    return () => clearInterval(looking);
  }, [runId]);

  return {
    isRunning: runId !== undefined,
    /** Why the last one has failed; empty where nobody knows. */
    failure: state.kind === 'failed' ? state.message : refusal,
    async start(selection: AiSelection) {
      const run = { runId: crypto.randomUUID(), orgId, siteId, selection };
      setRefusal(undefined);
      setState({ kind: 'running', runId: run.runId });
      await bridge?.contextUpgrade(run).catch((reason: Error) => setRefusal(reason.message));
    },
    cancel: () => runId && bridge?.cancel(runId),
  };
}
