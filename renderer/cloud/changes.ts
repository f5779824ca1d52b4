import {
  actionRequests,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../shared/cloud/index.ts';

type Listener = { path: string; hear: () => void };
const listeners = new Set<Listener>();

/**
 * Says that what a request reads has changed here, and all that lies below its path: whoever shows it reads it anew.
 * `tellChanged(documentRequests.list, { org, site })` means each of the documents, too.
 */
export function tellChanged<Row extends CloudRequest>(row: Row, input: InputOf<Row>) {
  const changed = filled(row, input).path;
  for (const { path, hear } of [...listeners])
    if (path === changed || path.startsWith(`${changed}/`) || path.startsWith(`${changed}?`))
      hear();
}

/** Actions may have changed, and some may wait for this computer now. */
export const tellActionsChanged = (org: string) =>
  tellChanged(actionRequests.list, { org, query: {} });

/** Calls back whenever the path is named as changed, until the returned function is called. */
export function onChange(path: string, hear: () => void) {
  const listener = { path, hear };
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}
