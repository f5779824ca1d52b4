import {
  type RefusedSupportMessage,
  type SupportMessage,
  supportRequests,
} from '../../shared/cloud/index.ts';
import { diagnostics } from '../diagnostics/index.ts';
import { t } from '../language/index.ts';

const LONGEST_DELIVERY = 90_000;

/** The delivery failed in a way that the app or the service has told of. */
export class SupportDeliveryError extends Error {
  readonly status: number | undefined;
  readonly reference: string | undefined;

  constructor(message: string, status?: number, reference?: string) {
    super(message);
    this.status = status;
    this.reference = reference;
  }
}

export type Delivery = { status: 'pending' } | { status: 'sent'; reference: string };

type Answer = {
  supportError?: true;
  /** Of a message that is finished or waits; a failure has the number of the cloud's answer. */
  status?: string | number;
  error?: string;
  reference?: string;
};

/** Sends a message, or asks how the delivery of the same one went. */
export async function submitSupport(body: SupportMessage): Promise<Delivery> {
  const answer = Object(await send(body)) as Answer;
  const { status, reference } = answer;
  if (status === 'pending') return { status };
  if (status === 'rejected')
    throw new SupportDeliveryError('Support declined this submission. Review a new message.', 400);
  if (status === 'sent' && reference) return { status, reference };
  throw new SupportDeliveryError(
    (answer.supportError && answer.error) || t('common.supportclientDeliveryCouldNotBeConfirmed'),
    typeof status === 'number' ? status : undefined,
    answer.supportError && reference,
  );
}

/** A message that was refused after it had been left to the app. */
export async function readRefused(id: string): Promise<RefusedSupportMessage> {
  const path = `/api/support/local-submissions/${id}`;
  return (await window.trellane?.api({ path, method: 'GET' })) as RefusedSupportMessage;
}

const send = (body: SupportMessage): Promise<unknown> => {
  const { path, method } = supportRequests.submit;
  return window.trellane?.api({ path, method, body }) ?? overHttp(path, method, body);
};

/** On the web nothing keeps the message: it is sent from here, or its outcome stays open. */
async function overHttp(path: string, method: string, body: SupportMessage): Promise<Answer> {
  const response = await fetch(path, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(LONGEST_DELIVERY),
  }).catch(() => {
    diagnostics.record('connection-failed');
    throw new SupportDeliveryError(t('common.supportclientDeliveryCouldNotBeConfirmed'));
  });
  const answer = Object(await response.json().catch(() => undefined)) as Answer;
  if (response.ok) return answer;
  diagnostics.record('request-failed');
  return { ...answer, supportError: true, status: response.status };
}
