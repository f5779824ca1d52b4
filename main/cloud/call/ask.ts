import {
  type AnswerOf,
  type CloudRequest,
  filled,
  type InputOf,
} from '../../../shared/cloud/index.ts';
import { readKnown } from '../../../shared/known-fields.ts';
import type { CloudCall } from './cloud-call.ts';

interface Limits {
  /** In milliseconds, in place of the limit of the route. */
  timeout?: number;
  signal?: AbortSignal;
}

/**
 * Sends a request of the cloud service's table and answers what its row declares:
 * `ask(api, chatRequests.messages, { org, chat })`. The call decides in whose name, and until when.
 */
export async function ask<Row extends CloudRequest>(
  api: CloudCall,
  row: Row,
  input: InputOf<Row>,
  { timeout, signal }: Limits = {},
): Promise<AnswerOf<Row>> {
  const { path, method, body } = filled(row, input);
  const answer = readKnown(row.answer, await api(path, method, body, timeout, signal));
  if (!answer.success) throw new SyntaxError(`Unexpected answer to ${method} ${row.path}`);
  return answer.data as AnswerOf<Row>;
}

/** The same where only success counts: whatever the cloud answers then is not looked at. */
export async function tell<Row extends CloudRequest>(
  api: CloudCall,
  row: Row,
  input: InputOf<Row>,
  { timeout, signal }: Limits = {},
): Promise<void> {
  const { path, method, body } = filled(row, input);
  await api(path, method, body, timeout, signal);
}
