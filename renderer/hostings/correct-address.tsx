/*
 * Shows the address that WordPress names for a website, with a button that puts a form in its
 * place. CorrectAddress decides whether there is anything to correct and remembers only whether
 * the form is open; AddressForm keeps the typed text in a draft and sends it. A submit runs in a
 * fixed order: the text is parsed, the address saved, a known folder asked about again, the
 * website read anew, and only then does the form close. A save that fails leaves the form open
 * with the text still in it.
 */
import { type FormEvent, useState } from 'react';
import { type Website, websiteRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft, useOperation, useWindowStore, useWorkspace } from '../window/index.ts';
import { AddressChange } from './address-change.tsx';
import { addsWebsitesByAddress, isListedInBrowser, manualWebsiteInput } from './kinds.ts';

interface CorrectAddressProps {
  site: Website;
  /** Reads the website anew; by itself the workspace. */
  reload?: (() => Promise<unknown>) | undefined;
}

/** Lets a person correct an address that they have typed, for as long as the website has not confirmed it. */
export function CorrectAddress({ site, reload }: CorrectAddressProps) {
  const t = useT();
  const { data } = useWorkspace();
  const [isOpen, setOpen] = useState(false);
  const hosting = data.hosting.find(({ id }) => id === site.hosting_id);
  // Another address could be another website there.
  if (!hosting || site.address_proof) return null;
  // Either reason is enough for the button: the kind of hosting, or an address that WordPress
  // names. With neither, nothing is drawn.
  const isTyped = addsWebsitesByAddress(hosting) || isListedInBrowser(hosting);
  const address = namedAddress(site);
  if (!isTyped && !address) return null;
  if (isOpen) return <AddressForm site={site} reload={reload} onEnd={() => setOpen(false)} />;
  return (
    <div className="flex flex-col items-start gap-2">
      {address && (
        <p className="text-muted">
          {t('websites.HostingConnectionWordPressNamesAddress', { address })}
        </p>
      )}
      <Button variant="outline" onClick={() => setOpen(true)}>
        {t('websites.HostingConnectionChangeWebsiteAddress')}
      </Button>
    </div>
  );
}

/** What WordPress says, where that is known. */
const namedAddress = ({ verification: { otherAddress, sitePath, address } }: Website) =>
  otherAddress ?? (sitePath && address);

type AddressFormProps = CorrectAddressProps & { onEnd: () => void };

function AddressForm({ site, reload, onEnd }: AddressFormProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  // The key holds hosting and website, so that the drafts of two websites stay apart. The address
  // that WordPress names comes first as the starting text, and the saved one is taken where that
  // is null or undefined.
  const draft = useDraft(`address:${site.hosting_id}:${site.id}`, () => ({
    address: namedAddress(site) ?? site.url,
  }));
  const { address } = draft.fields;
  const place = { org: orgId, site: site.id };

  // Serves both Cancel and a finished save. Dropping the draft makes the next opening start from
  // the website as it is then.
  function end() {
    draft.discard();
    onEnd();
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    const typed = manualWebsiteInput(site.hosting_id, address);
    if (!typed) return setFailure(t('websites.HostingConnectionEnterWebsiteAddress'));
    const { url } = typed;
    // The saved address goes through the same function as the typed one, to learn which name it
    // yields. A name equal to that follows the new address: with former.name "old", a website
    // called "old" takes typed.name, while one called "Shop" stays "Shop".
    const former = manualWebsiteInput(site.hosting_id, site.url);
    // One that people have given it stays.
    const name = site.name === former?.name ? typed.name : site.name;
    operate(async () => {
      const answer = await ask(websiteRequests.setAddress, { ...place, body: { name, url } });
      // A refusal comes back as an answer and is thrown here, so that the steps below do not run
      // and the form stays.
      if (!answer.ok) throw new Error(answer.error);
      // The WordPress that was found already is asked whether this is its address.
      const sitePath = site.verification.sitePath ?? site.connection.sitePath;
      // The address is saved by now, so a failure here is dropped and does not undo or hide that;
      // the read that follows shows how the website stands.
      if (sitePath)
        await ask(websiteRequests.setFolder, { ...place, body: { sitePath } }).catch(() => {});
      await (reload ? reload() : store.refresh());
      end();
    }, t('websites.HostingConnectionTheConnectionCouldNotBeVerified'));
  }

  return (
    <AddressChange isBusy={isBusy} onSubmit={submit} onCancel={end}>
      <TextField
        label={t('websites.HostingConnectionWebsiteAddress')}
        autoComplete="off"
        spellCheck={false}
        required
        maxLength={2048}
        value={address}
        onChange={({ target }) => draft.edit({ address: target.value })}
      />
      <Failure text={failure} />
    </AddressChange>
  );
}
