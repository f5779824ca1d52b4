import {
  type ConnectorSettingsChange,
  connectorRequests,
  type SiteConnectorEntry,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { useSaveQueue, useTypedNotes } from './save-queue.ts';

export type WebsiteConnector = { org: string; site: string; provider: string };

/** A connector's settings on a website, with the notes that are being typed. */
export function useSettings(
  place: WebsiteConnector,
  initial: SiteConnectorEntry,
  onConflict: (text: string) => void,
) {
  const { saved, state, save } = useSaveQueue<SiteConnectorEntry, ConnectorSettingsChange>({
    initial,
    async send(body) {
      const answer = await ask(connectorRequests.saveSettings, { ...place, body });
      notes.isSaved(answer.binding?.notes ?? '');
      return answer;
    },
    // Somebody else may have disconnected its account, too.
    isStale: (code) => code === 'revision_conflict' || code === 'account_not_found',
    onStale: onConflict,
  });
  const change = (changed: Partial<ConnectorSettingsChange>) =>
    save(({ binding }) => ({
      revision: binding?.revision ?? 0,
      requestId: crypto.randomUUID(),
      accountId: binding?.accountId ?? null,
      resourceId: binding?.resourceId ?? null,
      // As they stand in the field: their own save may have failed.
      notes: notes.latest.current,
      detach: binding?.state === 'detached',
      ...changed,
    }));
  const notes = useTypedNotes(`${place.site} ${place.provider}`, initial.binding?.notes ?? '', () =>
    change({}),
  );
  return { entry: saved, state, change, notes };
}
