/*
 * Lists the hostings of the current workspace and lets a person who may edit it add another, and
 * re-exports what neighbouring modules offer. The rows come from the workspace's data, so a new
 * hosting appears once the store has been refreshed. One operation state serves the page and the
 * form: its failure is shown inside the form while that is open, and on the page otherwise.
 */
import { Server } from 'lucide-react';
import { useState } from 'react';
import { editsWorkspace, hostingRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Empty, Failure, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { AwaitsAccess, MembersOnly } from '../websites/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';
import { AddHosting, type NewHosting } from './add-hosting.tsx';
import { useHostingStart } from './connection-chat.tsx';
import { HostingRow } from './hosting-row.tsx';

export { AddWebsite } from './add-website.tsx';
export { checkWebsite } from './check-website.ts';
export { ConnectionPanel } from './connection-panel.tsx';
export { CorrectAddress } from './correct-address.tsx';
export { CustomServerDiscovery } from './custom-server-discovery.tsx';
export { HostingPage } from './hosting-page.tsx';
export { hostingInventory } from './inventory.ts';
export { addsWebsitesByAddress, isAdmTools, isExploring, isHostingConnected } from './kinds.ts';
export { LeadsBeyond } from './leads-beyond.tsx';
export { ThisWebsite } from './this-website.tsx';
export { useExisting } from './use-existing.tsx';

/** The page "hostings": where the workspace's websites live. */
export function Hostings() {
  const { orgId } = useWorkspace();
  // The key makes React build a new list when the workspace changes, so that an open form or a
  // failure doesn't carry over to another one.
  return <HostingList key={orgId} />;
}

function HostingList() {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const start = useHostingStart();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [isAdding, setAdding] = useState(false);
  const mayEdit = editsWorkspace(data);

  // The order matters. If the creation fails, the form stays open with what was typed. Once the
  // record exists the form closes first, so a failed refresh can't invite a second creation, and
  // the start by id comes after the refresh that brings the new record into the data.
  const add = (hosting: NewHosting, onAdded: () => void) =>
    operate(async () => {
      const { id } = await ask(hostingRequests.create, { org: orgId, body: hosting });
      onAdded();
      setAdding(false);
      await store.refresh();
      start(id);
    }, t('common.WorkspacePanelsCouldNotSaveThisRecord'));

  // Used in one of two places: at the top of the page when there are hostings or access is
  // awaited, or else inside the empty state.
  const addButton = (
    <Button
      disabled={!mayEdit}
      onClick={() => {
        // A failure left from an earlier try would otherwise greet the person in the fresh form.
        setFailure('');
        setAdding(true);
      }}
    >
      {t('common.WorkspacePanelsAddHosting')}
    </Button>
  );

  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop
        title={t('common.navigationHostings')}
        text={!mayEdit && data.hosting.length > 0 && t('onboarding.hostingsByEditors')}
      >
        {(data.hosting.length > 0 || data.awaits_access) && addButton}
      </PageTop>
      <ul aria-label={t('common.WorkspacePanelsHostingAccounts')} className="action-rows">
        {data.hosting.map((hosting) => (
          <HostingRow key={hosting.id} hosting={hosting} isManageable={mayEdit} />
        ))}
      </ul>
      {!data.hosting.length &&
        (data.shared ? (
          <MembersOnly />
        ) : data.awaits_access ? (
          <AwaitsAccess />
        ) : (
          <Empty icon={Server} text={t('common.WorkspacePanelsNoHostingsYetAddYourHosting')}>
            {addButton}
          </Empty>
        ))}
      {!isAdding && <Failure text={failure} />}
      {isAdding && (
        <AddHosting
          isBusy={isBusy}
          failure={failure}
          onAdd={add}
          onCancel={() => setAdding(false)}
          onClose={() => {
            // The page shows the failure as soon as the form is gone, so closing clears both.
            setAdding(false);
            setFailure('');
          }}
        />
      )}
    </div>
  );
}
