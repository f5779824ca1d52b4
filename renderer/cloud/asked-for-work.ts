import { useSyncExternalStore } from 'react';
import { errorText } from '../language/index.ts';
import { awayText } from './service.ts';

const refusals = new Map<string, { failure: unknown }>();
const listeners = new Set<() => void>();

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

const tell = () => {
  for (const listener of listeners) listener();
};

/** What came of this computer's request for work in a workspace: a failure, or nothing to tell of. */
export function noteAskedForWork(orgId: string, failure: unknown) {
  if (failure === undefined) refusals.delete(orgId);
  else refusals.set(orgId, { failure });
  tell();
}

/** Whoever signs in next has asked for nothing yet. */
export function forgetAskedForWork() {
  refusals.clear();
  tell();
}

/** Why this computer's last request for work in the workspace failed, in a sentence; nothing where it did not. */
export function useWorkRefusal(orgId: string) {
  const refusal = useSyncExternalStore(subscribe, () => refusals.get(orgId));
  return refusal && errorText(awayText(refusal.failure));
}
