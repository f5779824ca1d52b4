import { useState } from 'react';
import {
  managesWorkspace,
  type WorkspaceRow,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { useLoad, useOperation } from '../window/index.ts';

export type Channel = 'beta' | 'stable';

/** Which versions everybody in the workspace gets. Nothing is known of it until the cloud has answered. */
export function useReleaseChannel(orgId: string) {
  const [rows, setRows] = useState<readonly WorkspaceRow[]>([]);
  const { isBusy, failure, operate } = useOperation();
  // A person may see a workspace as a member and through what is shared with them.
  const workspace = rows
    .filter(({ id }) => id === orgId)
    .sort((one, other) => Number(one.shared) - Number(other.shared))[0];
  const channel: Channel = workspace?.release_ring === 'team' ? 'beta' : 'stable';

  useLoad(async (isWanted) => {
    const answer = await ask(workspaceRequests.list, {}).catch(() => undefined);
    if (isWanted()) setRows(answer?.workspaces ?? []);
  }, orgId);

  async function choose(next: Channel) {
    if (!workspace || next === channel) return;
    await operate(async () => {
      try {
        await ask(workspaceRequests.chooseReleaseChannel, { org: orgId, body: { channel: next } });
      } catch {
        throw new Error(t('settings.UpdatesPanelTheChannelCouldNotBeChanged'));
      }
      setRows([{ ...workspace, release_ring: next === 'beta' ? 'team' : 'stable' }]);
      // The app may get other versions from now on.
      await window.trellane?.updates({ action: 'check' }).catch(() => {});
    });
  }

  const canChoose = workspace && managesWorkspace(workspace);
  return { workspace, channel, canChoose, choose, isSaving: isBusy, failure };
}
