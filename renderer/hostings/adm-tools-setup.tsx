import { admToolsRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { AdmToolsConnector, connectionActive, useHostingRun } from '../guided-connections/index.ts';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { StepProps } from './manual-steps.tsx';

/** Connects an ADM Tools account, and tests the token that is saved of it. */
export function AdmToolsSetup({ hosting, context, place, busy, run, reload }: StepProps) {
  const t = useT();
  const isConnecting = connectionActive(useHostingRun(hosting.id).state);
  const { api } = context.connection;
  return (
    <>
      <AdmToolsConnector
        hostingId={hosting.id}
        connected={api?.connectedAt !== undefined}
        busy={busy !== ''}
        onConnected={reload}
      />
      {api && api.services.length > 0 && (
        <p className="text-muted">
          {t('websites.admToolsAccount', {
            account: api.services.map(({ id, name }) => name || id).join(', '),
          })}
        </p>
      )}
      {api && (
        <Button
          variant="outline"
          className="self-start"
          disabled={busy !== '' || isConnecting}
          onClick={() =>
            run('Testing connection', () => ask(admToolsRequests.recheck, place), {
              notice: 'Connection successful',
            })
          }
        >
          {t('websites.HostingConnectionTestConnection')}
        </Button>
      )}
    </>
  );
}
