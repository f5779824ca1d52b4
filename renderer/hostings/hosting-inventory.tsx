/*
 * Lists the websites of one hosting with how each stands, and brings those that are not yet in the
 * workspace into it. The list is worked out from the hosting and the workspace data at every
 * render, so the actions refresh the store instead of changing a list here. The rows and the
 * refresh button share one operation, own, and with it one failure; pressedId tells which row that
 * failure belongs to. Work in progress locks the rows, whether it began in a row, in the discovery
 * or in a guided run.
 */
import { useState } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { connectAdmWebsite, connectionActive, useHostingRun } from '../guided-connections/index.ts';
import { Button, Failure, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { websiteHealth } from '../websites/index.ts';
import {
  useAi,
  useNavigation,
  useOperation,
  useSelectedWebsite,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { CustomServerDiscovery } from './custom-server-discovery.tsx';
import { hostingInventory, type InventoryWebsite } from './inventory.ts';
import { InventoryRow } from './inventory-row.tsx';
import { InventoryWebsites } from './inventory-websites.tsx';
import { isAccountConnected, isExploring, isHostingConnected, isServerRefused } from './kinds.ts';
import { addSiteGroundWebsite, create } from './new-website.ts';
import { RefreshWebsites } from './refresh-websites.tsx';
import { useExisting } from './use-existing.tsx';

type HostingInventoryProps = {
  hosting: Hosting;
  onConnection: () => void;
  /** Leads to what gives one more of its websites a server. */
  onSetUp: () => void;
};

/** The websites of one hosting, each with how it stands or what brings it into the workspace. */
export function HostingInventory({ hosting, onConnection, onSetUp }: HostingInventoryProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { navigate } = useNavigation();
  const { selectWebsite } = useSelectedWebsite();
  // A function declaration is hoisted, so open can be passed here although it stands further down.
  const { offer, offered, question } = useExisting(open);
  const own = useOperation();
  const [notice, setNotice] = useState('');
  // Set by CustomServerDiscovery through onBusy. That component is given own.isBusy and not
  // isBusy, so its own signal does not come back to it as the work of somebody else.
  const [isDiscovering, setDiscovering] = useState(false);
  // An id and not the website itself, because the inventory is built anew at each render. Once the
  // id is no longer listed, or is empty, a failure shows above the list and not in a row.
  const [pressedId, setPressed] = useState('');
  const accounts = hostingInventory(hosting, data);
  const websites = accounts.flatMap((account) => account.websites);
  /** The website whose button was pressed last, as long as it is listed. */
  const pressed = websites.find(({ id }) => id === pressedId);
  // Looked up by website id, so that each row need not search the list. For two grants of one
  // website the later one counts.
  const grants = new Map(data.website_grants.map((grant) => [grant.site_id, grant]));
  // Undefined for a website that is found but not yet in the workspace. The count of saved ones
  // therefore leaves it out.
  const healthOf = ({ site }: InventoryWebsite) => site && websiteHealth(site, grants.get(site.id));
  const { selection } = useAi();
  // A row counts as connecting when the run's targetDomain equals its browserTarget. Both can be
  // undefined, which would make them equal, so the row below asks first whether the run has a
  // target.
  const { state: run, start } = useHostingRun(hosting.id);
  const isRunning = connectionActive(run);
  // The guided run is not part of this: the rows and aria-busy add isRunning themselves, while the
  // buttons at the top go by isBusy alone.
  const isBusy = own.isBusy || isDiscovering;

  // Selects first, so that the settings open on this website.
  function open(siteId: string) {
    selectWebsite(siteId);
    navigate('website-settings', 'connections');
  }

  const addFound = (customWebsiteId: string) =>
    create(
      orgId,
      { hostingId: hosting.id, customWebsiteId },
      t('websites.HostingInventoryTheWebsiteCouldNotBeVerified'),
    );

  /** The person's own browser gets there, which only the app reaches. */
  const connectInBrowser = (targetDomain: string) =>
    own.operate(async () => {
      // Thrown inside the operation, so that the sentence shows where other failures do.
      if (!window.trellane)
        throw new Error(t('websites.HostingInventoryOpenTheDesktopAppToConnect'));
      // The order matters: the website has to exist and the workspace be read again before open
      // selects it, or the settings would be asked for a website that the data does not have. The
      // run starts last, with those settings already chosen.
      const siteId = await offer(() => addSiteGroundWebsite(orgId, hosting, targetDomain, data));
      await store.refresh();
      open(siteId);
      await start({ targetDomain, ...(selection && { selection }) });
    }, t('websites.HostingInventoryCouldNotAddTheWebsite'));

  // Tries the ways in by precedence: browserTarget, then customWebsiteId, then connectAdmWebsite.
  // The first two end in the settings of the website; the third stays on this list and leaves a
  // notice. The former notice goes at once, so that it does not stand beside a new result.
  function connect(website: InventoryWebsite) {
    const { id, hostname, customWebsiteId, browserTarget } = website;
    setNotice('');
    setPressed(id);
    if (browserTarget) return connectInBrowser(browserTarget);
    own.operate(async () => {
      // The finally reads the workspace again after a failed attempt as well. It sits inside the
      // function given to offer, so it belongs to each attempt and not to the offer as a whole.
      if (customWebsiteId)
        return open(await offer(() => addFound(customWebsiteId).finally(() => store.refresh())));
      await offer((newPassword) =>
        connectAdmWebsite(orgId, hosting.id, website, newPassword).finally(() => store.refresh()),
      );
      setNotice(t('websites.websiteAvailable', { hostname }));
    }, t('websites.HostingInventoryCouldNotCompleteThisActionTry'));
  }

  // One sign is enough: a listed website, a server fingerprint, or a connected hosting. It chooses
  // only the wording and weight of the button at the top.
  const isKnown =
    websites.length > 0 ||
    hosting.connection.ssh?.fingerprint !== undefined ||
    isHostingConnected(hosting);
  return (
    <Section
      aria-label={t('websites.HostingInventoryHostingInventory')}
      aria-busy={isBusy || isRunning || isExploring(hosting)}
      title={t('websites.HostingInventoryWebsites')}
      actions={
        isAccountConnected(hosting) ? (
          <RefreshWebsites
            hosting={hosting}
            own={own}
            isBusy={isBusy}
            onNotice={(sentence) => {
              // The refresh uses the same operation as the rows. Without this its failure would
              // show in the row that was pressed last.
              setPressed('');
              setNotice(sentence);
            }}
          />
        ) : (
          <Button
            variant={isKnown ? 'outline' : 'default'}
            size="sm"
            disabled={isBusy}
            onClick={onConnection}
          >
            {t(
              isKnown
                ? 'websites.HostingInventoryConnectionSettings'
                : 'websites.HostingInventoryConnectHosting',
            )}
          </Button>
        )
      }
    >
      <CustomServerDiscovery hosting={hosting} isBusy={own.isBusy} onBusy={setDiscovering} />
      {websites.length > 0 && (
        <p className="text-muted text-small">
          {t('websites.HostingInventoryWebsiteCount', {
            count: websites.length,
            saved: websites.filter((website) => healthOf(website)?.savedAccess).length,
          })}
        </p>
      )}
      {!pressed && <Failure text={own.failure}>{offered}</Failure>}
      {question}
      {notice && <p role="status">{notice}</p>}
      {isAccountConnected(hosting) &&
        websites.some(({ canConnect, site }) => canConnect && site?.status !== 'verified') && (
          <p className="text-muted text-small">{t('websites.connectingSetsPassword')}</p>
        )}
      <InventoryWebsites
        hosting={hosting}
        accounts={accounts}
        onAdded={open}
        onSetUp={onSetUp}
        row={(website) => (
          <InventoryRow
            key={website.id}
            website={website}
            health={healthOf(website)}
            isRefused={isServerRefused(hosting)}
            isBusy={isBusy || isRunning || isExploring(hosting)}
            isConnecting={
              (own.isBusy && pressed === website) ||
              (isRunning &&
                run?.targetDomain !== undefined &&
                run.targetDomain === website.browserTarget)
            }
            failure={
              own.failure !== '' &&
              pressed === website && <Failure text={own.failure}>{offered}</Failure>
            }
            onOpen={open}
            onConnect={connect}
            onSetUp={onSetUp}
          />
        )}
      />
      <p className="text-muted text-small">
        {t('websites.HostingInventoryDomainInventoryIsNotAvailableFrom')}
      </p>
    </Section>
  );
}
