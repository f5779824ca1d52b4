import { useEffect, useEffectEvent } from 'react';
import {
  actionRequests,
  type CloudRequest,
  filled,
  type InputOf,
  type PathPartsOf,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';

type Listener = { path: string; hear: () => void };
const listeners = new Set<Listener>();

/**
 * Says that what a request reads has changed, and all that lies below its path: whoever shows it reads it anew.
 * `tellChanged(skillRequests.ofWebsite, { org })`, which names no website, means the skills of each.
 */
export function tellChanged<Row extends CloudRequest>(row: Row, named: Partial<PathPartsOf<Row>>) {
  const wanted = row.path.split('/').map((part) => {
    const name = /^\{(\w+)\}$/.exec(part)?.[1];
    return name ? (named as Record<string, string | undefined>)[name] : part;
  });
  for (const { path, hear } of [...listeners]) {
    const parts = path.replace(/\?.*/s, '').split('/');
    const isBelow = parts.length >= wanted.length;
    if (isBelow && wanted.every((part, index) => part === undefined || part === parts[index]))
      hear();
  }
}

/** Actions may have changed, and some may wait for this computer now. Agents show how their last ones have gone. */
export function tellActionsChanged(org: string) {
  tellChanged(actionRequests.list, { org });
  tellChanged(websiteAgentRequests.list, { org });
  tellChanged(websiteAgentRequests.ofWebsite, { org });
}

/** Calls back whenever the path is named as changed, until the returned function is called. */
export function onChange(path: string, hear: () => void) {
  const listener = { path, hear };
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

/** Hears that what a request reads has changed, for a screen that reads more than its answer. */
export function useChange<Row extends CloudRequest>(
  row: Row,
  input: InputOf<Row>,
  hear: () => void,
) {
  const listener = useEffectEvent(hear);
  const { path } = filled(row, input);
  useEffect(() => onChange(path, () => listener()), [path]);
}
