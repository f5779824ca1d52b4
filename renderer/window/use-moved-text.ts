import { useT } from '../language/index.ts';
import { useWindowState } from './use-window-state.ts';

/** Where the person is now, for as long as they may not know it; otherwise nothing. */
export function useMovedText(): string {
  const t = useT();
  const moved = useWindowState((state) => state.moved);
  const shown = useWindowState(
    ({ workspaces, orgId }) => workspaces.find(({ id }) => id === orgId)?.name,
  );
  if (!moved) return '';
  return [
    moved.isClosed && t('common.workspaceClosed', { name: moved.from }),
    shown !== undefined && t('common.workspaceShown', { name: shown }),
  ]
    .filter(Boolean)
    .join(' ');
}
