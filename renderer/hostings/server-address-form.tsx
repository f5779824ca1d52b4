/*
 * A form that moves a server's access to another address. Submitting sends the typed server to be
 * checked; the identity that answers may come back in shown, and is then displayed for the person
 * to confirm. A second submit carries that confirmation as trusted. Success refreshes the store,
 * drops the draft and closes the form.
 */
import { type FormEvent, useState } from 'react';
import { hostingRequests, type ServerAccess } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation, useWindowStore } from '../window/index.ts';
import { AddressChange } from './address-change.tsx';
import { PublicKey } from './public-key.tsx';
import { useServerFields } from './server-fields.tsx';
import { ServerIdentity } from './server-identity.tsx';

type ServerAddressFormProps = {
  place: { org: string; hosting: string };
  serverId: string;
  access: ServerAccess;
  onEnd: () => void;
};

/** Follows a server that has an access of its own. Until it answers at the new address, the former one stays. */
export function ServerAddressForm({ place, serverId, access, onEnd }: ServerAddressFormProps) {
  const t = useT();
  const store = useWindowStore();
  const { server, fields, forget } = useServerFields(serverId, access);
  const { isBusy, failure, setFailure, operate } = useOperation();
  /** Who answers there in place of the trusted server. */
  const [shown, setShown] = useState<string>();
  const [checked, setChecked] = useState<string>();
  // Cancelling and succeeding both end here, so neither leaves a draft behind for the next
  // opening.
  const end = () => {
    forget();
    onEnd();
  };

  function submit(event: FormEvent) {
    event.preventDefault();
    // A confirmation counts only for the identity on display. If A was ticked and the server now
    // shows B, checked is still A, the two differ, and the body goes out without trusted.
    const trusted = shown === checked ? checked : undefined;
    const body = { serverId, server, ...(trusted && { trusted }) };
    operate(async () => {
      const answer = await ask(hostingRequests.checkServer, { ...place, body });
      // Set before the failure is thrown, because a refused check is just when the person needs to
      // see the identity.
      setShown(answer.shown);
      if (!answer.ok) throw new Error(answer.error);
      await store.refresh();
      end();
    }, t('websites.HostingServersServerAccessCouldNotBeVerified'));
  }

  return (
    <AddressChange isBusy={isBusy} onSubmit={submit} onCancel={end}>
      <p className="text-muted text-small">
        {t('websites.HostingConnectionChangeServerAddressHelp')}
      </p>
      {fields}
      {access.publicKey && (
        <PublicKey publicKey={access.publicKey} isPlaced disabled={isBusy} onFailure={setFailure} />
      )}
      {shown && (
        <ServerIdentity
          fingerprint={shown}
          checked={checked}
          onCheck={setChecked}
          disabled={isBusy}
        />
      )}
      <Failure text={failure} />
    </AddressChange>
  );
}
