import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/** Beside whatever lets an agent or a skill look at a website: what it finds may reach visitors without a word. */
export function RunsLive({ siteId }: { siteId: string }) {
  const t = useT();
  const { data } = useWorkspace();
  const isLive = data.site_environments.some(
    ({ site_id, runs_live }) => site_id === siteId && runs_live,
  );
  return isLive && <p className="text-small text-warn">{t('actions.skillRunsLive')}</p>;
}
