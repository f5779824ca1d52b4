import type { Asker } from '../../../shared/runs/index.ts';
import { useT } from '../../language/index.ts';
import { useWindowState } from '../../window/index.ts';

/** Names the place and the conversation or Action whose AI asks: several can work at once, in several workspaces. */
export function AskerLine({ asker }: { asker: Asker | undefined }) {
  const t = useT();
  const workspaces = useWindowState((state) => state.workspaces);
  if (!asker) return null;
  const { orgId, website = t('common.InspectorGeneralWorkspace'), title } = asker;
  const workspace = workspaces.length > 1 && workspaces.find(({ id }) => id === orgId)?.name;
  return (
    <span className="block text-text">
      {[workspace, website, title].filter(Boolean).join(' · ')}
    </span>
  );
}
