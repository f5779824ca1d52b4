/*
 * Draws what a search has found in one of three ways: a sentence when there is neither a ready nor
 * a waiting website, a plain list when all of them still need something, or a field to choose a
 * ready one with the waiting ones named beneath. The choice belongs to the parent, which passes it
 * in as chosen and hears of a new one through onChoose.
 */
import type { Hosting } from '../../shared/cloud/index.ts';
import { SelectField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { isCustomServerHosting } from './kinds.ts';
import { choiceOf, type WebsiteSource } from './new-website.ts';

type FoundWebsitesProps = {
  hosting: Hosting;
  /**
   * Narrowed to the one kind that has these lists, so the component need not check the kind
   * itself.
   */
  source: Extract<WebsiteSource, { kind: 'found' }>;
  chosen: string;
  onChoose: (choice: string) => void;
};

/** The websites that were found on a hosting: those to choose from, and those that need something first. */
export function FoundWebsites({ hosting, source, chosen, onChoose }: FoundWebsitesProps) {
  const t = useT();
  const { ready, needsServer } = source;
  const isCustom = isCustomServerHosting(hosting);
  // Hostnames are enough, as none of these can be chosen.
  const waiting = needsServer.map(({ hostname }) => hostname);
  // On a custom server the last success tells two cases apart: with 0 websites, or no success yet,
  // nothing was found; with 3, say, they were found but none is left to offer. Other hostings get
  // the second sentence in both cases.
  if (!ready.length && !waiting.length)
    return (
      <p className="text-muted">
        {t(
          isCustom && !hosting.connection.customDiscovery?.lastSuccess?.websites.length
            ? 'websites.AddWebsiteNoConfiguredWebsiteWasFoundReview'
            : 'websites.AddWebsiteEveryWebsiteDiscoveredOnThisHosting',
        )}
      </p>
    );
  // At least one website is waiting here, so the list is not empty.
  if (!ready.length)
    return (
      <div className="flex flex-col gap-2">
        <p>{t(isCustom ? 'websites.discoveredReview' : 'websites.discoveredAccess')}</p>
        <ul
          aria-label={t('websites.AddWebsiteDiscoveredWebsitesThatNeedConnectionReview')}
          className="list-disc pl-5"
        >
          {waiting.map((hostname) => (
            <li key={hostname}>{hostname}</li>
          ))}
        </ul>
        <p className="text-muted">
          {t(
            isCustom || !window.trellane
              ? 'websites.AddWebsiteReviewTheServerAccessAndDocument'
              : 'websites.siteGroundSetUpServer',
          )}
        </p>
      </div>
    );
  // Options are known by choiceOf, so chosen has to come from the same function to match one of
  // them.
  return (
    <>
      <SelectField
        label={t('websites.AddWebsiteWebsite')}
        required
        value={chosen}
        options={ready.map((website) => ({ value: choiceOf(website), label: website.hostname }))}
        onValueChange={onChoose}
      />
      <p className="text-muted text-small">
        {t('websites.AddWebsiteTrellaneVerifiesTheWebsiteUsingIts')}
      </p>
      {waiting.length > 0 && (
        <p className="text-muted text-small">
          {t(
            isCustom
              ? 'websites.AddWebsiteAlsoDiscoveredConnectionReviewNeeded'
              : 'websites.AddWebsiteAlsoDiscoveredServerAccessNotSet',
          )}{' '}
          {waiting.join(', ')}
          {t(
            isCustom
              ? 'websites.AddWebsiteReviewTheWebsiteAddressOrFolder'
              : 'websites.AddWebsiteSetItUpInManageHosting',
          )}
        </p>
      )}
    </>
  );
}
