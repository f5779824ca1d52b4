import { useCallback, useEffect, useState } from 'react';
import type { ServiceConnectorRequest, ServiceConnectorStatus } from '../../shared/bridge/index.ts';
import {
  connectorRequests,
  filled,
  type PersonalConnectionStatus,
} from '../../shared/cloud/index.ts';
import { ask, isSaidAbove, keepAnswer, keptAnswer, onReturn } from '../cloud/index.ts';
import { useLoad, useWorkspace } from '../window/index.ts';
import { connectorError } from './connector-error.ts';

/** How the person's own connection to a service stands, as far as anything is known. */
export interface PersonalConnection {
  status: PersonalConnectionStatus | undefined;
  /** The first question got no answer. */
  failure: string;
  /** Its page learned something newer. */
  report(status: PersonalConnectionStatus): void;
  readAgain(): void;
}

/** On the desktop Codex keeps the person's access to Figma, and elsewhere the cloud service. */
export const askFigma = async (
  orgId: string,
  action: ServiceConnectorRequest['action'],
): Promise<ServiceConnectorStatus> =>
  (await window.trellane?.serviceConnector({
    orgId,
    provider: 'figma',
    action,
  })) as ServiceConnectorStatus;

/** What counts for everybody who doesn't watch the sign-in. */
export const settled = ({ status, account }: ServiceConnectorStatus): PersonalConnectionStatus => ({
  provider: 'figma',
  status: status === 'connecting' ? 'disconnected' : status,
  ...(account && { account }),
});

/** Closed to people who have been given single websites only, so that they have none. */
export function usePersonalConnection(provider: 'figma' | 'hotjar'): PersonalConnection {
  const { orgId: org, data } = useWorkspace();
  const isClosed = data.shared;
  const row =
    provider === 'figma'
      ? connectorRequests.personalFigma
      : connectorRequests.personalContentsquare;
  const { path } = filled(row, { org });
  const [status, setStatus] = useState(
    () => keptAnswer(path) as PersonalConnectionStatus | undefined,
  );
  const [failure, setFailure] = useState('');
  const [reading, setReading] = useState(0);
  const report = useCallback(
    (next: PersonalConnectionStatus) => {
      keepAnswer(path, next);
      setStatus(next);
      setFailure('');
    },
    [path],
  );
  useLoad(async (isWanted) => {
    if (isClosed) return;
    try {
      const isHere = provider === 'figma' && window.trellane !== undefined;
      const next = isHere ? settled(await askFigma(org, 'status')) : await ask(row, { org });
      if (isWanted()) report(next);
    } catch (reason) {
      if (!(await isSaidAbove()) && isWanted()) setFailure(connectorError(reason));
    }
  }, `${path} ${isClosed} ${reading}`);
  const readAgain = useCallback(() => setReading((count) => count + 1), []);
  useEffect(() => onReturn(readAgain), [readAgain]);
  const known = isClosed ? ({ provider, status: 'unavailable' } as const) : status;
  return { status: known, failure, report, readAgain };
}
