import { useCallback, useState } from 'react';
import type { WorkbenchLayout } from './layout/index.ts';

type Notice = { text: string; isOver?: (layout: WorkbenchLayout) => boolean };

/** What the workbench has to say. It stays until it is dismissed, replaced or no longer so. */
export function useNotice() {
  const [notice, setNotice] = useState<Notice>();
  const showNotice = useCallback(
    (text: string, isOver?: Notice['isOver']) => setNotice({ text, isOver }),
    [],
  );
  return {
    notice: notice?.text ?? '',
    showNotice,
    dismissNotice: () => setNotice(undefined),
    endNoticeWhenOver(layout: WorkbenchLayout) {
      if (notice?.isOver?.(layout)) setNotice(undefined);
    },
  };
}
