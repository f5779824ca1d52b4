import { createContext, useContext } from 'react';
import { useStore } from '../window/index.ts';
import type { WorkbenchStore } from './workbench-store.ts';

export const WorkbenchContext = createContext<WorkbenchStore | undefined>(undefined);

export function useWorkbench(): WorkbenchStore {
  const workbench = useContext(WorkbenchContext);
  if (!workbench) throw new Error('This is a part of the workbench');
  return workbench;
}

/** The component is drawn again with every change. */
export const useWorkbenchState = () => useStore(useWorkbench());
