import type { Website } from '../../shared/cloud/index.ts';
import { api } from '../cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';

/**
 * Where support declares a website ready for the client for whom the workspace is prepared. In English alone, as our
 * support is.
 */
export function OwnerPreparation({ site }: { site: Website }) {
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  const preparation = data.client_onboarding;
  if (data.role !== 'support' || !preparation) return null;

  const { unclaimed, reviewed } = preparation;
  const verify = () =>
    operate(async () => {
      // The app adds the proof that it has on this computer.
      await api(`/api/workspaces/${orgId}/owner-preparation`, 'POST', { siteId: site.id });
      await store.refresh();
    });
  return (
    <section lang="en" className="flex flex-col items-start gap-3">
      {unclaimed && (
        <Button variant="outline" disabled={isBusy || !site.study_revision} onClick={verify}>
          {reviewed ? 'Verify preparation again' : 'Verify client preparation'}
        </Button>
      )}
      {reviewed && (
        <p role="status">
          Preparation verified. Send the owner invitation from Team when you are ready.
        </p>
      )}
      <Failure text={failure} />
    </section>
  );
}
