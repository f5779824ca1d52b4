import { Check, Plug } from 'lucide-react';
import type { connectorRequests, PersonalConnectionStatus } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import type { Remote } from '../cloud/index.ts';
import { Badge, Button, Empty, Failure, Input, PageTop } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useNavigation, useWorkspace } from '../window/index.ts';
import { type CatalogueEntry, catalog } from './catalogue.ts';
import { ConnectorLink } from './connector-link.tsx';
import type { PersonalConnection } from './personal-connection.ts';

/** What of the directory is shown. */
export type Choice = { query: string; onlyConnected: boolean };

type DirectoryProps = {
  choice: Choice;
  onChoose: (choice: Choice) => void;
  accounts: Remote<typeof connectorRequests.accounts>;
  figma: PersonalConnection;
  contentsquare: PersonalConnection;
};

const STATES: Record<PersonalConnectionStatus['status'], LabelKey> = {
  connected: 'connections.ConnectorsPanelConnected',
  reconnect: 'connections.ConnectorsPanelReconnectNeeded',
  disconnected: 'connections.ConnectorsPanelNotConnected',
  unavailable: 'connections.ConnectorsPanelNotAvailable',
};

const UNKNOWN: readonly LabelKey[] = [
  'connections.ConnectorsPanelChecking',
  'connections.ConnectorsPanelStatusUnavailable',
];

export const EVERYTHING: Choice = { query: '', onlyConnected: false };

/** All connectors with their state, to be searched and opened. */
export function Directory(props: DirectoryProps) {
  const { choice, onChoose, accounts, figma, contentsquare } = props;
  const { query, onlyConnected } = choice;
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const wanted = query.trim().toLowerCase();

  const stateOf = ({ id, provider }: CatalogueEntry): LabelKey => {
    if (id === 'clarity') return 'connections.ConnectorsPanelInDevelopment';
    const own = { figma, hotjar: contentsquare }[id];
    if (own?.status) return STATES[own.status.status];
    if (own || !accounts.value)
      return own?.failure || (!own && accounts.error !== undefined)
        ? 'connections.ConnectorsPanelStatusUnavailable'
        : 'connections.ConnectorsPanelChecking';
    if (data.shared) return STATES.unavailable;
    const shared = accounts.value.connectors.find((entry) => entry.provider === provider);
    if (!shared?.accounts.length)
      return shared?.available ? STATES.disconnected : 'connections.ConnectorsPanelPlanned';
    return shared.accounts.some(({ status }) => status === 'connected')
      ? STATES.connected
      : STATES.reconnect;
  };
  const connected = catalog.filter((entry) => stateOf(entry) === STATES.connected);
  const isKnown = !catalog.some((entry) => UNKNOWN.includes(stateOf(entry)));
  const shown = (onlyConnected ? connected : catalog).filter(({ name, category, description }) =>
    [name, ownedCopy(category), t(description)].join(' ').toLowerCase().includes(wanted),
  );

  return (
    <>
      <PageTop title={t('connections.ConnectorsPanelConnectors')}>
        <Input
          type="search"
          className="w-60"
          aria-label={t('connections.ConnectorsPanelSearchConnectors')}
          placeholder={t('connections.ConnectorsPanelSearchConnectors')}
          value={query}
          onChange={(event) => onChoose({ ...choice, query: event.target.value })}
        />
        <Button variant="outline" onClick={() => navigate('contact')}>
          {t('connections.ConnectorsPanelRequestConnector')}
        </Button>
      </PageTop>
      <fieldset className="flex gap-2">
        <legend className="sr-only">{t('connections.ConnectorsPanelFilterConnectors')}</legend>
        {[false, true].map((own) => (
          <Button
            key={String(own)}
            size="sm"
            variant={onlyConnected === own ? 'secondary' : 'ghost'}
            aria-pressed={onlyConnected === own}
            onClick={() => onChoose({ ...choice, onlyConnected: own })}
          >
            {own
              ? `${t('connections.ConnectorsPanelConnected')}${isKnown ? ` ${connected.length}` : ''}`
              : `${t('connections.ConnectorsPanelAllConnectors')} ${catalog.length}`}
          </Button>
        ))}
      </fieldset>
      <Failure text={accounts.error} retry={accounts.reload} />
      <Failure text={figma.failure} retry={figma.readAgain} />
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(260px,1fr))] gap-3">
        {shown.map((entry) => {
          const { id, name, icon: Icon, category, description } = entry;
          const state = stateOf(entry);
          return (
            <li key={id}>
              <ConnectorLink
                connector={id}
                data-connector={id}
                className="flex h-full flex-col gap-2 rounded-lg border border-line p-4 hover:bg-hover"
              >
                <span className="flex items-center gap-2 text-strong">
                  <Icon size={18} aria-hidden />
                  {name}
                </span>
                <span className="grow text-muted">{t(description)}</span>
                <span className="flex items-center justify-between gap-2 text-small">
                  <span className="text-muted">{ownedCopy(category)}</span>
                  <Badge variant={state === STATES.connected ? 'default' : 'outline'}>
                    {state === STATES.connected && <Check aria-hidden />}
                    {t(state)}
                  </Badge>
                </span>
              </ConnectorLink>
            </li>
          );
        })}
      </ul>
      {!shown.length && (wanted || isKnown) && (
        <Empty
          role="status"
          icon={Plug}
          title={t(
            wanted
              ? 'connections.ConnectorsPanelNoMatchingConnectors'
              : 'connections.ConnectorsPanelNoConnectorsConnectedYet',
          )}
          text={t(
            wanted
              ? 'connections.ConnectorsPanelTryAnotherNameOrBrowseAll'
              : 'connections.ConnectorsPanelBrowseTheDirectoryToSeeWhat',
          )}
        >
          <Button variant="outline" onClick={() => onChoose(EVERYTHING)}>
            {t('connections.ConnectorsPanelBrowseAllConnectors')}
          </Button>
        </Empty>
      )}
    </>
  );
}
