import { type FormEvent, useState } from 'react';
import { type Website, websiteRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft } from '../window/index.ts';
import { manualWebsiteInput } from './kinds.ts';
import type { StepProps } from './manual-steps.tsx';

type AddressedWebsitesProps = StepProps & {
  /** The one that the person works on. */
  siteId: string | undefined;
  onAdded: (siteId: string) => void;
};

/** Where nothing lists the hosting's websites, a person types their addresses, and corrects them. */
export function AddressedWebsites(props: AddressedWebsitesProps) {
  const t = useT();
  const { context, siteId, busy } = props;
  const [typing, setTyping] = useState<'new' | Website>();
  const site = context.sites.find(({ id }) => id === siteId);
  const end = () => setTyping(undefined);
  if (!context.sites.length) return <AddressForm {...props} />;
  if (typing === 'new') return <AddressForm {...props} onEnd={end} />;
  if (typing) return <AddressForm {...props} corrected={typing} onEnd={end} />;
  return (
    <div className="flex flex-wrap gap-2">
      {site && !site.address_proof && (
        <Button variant="outline" disabled={busy !== ''} onClick={() => setTyping(site)}>
          {t('websites.HostingConnectionChangeWebsiteAddress')}
        </Button>
      )}
      <Button variant="outline" disabled={busy !== ''} onClick={() => setTyping('new')}>
        {t('websites.HostingConnectionAddAnotherWebsite')}
      </Button>
    </div>
  );
}

type AddressFormProps = AddressedWebsitesProps & { corrected?: Website; onEnd?: () => void };

function AddressForm(props: AddressFormProps) {
  const { hosting, place, busy, run, setError, onAdded, corrected, onEnd } = props;
  const t = useT();
  const draft = useDraft(`address:${hosting.id}:${corrected?.id ?? 'new'}`, () => ({
    address: corrected?.url ?? '',
  }));
  const { address } = draft.fields;

  function end() {
    draft.discard();
    onEnd?.();
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    const body = manualWebsiteInput(hosting.id, address);
    if (!body) {
      setError(t('websites.HostingConnectionEnterWebsiteAddress'));
      return;
    }
    const { org } = place;
    if (corrected) {
      const { name, url } = body;
      const answer = await run('Changing website address', () =>
        ask(websiteRequests.setAddress, { org, site: corrected.id, body: { name, url } }),
      );
      if (answer?.ok) end();
      return;
    }
    const answer = await run('Adding website', () => ask(websiteRequests.create, { org, body }));
    if (!answer?.ok) return;
    onAdded(answer.id);
    end();
  }

  return (
    <form className="w-full" onSubmit={submit}>
      <fieldset disabled={busy !== ''} className="flex flex-col gap-3">
        <TextField
          label={t('websites.HostingConnectionWebsiteAddress')}
          placeholder="www.example.com"
          autoComplete="off"
          spellCheck={false}
          required
          maxLength={2048}
          value={address}
          onChange={({ target }) => draft.edit({ address: target.value })}
        />
        <div className="flex gap-2">
          <Button type="submit">
            {t(
              corrected
                ? 'websites.HostingConnectionSaveNewServerAddress'
                : 'websites.HostingConnectionAddWebsite',
            )}
          </Button>
          {onEnd && (
            <Button type="button" variant="outline" onClick={end}>
              {t('websites.HostingConnectionCancel')}
            </Button>
          )}
        </div>
      </fieldset>
    </form>
  );
}
