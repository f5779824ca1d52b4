import { type DragEvent, useState } from 'react';

export const TAB_TYPE = 'application/x-trellane-tab';

const carriesTab = (event: DragEvent) => event.dataTransfer.types.includes(TAB_TYPE);

const tabUnder = ({ target }: DragEvent) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tab]')?.dataset.tab : undefined;

/** Takes the tabs that are dropped on a tab bar, and tells where one that hangs over it will land. */
export function useTabDrop(onDrop: (tabId: string, beforeTabId: string | undefined) => void) {
  /** A tab's id, or "end". */
  const [landing, setLanding] = useState<string>();
  return {
    landing,
    handlers: {
      onDragOver(event: DragEvent) {
        if (!carriesTab(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setLanding(tabUnder(event) ?? 'end');
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        const isStillOver = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
        if (!isStillOver) setLanding(undefined);
      },
      onDrop(event: DragEvent) {
        if (!carriesTab(event)) return;
        event.preventDefault();
        setLanding(undefined);
        onDrop(event.dataTransfer.getData(TAB_TYPE), tabUnder(event));
      },
    },
  };
}
