import type { Hosting } from '../../shared/cloud/index.ts';
import { Button } from '../kit/index.ts';
import { uiLabel, useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';

type HostingWebsitesProps = { hosting: Hosting; onConnection: () => void };

/** The workspace's websites on one hosting. */
export function HostingWebsites({ hosting, onConnection }: HostingWebsitesProps) {
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();
  const sites = data.sites.filter(({ hosting_id }) => hosting_id === hosting.id);
  if (!sites.length)
    return (
      <Button variant="outline" className="self-start" onClick={onConnection}>
        {t('websites.HostingConnectionConnection')}
      </Button>
    );
  return (
    <ul className="action-rows">
      {sites.map(({ id, name, url, status }) => (
        <li key={id}>
          <div className="min-w-0">
            <Button
              variant="link"
              className="action-title"
              onClick={() => {
                selectWebsite(id);
                navigate('website-settings', 'connections');
              }}
            >
              {name}
            </Button>
            <p className="truncate text-muted text-small">{url}</p>
          </div>
          <span className="text-muted first-letter:uppercase">{uiLabel(status)}</span>
        </li>
      ))}
    </ul>
  );
}
