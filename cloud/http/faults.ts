import { setTimeout as wait } from 'node:timers/promises';
import type { Context } from 'hono';

/** A way in which a test lets the service fail its callers. */
export type Fault =
  | { kind: 'late'; milliseconds: number }
  | { kind: 'held'; until: Promise<void> }
  /** The request is carried out at once, and its answer takes its time. */
  | { kind: 'late-answer'; milliseconds: number }
  | { kind: 'status'; status: number; retryAfter?: number; error?: string; code?: string }
  | { kind: 'html'; status: number }
  | { kind: 'half-json' }
  /** The request is carried out, and its answer never arrives whole. */
  | { kind: 'lost' };

/** Only a late, held or lost answer is a real one. */
export async function faulty(
  fault: Fault,
  context: Context,
  answer: () => Promise<void>,
): Promise<Response | undefined> {
  switch (fault.kind) {
    case 'late':
      await wait(fault.milliseconds);
      await answer();
      return;
    case 'held':
      await fault.until;
      await answer();
      return;
    case 'late-answer':
      await answer();
      await wait(fault.milliseconds);
      return;
    case 'status': {
      const { status, retryAfter, error = 'Trellane is busy. Try again shortly.', code } = fault;
      const headers = retryAfter ? { 'Retry-After': String(retryAfter) } : undefined;
      return Response.json({ error, code }, { status, ...(headers && { headers }) });
    }
    case 'html':
      return new Response('<!doctype html><title>Bad gateway</title>', {
        status: fault.status,
        headers: { 'Content-Type': 'text/html' },
      });
    case 'half-json':
      return halfAnswer();
    case 'lost':
      await answer();
      context.res = halfAnswer();
  }
}

const halfAnswer = () =>
  new Response('{"workspaces":[{"id":"', { headers: { 'Content-Type': 'application/json' } });
