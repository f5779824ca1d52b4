/*
 * Holds two forms for a server: one saves how to get in, the other changes only its address. Both
 * take their inputs and values from useServerFields and send them through the run they are given.
 * An accepted answer makes them forget what was typed and end; a refused one leaves the form open
 * for another try.
 */
import { KeyRound } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { hostingRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, SelectField, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { AddressChange } from './address-change.tsx';
import type { Ssh, StepProps } from './manual-steps.tsx';
import { useServerFields } from './server-fields.tsx';

/** Saves how Trellane gets into a server: at first, or in place of what was saved. */
export function AccessForm({
  place,
  busy,
  run,
  suggestedServer,
  saved,
  onEnd,
}: StepProps & { saved?: Ssh; onEnd?: () => void }) {
  const t = useT();
  // Saved access goes before a suggested server as the starting point of the fields.
  const { server, isTyped, fields, forget } = useServerFields(
    place.hosting,
    saved ?? suggestedServer,
  );
  // Read on the first render only, so a later change of saved does not switch the method under the
  // person's hands.
  const [method, setMethod] = useState(saved?.method ?? 'trellane-key');
  const [password, setPassword] = useState('');
  const isKey = method === 'trellane-key';

  async function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The password is part of the body only where that method is chosen; for a key the property is
    // absent, not empty.
    const body = { server, method, ...(!isKey && { password }) };
    const answer = await run('Saving server authorization', () =>
      ask(hostingRequests.saveAccess, { ...place, body }),
    );
    // Cleared before the answer is checked, so the password does not linger after a refusal either
    // and has to be typed again.
    setPassword('');
    if (!answer?.ok) return;
    forget();
    onEnd?.();
  }
  // Without onEnd there is nothing to go back to, so cancel is undefined and its button is not
  // shown.
  const cancel =
    onEnd &&
    (() => {
      forget();
      onEnd();
    });

  return (
    <form className="w-full" onSubmit={submit}>
      <fieldset disabled={busy !== ''} className="flex flex-col gap-3">
        {saved && (
          <p className="text-muted text-small">{t('websites.HostingConnectionChangeAccessHelp')}</p>
        )}
        {suggestedServer && !saved && !isTyped && (
          <p role="status">{t('websites.HostingConnectionYourAIFilledInTheServer')}</p>
        )}
        {fields}
        <SelectField
          label={t('websites.HostingConnectionAuthorizeWith')}
          value={method}
          options={[
            { value: 'trellane-key', label: t('websites.HostingConnectionANewTrellaneAccessKey') },
            { value: 'password', label: t('websites.HostingConnectionHostingSSHPassword') },
          ]}
          onValueChange={(next) => {
            // The select hands over a plain value, so the cast relies on the options below
            // offering nothing but the two methods.
            setMethod(next as typeof method);
            // A password typed before switching to a key must not come back when the person
            // switches again.
            setPassword('');
          }}
        />
        {isKey ? (
          <p className="text-muted text-small">
            {t('websites.HostingConnectionCreateATrellaneAccessKeyThen')}
          </p>
        ) : (
          <TextField
            label={t('websites.HostingConnectionSSHPassword')}
            type="password"
            autoComplete="new-password"
            required
            value={password}
            onChange={({ target }) => setPassword(target.value)}
          />
        )}
        <div className="flex gap-2">
          <Button type="submit">
            <KeyRound />
            {t(
              isKey
                ? 'websites.HostingConnectionCreateTrellaneAccessKey'
                : 'websites.HostingConnectionSaveServerAccess',
            )}
          </Button>
          {cancel && (
            <Button variant="outline" onClick={cancel}>
              {t('websites.HostingConnectionCancel')}
            </Button>
          )}
        </div>
      </fieldset>
    </form>
  );
}

/** The host has moved the server: the same one answers elsewhere, or another one that has to be trusted first. */
export function AddressForm({
  place,
  ssh,
  busy,
  run,
  onEnd,
}: StepProps & { ssh: Ssh; onEnd: () => void }) {
  const t = useT();
  const { server, fields, forget } = useServerFields(place.hosting, ssh);
  // Success and cancelling end alike: what was typed is forgotten before the parent hears of it.
  const end = () => {
    forget();
    onEnd();
  };

  // Sends the server alone, with neither method nor password, unlike AccessForm.
  async function submit(event: FormEvent) {
    event.preventDefault();
    const answer = await run(
      'Moving server address',
      () => ask(hostingRequests.moveServer, { ...place, body: { server } }),
      {
        // The answer picks the text. With the same identity the move is confirmed; with another, a
        // new identity is announced only if a fingerprint was saved before, and otherwise the text
        // is empty.
        notice({ identity }) {
          if (identity === 'same')
            return t('websites.HostingConnectionServerAddressMovedSameServer');
          // The first server that answers differs from none.
          return ssh.fingerprint
            ? t('websites.HostingConnectionServerAddressMovedNewIdentity')
            : '';
        },
      },
    );
    // Where nothing was saved, the person corrects what they typed.
    if (answer?.ok) end();
  }

  return (
    <AddressChange isBusy={busy !== ''} onSubmit={submit} onCancel={end}>
      <p className="text-muted text-small">
        {t('websites.HostingConnectionChangeServerAddressHelp')}
      </p>
      {fields}
    </AddressChange>
  );
}
