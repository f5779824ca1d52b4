import { createContext, useContext, useSyncExternalStore } from 'react';
import type { WorkbenchState, WorkbenchStore } from './workbench-store.ts';

export const WorkbenchContext = createContext<WorkbenchStore | undefined>(undefined);

export function useWorkbench(): WorkbenchStore {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error('This is a part of the workbench');
  return workbench;
}

/** A single value of the workbench's state; the component is drawn again only when it changes. */
export function useWorkbenchState<Value>(choose: (state: WorkbenchState) => Value): Value {
  const { subscribe, getState } = useWorkbench();
  return useSyncExternalStore(subscribe, () => choose(getState()));
}
