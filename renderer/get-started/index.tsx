import { AddWebsite } from '../hostings/index.tsx';
import { useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite } from '../window/index.ts';

/** A website's first step: it comes from a hosting, and goes on in its settings. */
export function GetStarted() {
  const t = useT();
  const { selectWebsite } = useSelectedWebsite();
  const { navigate } = useNavigation();
  return (
    <div className="mx-auto flex max-w-180 flex-col gap-4 p-6">
      <header>
        <h2 className="font-semibold text-strong text-title">
          {t('websites.AddWebsiteAddWebsite')}
        </h2>
        <p className="text-muted">{t('websites.AddWebsiteChooseAWebsiteFromYourHosting')}</p>
      </header>
      <AddWebsite
        onWebsite={(siteId) => {
          selectWebsite(siteId);
          navigate('website-settings', 'connections');
        }}
      />
    </div>
  );
}
