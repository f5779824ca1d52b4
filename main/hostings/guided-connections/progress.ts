import type { HostingConnectorState } from '../../../shared/bridge/index.ts';
import type { ConnectorRun } from './connector.ts';

type Changes = Partial<Omit<HostingConnectorState, 'runId' | 'orgId' | 'hostingId' | 'purpose'>>;

/** Tells how a run stands: what changes, and the rest as it was. */
export function progressOf({ input, emit }: Pick<ConnectorRun, 'input' | 'emit'>) {
  const { runId, orgId, hostingId, targetDomain } = input;
  let state: HostingConnectorState = {
    runId,
    orgId,
    hostingId,
    ...(targetDomain && { targetDomain }),
    purpose: targetDomain ? 'website' : 'hosting',
    status: 'running',
    step: 0,
    completed: [],
    message: '',
  };
  let told = '';
  return function tell(changes: Changes) {
    state = { ...state, ...changes };
    const text = JSON.stringify(state);
    if (text === told) return;
    told = text;
    emit(state);
  };
}
