/*
 * Turns a run's state into the list of steps to show, without keeping anything. The purpose and
 * the provider pick the labels, and each label's index is matched against the run's `completed`
 * and `step`, so the order of the labels must agree with the numbers the run reports.
 */
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { type HostingProvider, providerOf } from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { connectionActive } from './runs.tsx';

export interface Step {
  label: LabelKey;
  status: 'done' | 'failed' | 'waiting' | 'running' | 'pending';
  count?: { done: number; total: number } | undefined;
}

/** Of the connection of one website. */
const WEBSITE_STEPS: readonly LabelKey[] = [
  'connections.stepSavedAccess',
  'connections.stepVerifyWordPress',
];
/** Without a website there is no server to choose. */
const STEPS_OF_DISCOVERY = 4;

/** The steps of a run, as far as it has come. */
export function runProgress(
  state: HostingConnectorState,
  provider: HostingProvider,
  websites: number,
): Step[] {
  const { steps, listsWebsites } = providerOf(provider);
  const labels = state.purpose === 'website' ? WEBSITE_STEPS : steps;
  // A complete run that found nothing ends after four steps: seven labels become indexes 0 to 3.
  // Otherwise `slice` gets undefined as its end and keeps them all.
  const isAlone = listsWebsites === 'browser' && state.status === 'complete' && !websites;
  return labels.slice(0, isAlone ? STEPS_OF_DISCOVERY : undefined).map((label, index) => {
    // Done is tested first, so a step that is both completed and current reads as done.
    if (state.completed.includes(index)) return { label, status: 'done' };
    const isCurrent = state.step === index && !state.browserWaiting;
    return { label, status: isCurrent ? currentStatus(state) : 'pending' };
  });
}

function currentStatus(state: HostingConnectorState): Step['status'] {
  // A stopped run marks its current step as failed too.
  if (state.status === 'failed' || state.status === 'stopped') return 'failed';
  if (!connectionActive(state)) return 'pending';
  return state.choices?.length ? 'waiting' : 'running';
}
