/*
 * Offers the websites that a hosting account lists, and connects the chosen one to the workspace.
 * The list is derived from the workspace data on each render, while only the chosen id is kept as
 * state, so a refresh is enough to turn a listed website into a connected one. A verified choice
 * shows its state; another one shows the button that connects or checks it. The parent learns of
 * the choice through onWebsite.
 */
import { useState } from 'react';
import type { Hosting, Website } from '../../shared/cloud/index.ts';
import { connectAdmWebsite } from '../guided-connections/index.ts';
import { hostingInventory, useExisting } from '../hostings/index.tsx';
import { BusyText, Button, Failure, SelectField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { healthLabel, websiteHealth } from '../websites/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';
import { WebsiteState } from './website-state.tsx';

interface AdmWebsiteProps {
  hosting: Hosting;
  site: Website | undefined;
  onWebsite: (siteId: string) => void;
}

/** One of the websites that an ADM Tools account lists. */
export function AdmWebsite({ hosting, site, onWebsite }: AdmWebsiteProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const { offer, offered, question } = useExisting(onWebsite);
  // Flattens the accounts into one list, and each website takes its account's name along for the
  // label.
  const websites = hostingInventory(hosting, data).flatMap((account) =>
    account.websites.map((website) => ({ ...website, account: account.name })),
  );
  // Computed on the first render only. Without the check for website.site, a missing site would
  // match the first website that isn't connected, as both ids would be undefined.
  const [chosenId, setChosenId] = useState(
    () => websites.find((website) => website.site && website.site.id === site?.id)?.id,
  );
  // Looked up anew each time, so chosen carries the site that the last refresh brought. An id that
  // is no longer listed gives undefined, and the details disappear.
  const chosen = websites.find(({ id }) => id === chosenId);
  const isVerified = chosen?.site?.status === 'verified';
  if (!websites.length)
    return <p>{t('onboarding.OnboardingWebsiteNoWebsitesHaveBeenDiscoveredRefresh')}</p>;

  const labelOf = ({ hostname, account, site: known }: (typeof websites)[number]) => {
    const grant = data.website_grants.find(({ site_id }) => site_id === known?.id);
    const health = known?.status === 'verified' && healthLabel(websiteHealth(known, grant).label);
    // Drops what is missing: a website that isn't verified has false for its health and reads
    // "hostname · account".
    return [hostname, health, account].filter(Boolean).join(' · ');
  };
  const connect = () =>
    operate(async () => {
      if (!chosen) return;
      // The connecting is handed over as a function, so offer decides when it runs and with which
      // newPassword.
      const id = await offer((newPassword) =>
        connectAdmWebsite(orgId, hosting.id, chosen, newPassword),
      );
      // The parent hears of the id only after the workspace was read again, and not at all if that
      // fails.
      await store.refresh();
      onWebsite(id);
    }, t('onboarding.OnboardingWebsiteCouldNotCheckTheWebsiteConnection'));

  return (
    <>
      <SelectField
        label={t('onboarding.OnboardingWebsiteWebsite')}
        disabled={isBusy}
        value={chosenId ?? 'choose'}
        options={[
          { value: 'choose', label: t('onboarding.OnboardingWebsiteChooseAWebsite') },
          ...websites.map((website) => ({ value: website.id, label: labelOf(website) })),
        ]}
        onValueChange={(id) => {
          // A failure belongs to the website chosen before, so it goes with it.
          setFailure('');
          setChosenId(id);
          // The parent gets an empty id for a website without a site, and for the 'choose' entry,
          // which matches none.
          onWebsite(websites.find((website) => website.id === id)?.site?.id ?? '');
        }}
      />
      {chosen?.site && isVerified && <WebsiteState site={chosen.site} />}
      {chosen && !isVerified && (
        <div className="flex flex-col items-start gap-3">
          <p>{chosen.url}</p>
          <Button disabled={isBusy || !chosen.canConnect} onClick={connect}>
            <BusyText
              busy={isBusy}
              idle={t(
                chosen.site
                  ? 'onboarding.OnboardingWebsiteCheckConnection'
                  : 'onboarding.OnboardingWebsiteConnectWebsite',
              )}
              working={t('onboarding.OnboardingWebsiteCheckingConnection')}
            />
          </Button>
          {chosen.canConnect ? (
            <p className="text-muted text-small">{t('websites.connectingSetsPassword')}</p>
          ) : (
            <p>{t('onboarding.OnboardingWebsiteThisHostingConnectionNeedsAttentionBefore')}</p>
          )}
        </div>
      )}
      {isBusy && (
        <p role="status">{t('onboarding.OnboardingWebsiteCheckingWordPressAccessThisCanTake')}</p>
      )}
      <Failure text={failure}>{offered}</Failure>
      {question}
    </>
  );
}
