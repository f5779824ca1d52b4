/*
 * Lets a person choose one of the workspace's hostings or add another, and then shows what is
 * still needed to get into it. The chosen hosting belongs to the caller: choices and new entries
 * are reported through `onChoose` and `onAdd`, and come back as props. A new hosting is first
 * created under a name and a provider by the form at the end; its connection is then made in the
 * panel that appears once it is chosen.
 */
import { Check } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { type Hosting, hostingRequests, type ServerAddress } from '../../shared/cloud/index.ts';
import { type HostingProvider, providerOf } from '../../shared/hosting-providers.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { BrowserRequirement } from '../browser-extension/index.ts';
import { ask } from '../cloud/index.ts';
import { AdmToolsInstead, connectionActive, useHostingRun } from '../guided-connections/index.ts';
import {
  addsWebsitesByAddress,
  ConnectionPanel,
  CustomServerDiscovery,
} from '../hostings/index.tsx';
import { BusyText, Button, Failure, SelectField, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { connectableProviders, thisComputer } from '../this-computer/index.ts';
import { useDraft, useOperation, useWindowStore, useWorkspace } from '../window/index.ts';

/** A server of any other brand is connected like every server. */
const hasOwnEntry = (provider: HostingProvider) =>
  provider === 'manual' || providerOf(provider).listsWebsites !== 'exploration';
/** Of those that are not called by their brand. */
const LABELS: Partial<Record<HostingProvider, LabelKey>> = {
  'adm-tools': 'onboarding.WebsiteOnboardingHostingUkraineADMTools',
  manual: 'onboarding.WebsiteOnboardingCustomVPSOtherHosting',
};

interface HostingStepProps {
  /**
   * Undefined while none is chosen, in which case no connection panel or discovery is shown.
   */
  hosting: Hosting | undefined;
  isReady: boolean;
  /** The person connects one that the workspace has not. */
  isAdding: boolean;
  /** They want to see how theirs is connected. */
  isReviewing: boolean;
  /** The hosting is being worked on: its choice stays. */
  isBusy: boolean;
  suggestedServer: ServerAddress | undefined;
  onAdd: () => void;
  onChoose: (hostingId: string) => void;
}

/** Where the website is hosted, and how Trellane gets in there. */
export function HostingStep(props: HostingStepProps) {
  const { hosting, isReady, isAdding, isReviewing, isBusy, suggestedServer, onAdd, onChoose } =
    props;
  const t = useT();
  const { data } = useWorkspace();
  const [isDiscovering, setDiscovering] = useState(false);
  // A hook has to run on every render, so it is called with a fallback id even when no hosting is
  // chosen.
  const { state: run } = useHostingRun(hosting?.id ?? '');
  // Revoked hostings cannot be chosen. If no others are left, the select disappears and the form
  // for a new one is shown without being asked for.
  const hostings = data.hosting.filter(({ status }) => status !== 'revoked');
  // There is an SSH connection, but neither its own verification time nor the hosting's status
  // confirms it. One of the two is enough to count as verified, and a hosting without SSH is never
  // unverified in this sense. The result may be undefined rather than false, so use it as a
  // condition and not as a strict boolean.
  const isUnverified =
    hosting?.connection.ssh && !hosting.connection.ssh.verifiedAt && hosting.status !== 'verified';
  /** There is still something to see to: an identity, a connection that runs, or websites that are added by hand. */
  const isOpen =
    isReviewing ||
    isUnverified ||
    connectionActive(run) ||
    (hosting?.connection.ssh && addsWebsitesByAddress(hosting));
  // The select uses `new` and `choose` as values beside the real ids; `choose` is turned into an
  // empty id before it is reported. Below it, a ready hosting with nothing open gets server
  // discovery, and any other gets the connection panel. The panel is keyed by the hosting's id, so
  // switching to another hosting starts it afresh instead of carrying over what was entered for
  // the previous one.
  return (
    <>
      {hostings.length > 0 && (
        <SelectField
          label={t('onboarding.WebsiteOnboardingHostingAccount')}
          disabled={isBusy}
          value={isAdding ? 'new' : (hosting?.id ?? 'choose')}
          options={[
            { value: 'choose', label: t('onboarding.WebsiteOnboardingChooseHosting') },
            ...hostings.map(({ id, name }) => ({ value: id, label: name })),
            { value: 'new', label: t('onboarding.WebsiteOnboardingConnectAnotherHosting') },
          ]}
          onValueChange={(value) =>
            value === 'new' ? onAdd() : onChoose(value === 'choose' ? '' : value)
          }
        />
      )}
      {(isAdding || !hostings.length) && (
        <BrowserRequirement>
          <NewHosting onAdded={onChoose} />
        </BrowserRequirement>
      )}
      {hosting && (
        <>
          {isReady && (
            <p className="flex items-center gap-2 text-strong">
              {isUnverified ? (
                t('onboarding.hostAdded', { host: hosting.name })
              ) : (
                <>
                  <Check className="size-4 text-ok" />
                  {t('onboarding.hostConnected', { host: hosting.name })}
                </>
              )}
            </p>
          )}
          {isReady && !isOpen ? (
            <CustomServerDiscovery
              hosting={hosting}
              isBusy={isDiscovering}
              onBusy={setDiscovering}
            />
          ) : (
            <BrowserRequirement required={!isReady}>
              <ConnectionPanel
                key={hosting.id}
                hosting={hosting}
                section={hosting.connection.ssh ? 'manual' : 'connection'}
                isEmbedded
                suggestedServer={suggestedServer}
                onClose={() => onChoose('')}
              />
            </BrowserRequirement>
          )}
          {isReady && (
            <Button variant="link" className="self-start" disabled={isBusy} onClick={onAdd}>
              {t('onboarding.WebsiteOnboardingConnectADifferentHosting')}
            </Button>
          )}
        </>
      )}
    </>
  );
}

/**
 * Creates the hosting entry alone; no credentials are asked for here. The fieldset is disabled
 * while the request runs, which also disables the submit button and so prevents a second
 * submission.
 */
function NewHosting({ onAdded }: { onAdded: (hostingId: string) => void }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  // The draft is kept per workspace. Its request id is part of it and is not made in `submit`, so
  // that another try after a failure sends the same id for as long as the draft is kept.
  const draft = useDraft(`first hosting:${orgId}`, () => ({
    provider: (thisComputer().hasExtension ? 'siteground' : 'manual') as HostingProvider,
    name: '',
    requestId: crypto.randomUUID(),
  }));
  const { name, requestId } = draft.fields;
  const providers = connectableProviders().filter(hasOwnEntry);
  // A draft can name a provider that is not among the ones offered now, for example when this
  // computer cannot connect it. It then falls back to `manual` without changing the draft.
  const provider = providers.includes(draft.fields.provider) ? draft.fields.provider : 'manual';
  // The translated label wins where there is one; the others show their brand name.
  const options = providers.map((value) => {
    const label = LABELS[value];
    return { value, label: label ? t(label) : providerOf(value).name };
  });

  // Without `preventDefault` the browser would submit the form itself and load the page anew.
  function submit(event: FormEvent) {
    event.preventDefault();
    // Stands in for a name left blank: an entry of spaces alone is trimmed to nothing and replaced
    // by the provider's label.
    const label = options.find(({ value }) => value === provider)?.label ?? '';
    operate(async () => {
      const body = { provider, name: name.trim() || label, requestId };
      // The order matters. If the request fails, the later lines do not run and the draft keeps
      // what was typed. The workspace is refreshed before `onAdded`, so that the new hosting can
      // be found in its data when its id is chosen.
      const { id } = await ask(hostingRequests.create, { org: orgId, body });
      draft.discard();
      await store.refresh();
      onAdded(id);
    });
  }

  return (
    <form onSubmit={submit}>
      <fieldset
        disabled={isBusy}
        className="flex flex-col items-start gap-3 [&>.form-field]:w-full"
      >
        <SelectField
          label={t('onboarding.WebsiteOnboardingHostingProvider')}
          value={provider}
          options={options}
          onValueChange={(value) => draft.edit({ provider: value as HostingProvider })}
        />
        <AdmToolsInstead entry={t('onboarding.WebsiteOnboardingCustomVPSOtherHosting')} />
        <TextField
          label={t('onboarding.WebsiteOnboardingAccountNameOptional')}
          maxLength={120}
          value={name}
          onChange={({ target }) => draft.edit({ name: target.value })}
        />
        <Button type="submit">
          <BusyText
            busy={isBusy}
            idle={t('onboarding.WebsiteOnboardingConnectHosting')}
            working={t('onboarding.WebsiteOnboardingAddingHosting')}
          />
        </Button>
        <Failure text={failure} />
      </fieldset>
    </form>
  );
}
