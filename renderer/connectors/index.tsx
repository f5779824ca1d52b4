/*
 * Chooses between the directory of connectors and the page of one, going by the section of the
 * current route. Accounts and both personal connections are loaded here and handed to whichever is
 * shown, so moving between the two views doesn't discard them. An effect moves the keyboard focus
 * along with the view.
 */
import { useEffect, useRef, useState } from 'react';
import { connectorRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { useNavigation, useWorkspace } from '../window/index.ts';
import { catalog } from './catalogue.ts';
import { ConnectorPage } from './connector-page.tsx';
import { Directory, EVERYTHING } from './directory.tsx';
import { usePersonalConnection } from './personal-connection.ts';

export { WebsiteConnectorList } from './website-connector-list.tsx';
export { WebsiteConnectors } from './website-connectors.tsx';

/** The page "connectors": the outside services that Trellane works with, and a page for each. */
export function Connectors() {
  const { orgId } = useWorkspace();
  // The key mounts the panel anew for another workspace, which resets the directory's choice and
  // the remembered connector.
  return <ConnectorsPanel key={orgId} />;
}

function ConnectorsPanel() {
  const { orgId: org } = useWorkspace();
  const { route } = useNavigation();
  const accounts = useRemote(connectorRequests.accounts, { org });
  const figma = usePersonalConnection('figma');
  const contentsquare = usePersonalConnection('hotjar');
  // Kept here because the directory is unmounted while a connector's page is open, and its choice
  // should still stand on return.
  const [choice, setChoice] = useState(EVERYTHING);
  // A missing or unknown section finds nothing, and the directory is shown.
  const selected = catalog.find(({ id }) => id === route.section);
  const followed = useRef<string>(undefined);
  const page = useRef<HTMLDivElement>(null);
  const shown = selected?.id;

  useEffect(() => {
    if (shown) page.current?.querySelector('h1')?.focus({ preventScroll: true });
    else if (followed.current)
      page.current?.querySelector<HTMLElement>(`[data-connector=${followed.current}]`)?.focus();
    // Set after the focus has moved, so that on return to the directory it still names the
    // connector just left, whose element then gets the focus. On a first visit to the directory it
    // is undefined and the focus stays put.
    followed.current = shown;
  }, [shown]);

  return (
    <div ref={page} className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      {selected ? (
        <ConnectorPage
          key={selected.id}
          connector={selected}
          accounts={accounts}
          figma={figma}
          contentsquare={contentsquare}
        />
      ) : (
        <Directory {...{ choice, accounts, figma, contentsquare }} onChoose={setChoice} />
      )}
    </div>
  );
}
