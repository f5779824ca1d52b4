import { awayText, service } from '../cloud/index.ts';
import { useWindowStore } from './contexts.tsx';
import { useStore } from './use-store.ts';
import { useWindowState } from './use-window-state.ts';

/** What keeps the whole window from being up to date, and what helps: that the service is away goes before the rest. */
export function useWindowFailure() {
  const store = useWindowStore();
  const error = useWindowState((state) => state.error);
  const { isAway, failure } = useStore(service);
  return isAway
    ? { text: awayText(failure), retry: service.ask, isAway }
    : { text: error, retry: () => store.retry(), isAway };
}
