/*
 * Lists the servers of one hosting by account with the access saved for each, and lets a person
 * test it, change it, or confirm the identity that a server has shown. One operation serves all
 * rows, so a running test disables the buttons of every row, and its outcome appears once below
 * the lists. The cloud does the test; the refresh after it brings the new state, which may include
 * a fingerprint that awaits a decision. Once ticked, that fingerprint goes along with the next
 * test as trusted.
 */
import { useState } from 'react';
import { type Hosting, hostingRequests, ownAccesses } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { BusyText, Button, formatDateTime } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';
import { hostingInventory } from './inventory.ts';
import { RefusedAccess } from './refused-access.tsx';
import { serverAccessStatus } from './server-access-status.ts';
import { ServerAddressForm } from './server-address-form.tsx';
import { ServerIdentity } from './server-identity.tsx';

/** The servers of one hosting, each with how Trellane gets in. */
export function HostingServers({
  hosting,
  onSetUp,
  onChange,
}: {
  hosting: Hosting;
  onSetUp: () => void;
  /** Shows the access that the hosting's server shares with no other. */
  onChange: () => void;
}) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  // Tells which row shows that it is checking, as isBusy alone would say so in all of them.
  const [tested, setTested] = useState('');
  const [outcome, setOutcome] = useState('');
  // Holds the fingerprint itself and not a yes or no, so that consent to one identity does not
  // pass to another. With "A" ticked and "B" now pending, shown and checked differ, and the test
  // is sent without trusted.
  const [checked, setChecked] = useState<string>();
  // One id, so at most one address form is open: opening a second closes the first.
  const [changing, setChanging] = useState<string>();
  const own = ownAccesses(hosting.connection);
  // Accounts without a server are left out, so an empty list here means that no server is known at
  // all.
  const accounts = hostingInventory(hosting, data).filter(({ servers }) => servers.length);
  const verified = new Set(
    data.sites.filter(({ status }) => status === 'verified').map(({ id }) => id),
  );
  // The servers that a verified website uses. If website 1 is verified on server A and website 2
  // is unverified on server B, only A is in the set. serverAccessStatus gets this as its last
  // argument.
  const used = new Set(
    data.site_environments
      .filter(({ site_id }) => verified.has(site_id))
      .map(({ server_id }) => server_id),
  );

  // Without a trusted fingerprint the field is left out of the body altogether.
  const test = (serverId: string, trusted: string | undefined) =>
    operate(async () => {
      setTested(serverId);
      // Clears the former outcome, so that it does not stand there as the result of the test now
      // running.
      setOutcome('');
      // A refusal is not thrown: it is a result of the test and becomes the outcome. Only an error
      // thrown on the way ends up in failure.
      const { ok, error } = await ask(hostingRequests.checkServer, {
        org: orgId,
        hosting: hosting.id,
        body: { serverId, ...(trusted && { trusted }) },
      });
      // Comes before the outcome is set, so that the sentence appears when the rows have been read
      // again.
      await store.refresh();
      // An empty error counts as none, and the general sentence takes its place.
      setOutcome(
        ok
          ? t('websites.HostingServersServerAccessIsEstablished')
          : error || t('websites.HostingServersServerAccessCouldNotBeVerified'),
      );
    }, t('websites.HostingServersCouldNotTestServerAccess'));

  return (
    <section
      aria-label={t('websites.HostingServersHostingServers')}
      className="flex flex-col items-start gap-4"
    >
      {!accounts.length && (
        <p className="text-muted">{t('websites.HostingServersServerAccessIsNotEstablishedYet')}</p>
      )}
      {accounts.map(({ id, name: account, servers }) => (
        <div key={id} className="w-full">
          {accounts.length > 1 && <h2 className="text-strong">{account}</h2>}
          <ul className="action-rows">
            {servers.map((server) => {
              // The access of a legacy server lies in connection.ssh, that of the others in own
              // under the server's id. The button to change it parts the same way: onChange for
              // the legacy one, the form in this row for the rest. Without an access the row has
              // neither button.
              const access = server.legacy ? hosting.connection.ssh : own[server.id];
              const shown = access?.pendingFingerprint;
              // The hostname of the access goes before the name in the inventory. Where several
              // accounts have headings, a name equal to its account is not repeated in the row.
              const name = access?.hostname ?? server.name;
              const { label, checkedAt } = serverAccessStatus(hosting, server, used.has(server.id));
              return (
                <li key={server.id}>
                  <div className="min-w-0">
                    {(accounts.length === 1 || name !== account) && (
                      <p className="truncate text-strong">{name}</p>
                    )}
                    <p>{t(label)}</p>
                    {access && (
                      <p className="text-muted text-small">
                        {access.publicKey && t('websites.HostingServersTrellaneSSHKey')}{' '}
                        {access.username} {t('websites.HostingServersPort')} {access.port}
                      </p>
                    )}
                    {checkedAt && (
                      <p className="text-muted text-small">
                        {t('websites.HostingServersChecked')} {formatDateTime(checkedAt)}
                      </p>
                    )}
                    {access && <RefusedAccess access={access} />}
                    {shown && (
                      <ServerIdentity
                        fingerprint={shown}
                        checked={checked}
                        onCheck={setChecked}
                        disabled={isBusy}
                      />
                    )}
                    {access && changing === server.id && (
                      <ServerAddressForm
                        place={{ org: orgId, hosting: hosting.id }}
                        serverId={server.id}
                        access={access}
                        onEnd={() => setChanging(undefined)}
                      />
                    )}
                  </div>
                  {access && changing !== server.id && (
                    <Button
                      variant="outline"
                      size="sm"
                      disabled={isBusy}
                      onClick={() => (server.legacy ? onChange() : setChanging(server.id))}
                    >
                      {t('websites.HostingConnectionChangeAccess')}
                    </Button>
                  )}
                  {access && (
                    <Button
                      variant="outline"
                      size="sm"
                      disabled={isBusy}
                      onClick={() => test(server.id, shown === checked ? shown : undefined)}
                    >
                      <BusyText
                        busy={isBusy && tested === server.id}
                        idle={t('websites.HostingServersTestServerAccess')}
                        working={t('websites.HostingServersChecking')}
                      />
                    </Button>
                  )}
                </li>
              );
            })}
          </ul>
        </div>
      ))}
      {(outcome || failure) && <p role="status">{errorText(failure || outcome)}</p>}
      <Button variant="outline" onClick={onSetUp}>
        {t('websites.HostingServersSetUpOrReconnectServer')}
      </Button>
    </section>
  );
}
