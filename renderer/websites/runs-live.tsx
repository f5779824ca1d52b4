import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

/**
 * Beside whatever reaches visitors without a word: an agent or a skill that looks at a website, as far as what it finds
 * is not approved first, and with `isOrder` a skill that is itself carried out.
 */
export function RunsLive({ siteId, isOrder = false }: { siteId: string; isOrder?: boolean }) {
  const t = useT();
  const site = useWorkspace().data.site_environments.find(({ site_id }) => site_id === siteId);
  return (
    (isOrder ? site?.orders_live : site?.runs_live) && (
      <p className="text-small text-warn">
        {t(isOrder ? 'actions.scheduledSkillRunsLive' : 'actions.skillRunsLive')}
      </p>
    )
  );
}
