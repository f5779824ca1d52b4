/*
 * Shows one website's address, health, last check error and the means to correct the address. The
 * health is worked out once from the website and its grant, and decides both the tick and the
 * summary.
 */
import { Check } from 'lucide-react';
import type { Website } from '../../shared/cloud/index.ts';
import { CorrectAddress } from '../hostings/index.tsx';
import { Failure } from '../kit/index.ts';
import { healthIsCurrent, healthSummary, websiteHealth } from '../websites/index.ts';
import { useWorkspace } from '../window/index.ts';

/** The address of a connected website, and how its last check went. */
export function WebsiteState({ site }: { site: Website }) {
  const { data } = useWorkspace();
  // Undefined where the workspace holds no grant for this website; websiteHealth is given that as
  // it is.
  const grant = data.website_grants.find(({ site_id }) => site_id === site.id);
  const health = websiteHealth(site, grant);
  return (
    <div className="flex flex-col gap-2">
      <p className="flex items-center gap-2 text-strong">
        {site.address_proof && healthIsCurrent(health) && <Check className="size-4 text-ok" />}
        {site.url}
      </p>
      <p className="text-muted">{healthSummary(health, site.last_check_at)}</p>
      <Failure text={site.last_check_error ?? ''} />
      <CorrectAddress key={site.id} site={site} />
    </div>
  );
}
