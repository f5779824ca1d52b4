/*
 * Creates the store once and keeps it supplied from the window's contexts. Each drawing hands it
 * fresh surroundings first; the effects for size, running tabs and the stored layout come after
 * that and work on the same store.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import {
  useAi,
  useNavigation,
  usePerson,
  useStore,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { useStoredLayout } from './use-stored-layout.ts';
import { useWindowSize } from './use-window-size.ts';
import { type Surroundings, WorkbenchStore } from './workbench-store.ts';

/** Makes the workbench's store, and tells it of the window around. */
export function useNewWorkbench(): WorkbenchStore {
  const window = useWindowStore();
  const { id: userId } = usePerson();
  const { orgId, data } = useWorkspace();
  const { providers, selection } = useAi();
  const { navigate: goTo } = useNavigation();
  const size = useWindowSize();
  const setBusy = (isBusy: boolean) => window.setBusy(isBusy);
  const around: Surroundings = {
    userId,
    orgId,
    data,
    providers,
    selection,
    size,
    goTo,
    setBusy,
  };
  // The initialiser counts only for the first drawing; later values reach the store through the
  // layout effect below.
  const [workbench] = useState(() => new WorkbenchStore(around));
  const { layout } = useStore(workbench);
  // Without a dependency list this follows every drawing, so a focus asked for during a change is
  // moved by `drawn` once that change is on the page.
  useLayoutEffect(() => {
    workbench.around = around;
    workbench.drawn();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another size
  useEffect(() => workbench.side.resized(), [workbench, size]);
  useEffect(() => workbench.running.endThoseGone(layout), [workbench, layout]);
  useStoredLayout(workbench);
  return workbench;
}
