/*
 * Collects the requests of running AI tools in a queue and shows a form for the first. Run events
 * add to the queue and clear it through queueAfter; answering a form removes its own request,
 * which brings up the next. AfterTyping holds each form back until the person pauses in typing, so
 * that it doesn't take their keystrokes.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { ProviderRequest, RunEvent } from '../../../shared/runs/index.ts';
import { noticeTyping, pauseInTyping } from '../../window/index.ts';
import { PermissionForm } from './permission-form.tsx';
import { ProviderForm } from './provider-form.tsx';

export { PermissionToRead, permissionSentence } from './permission-to-read.tsx';

/**
 * The runId lets the end of a run remove what it had asked.
 */
type Open = { runId: string; request: ProviderRequest };

/** Shows what AI tools ask the person, on every page, the oldest request first. */
export function ProviderInteraction() {
  const [queue, setQueue] = useState<readonly Open[]>([]);
  useEffect(
    () => window.trellane?.onRunEvent((event) => setQueue((open) => queueAfter(open, event))),
    [],
  );
  useEffect(noticeTyping, []);
  const [first] = queue;
  if (!first) return null;
  const { request } = first;
  // Removes by id, not by position, because events may have changed the queue since this render.
  const dismiss = () => setQueue((open) => open.filter((item) => item.request.id !== request.id));
  return (
    <AfterTyping key={request.id}>
      {request.permission ? (
        <PermissionForm {...request} dismiss={dismiss} />
      ) : (
        <ProviderForm request={request} dismiss={dismiss} />
      )}
    </AfterTyping>
  );
}

/**
 * Keyed by request above, so it mounts anew and waits again for each one.
 */
function AfterTyping({ children }: { children: ReactNode }) {
  const [isDue, setDue] = useState(false);
  // The void matters: an effect may return a cleanup function, not a promise.
  useEffect(() => void pauseInTyping().then(() => setDue(true)), []);
  return isDue && children;
}

/**
 * A provider-request event without a request clears all that its run had asked, just as "done"
 * does. Where nothing changes the same array is returned, which spares React a render.
 */
function queueAfter(queue: readonly Open[], event: RunEvent): readonly Open[] {
  const { runId } = event;
  if (event.type === 'done' || (event.type === 'provider-request' && !event.request))
    return queue.some((open) => open.runId === runId)
      ? queue.filter((open) => open.runId !== runId)
      : queue;
  if (event.type !== 'provider-request' || !event.request) return queue;
  const { request } = event;
  // A request announced twice keeps its first place.
  return queue.some((open) => open.request.id === request.id)
    ? queue
    : [...queue, { runId, request }];
}
