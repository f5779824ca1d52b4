import { useEffect, useState } from 'react';
import { useWorkspace } from '../window/index.ts';
import type { WorkbenchTab } from './layout/index.ts';

/**
 * Whether a tab shows anything yet: it does from the first time that its website is on screen, so that nobody
 * waits for the tabs of all the others, and before that where a reply is being written in it.
 */
export function useIsDrawn({ chatId }: WorkbenchTab, isOnScreen: boolean): boolean {
  const { orgId } = useWorkspace();
  const [isDrawn, setDrawn] = useState(isOnScreen);
  if (isOnScreen && !isDrawn) setDrawn(true);
  useEffect(() => {
    if (isDrawn || !chatId) return;
    let isWanted = true;
    window.trellane?.runAttach({ orgId, chatId }).then(
      (reply) => {
        if (reply && isWanted) setDrawn(true);
      },
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [isDrawn, orgId, chatId]);
  return isDrawn;
}
