/*
 * Loads the properties of one account and offers them in a select, with a line below on the state
 * of the list. While the service says it is still refreshing, the list is asked for again a
 * limited number of times, and each answer replaces the one before. What the website already uses
 * is added to the options if the list lacks it, so the present choice keeps its name.
 */
import { useId, useState } from 'react';
import {
  type ConnectorResource,
  type ConnectorResourceList,
  connectorRequests,
  type SiteConnectorEntry,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import {
  Button,
  formatDateTime,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useLoad } from '../window/index.ts';
import type { WebsiteConnector } from './use-settings.ts';

type PropertyChoiceProps = {
  place: WebsiteConnector & { account: string };
  /** What the website uses of this account. */
  bound: SiteConnectorEntry['binding'];
  onChoose: (resourceId: string) => void;
};

/**
 * The most requests one load makes. With the pause after each, a list that keeps refreshing is
 * followed for about 5 × 2.5 = 12.5 seconds plus the time of the answers.
 */
const READS = 5;
const PAUSE = 2500;

/** The properties of one account, to choose one. Give it a key of the account. */
export function PropertyChoice({ place, bound, onChoose }: PropertyChoiceProps) {
  const t = useT();
  const id = useId();
  const [list, setList] = useState<ConnectorResourceList>();
  const [failure, setFailure] = useState('');
  const [refreshes, setRefreshes] = useState(0);
  const [isOpen, setOpen] = useState(false);

  // The load depends on the refresh count alone. Another account doesn't start it again, which is
  // why the component needs its key.
  useLoad(async (isWanted) => {
    for (let read = 0; read < READS && isWanted(); read++) {
      // The first load has `refreshes` at 0 and just reads. After a press it is 1: read 0 asks for
      // a refresh, and reads 1 to 4 look at how far it has come without starting another.
      const row =
        refreshes && !read ? connectorRequests.refreshResources : connectorRequests.resources;
      try {
        const answer = await ask(row, place);
        // The wait may have outlived this load, and a late answer must not overwrite the list of a
        // newer one.
        if (!isWanted()) return;
        setList(answer);
        setFailure('');
        if (!answer.refreshing) return;
      } catch (reason) {
        // A failure ends the reading, but the list from an earlier answer stays and can still be
        // chosen from.
        if (isWanted()) setFailure((reason as Error).message);
        return;
      }
      await new Promise((resolve) => setTimeout(resolve, PAUSE));
    }
  }, `${refreshes}`);

  const items = list?.items ?? [];
  // Also true before the first answer, when `items` is empty, so the saved choice is shown while
  // the list loads.
  const isMissing = bound?.resourceId && !items.some((item) => item.id === bound.resourceId);
  // Absence proves something only for a complete list that has been fetched. Until then the bound
  // property keeps its plain name and isn't called unavailable.
  const hasGone = list?.complete && list.fetchedAt;
  // With B and C in the list and A bound, the options are A, B, C. If the bound property has no
  // name there is nothing to show for it, and the list stays as it came.
  const options: ConnectorResource[] =
    isMissing && bound?.resourceId && bound.resourceName
      ? [
          {
            id: bound.resourceId,
            name: hasGone
              ? t('connections.siteConnectorsUnavailableResource', { name: bound.resourceName })
              : bound.resourceName,
          },
          ...items,
        ]
      : items;

  return (
    <div className="form-field">
      <Label htmlFor={id}>{t('connections.siteConnectorsProperty')}</Label>
      <Select
        value={bound?.resourceId ?? ''}
        disabled={!options.length}
        open={isOpen}
        onOpenChange={setOpen}
        onValueChange={(value) => value && onChoose(value)}
      >
        <SelectTrigger id={id}>
          <SelectValue placeholder={t('connections.siteConnectorsChooseProperty')}>
            {options.find((option) => option.id === bound?.resourceId)?.name}
          </SelectValue>
        </SelectTrigger>
        <SelectContent>
          {/* There may be thousands, which would slow down everything around them. */}
          {isOpen &&
            options.map((option) => (
              <SelectItem key={option.id} value={option.id}>
                {wordsOf(option)}
              </SelectItem>
            ))}
        </SelectContent>
      </Select>
      <p role="status" className="text-muted text-small">
        {failure ? errorText(failure) : statusOf()}
        {list?.fetchedAt && !list.complete && ` ${t('connections.siteConnectorsListIncomplete')}`}{' '}
        {list && !list.refreshing && list.error !== 'reconnect' && (
          <Button variant="link" size="sm" onClick={() => setRefreshes(refreshes + 1)}>
            {t('connections.siteConnectorsRefreshList')}
          </Button>
        )}
      </p>
    </div>
  );

  // The order matters: a needed reconnect is told even during a refresh, and a refresh under way
  // hides another error until it is over.
  function statusOf() {
    if (!list) return t('connections.siteConnectorsListLoading');
    if (list.error === 'reconnect') return t('connections.siteConnectorsListReconnect');
    if (list.refreshing) return t('connections.siteConnectorsListUpdating');
    if (list.error) return t('connections.siteConnectorsListFailed');
    return (
      list.fetchedAt &&
      t('connections.siteConnectorsListUpdated', { time: formatDateTime(list.fetchedAt) })
    );
  }
}

/**
 * Id 12 with the name Shop and a detail EUR gives "Shop · 12 · EUR". An id equal to the name is
 * shown once, and empty parts leave no stray separator.
 */
const wordsOf = ({ id, name, detail }: ConnectorResource) =>
  [name, id === name ? '' : id, ...Object.values(detail ?? {})].filter(Boolean).join(' · ');
