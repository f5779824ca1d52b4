import { managesWorkspace, workspaceRequests } from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

export type Channel = 'beta' | 'stable';

/** Which versions everybody in the workspace gets. Nothing is known of it until the cloud has answered. */
export function useReleaseChannel(orgId: string) {
  const { value, reload } = useRemote(workspaceRequests.list, {});
  const { isBusy, failure, operate } = useOperation();
  // A person may see a workspace as a member and through what is shared with them.
  const workspace = value?.workspaces
    .filter(({ id }) => id === orgId)
    .sort((one, other) => Number(one.shared) - Number(other.shared))[0];
  const channel: Channel = workspace?.release_ring === 'team' ? 'beta' : 'stable';

  async function choose(next: Channel) {
    if (!workspace || next === channel) return;
    await operate(async () => {
      try {
        await ask(workspaceRequests.chooseReleaseChannel, { org: orgId, body: { channel: next } });
      } catch {
        throw new Error(t('settings.UpdatesPanelTheChannelCouldNotBeChanged'));
      }
      await reload();
      // The app may get other versions from now on.
      await window.trellane?.updates({ action: 'check' }).catch(() => {});
    });
  }

  const canChoose = workspace && managesWorkspace(workspace);
  return { workspace, channel, canChoose, choose, isSaving: isBusy, failure };
}
