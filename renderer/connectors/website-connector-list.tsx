/*
 * Loads a website's connectors and lists them as buttons with a name and a one-line summary,
 * narrowed by the search text. Nothing is changed here: each row leads to the same page of website
 * settings. Until there is a value, a loading line or a failure with a retry takes the place of
 * the list.
 */
import { connectorRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Button, Failure, Loading } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation } from '../window/index.ts';
import { connectorInfo } from './catalogue.ts';
import { connectorSummary } from './summary.ts';

type WebsiteConnectorListProps = { orgId: string; siteId: string; query: string };

/** A website's connectors in short. Give it a key of workspace and website. */
export function WebsiteConnectorList({ orgId, siteId, query }: WebsiteConnectorListProps) {
  const t = useT();
  const { navigate } = useNavigation();
  const place = { org: orgId, site: siteId };
  const { value, error, reload } = useRemote(connectorRequests.ofWebsite, place);

  // The error counts only while there is no value, so a list once loaded is not replaced by a
  // failure.
  if (!value)
    return error ? (
      <Failure text={error} retry={reload} className="mx-4" />
    ) : (
      <Loading className="px-4">{t('connections.siteConnectorsLoading')}</Loading>
    );
  // A blank query becomes an empty text, which every row includes. Name and summary are searched
  // as one, so 'bakery' also finds a connector by its resource.
  const wanted = query.trim().toLowerCase();
  const shown = value.connectors
    .map((entry) => {
      // A provider that the catalogue doesn't know still gets a row, under its raw name and
      // without an icon.
      const info = connectorInfo(entry.provider);
      const name = info?.name ?? entry.provider;
      return { id: entry.provider, Icon: info?.icon, name, summary: connectorSummary(entry) };
    })
    .filter(({ name, summary }) => `${name} ${summary}`.toLowerCase().includes(wanted));
  return (
    <div className="flex flex-col gap-1 px-4">
      {shown.map(({ id, Icon, name, summary }) => (
        <button
          key={id}
          type="button"
          className="flex items-center gap-3 rounded-md p-2 text-start hover:bg-hover"
          onClick={() => navigate('website-settings', 'connectors')}
        >
          {Icon && <Icon size={18} aria-hidden />}
          <span className="min-w-0">
            <span className="block text-strong">{name}</span>
            <span className="block text-muted text-small">{summary}</span>
          </span>
        </button>
      ))}
      {!shown.length && <p className="text-muted">{t('connections.siteConnectorsEmpty')}</p>}
      <Button variant="link" className="self-start" onClick={() => navigate('connectors')}>
        {t('connections.siteConnectorsManageAccounts')}
      </Button>
    </div>
  );
}
