import { useState } from 'react';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { ExistingWebsite } from '../websites/index.ts';
import { useWorkspace } from '../window/index.ts';

/** Offers the entry that a website has in the workspace already, beside the sentence that says so. */
export function useExisting(open: (siteId: string) => void) {
  const t = useT();
  const { data } = useWorkspace();
  const [siteId, setSiteId] = useState('');
  const site = data.sites.find(({ id }) => id === siteId);
  return {
    async offer<Result>(add: () => Promise<Result>): Promise<Result> {
      setSiteId('');
      try {
        return await add();
      } catch (error) {
        if (error instanceof ExistingWebsite) setSiteId(error.siteId);
        throw error;
      }
    },
    offered: site && (
      <Button variant="link" onClick={() => open(site.id)}>
        {t('websites.openWebsite', { name: site.name })}
      </Button>
    ),
  };
}
