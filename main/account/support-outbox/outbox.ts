import {
  type LocalSupportSubmission,
  type RefusedSupportMessage,
  type SupportMessage,
  supportRequests,
} from '../../../shared/cloud/index.ts';
import { CloudRequestError, isFinalRefusal } from '../../base/errors/index.ts';
import { type SupportRequest, supportConsent } from './consent.ts';
import { OutboxRows, type SupportOutboxRow } from './rows.ts';
import type { SecretStorage } from './sealed-file.ts';

const MOST_PENDING = 8;
const FINISHED_KEPT = 19;
const SHORTEST_PAUSE = 15_000;

interface SupportOutboxOptions {
  /** The folder for the messages to one cloud service. */
  root: string;
  secrets: SecretStorage;
  /** Whether the secrets are safe on this computer. Without that, messages go straight to the cloud. */
  usable: () => boolean;
  /** The signed-in person, as long as their session is confirmed. */
  supportActor: () => string | undefined;
  post: (path: string, body: unknown) => Promise<unknown>;
}

const isRefused = ({ status, body }: SupportOutboxRow) =>
  status === 'rejected' && body !== undefined;

/**
 * Keeps every message to support on this computer until the cloud has taken or refused it. However often one
 * is sent again, by the person or by itself, support gets it once.
 */
export class SupportOutbox {
  readonly usable: () => boolean;
  readonly #rows: OutboxRows;
  readonly #supportActor: () => string | undefined;
  readonly #post: SupportOutboxOptions['post'];
  readonly #sending = new Map<string, Promise<unknown>>();

  constructor({ root, secrets, usable, supportActor, post }: SupportOutboxOptions) {
    this.usable = usable;
    this.#rows = new OutboxRows(root, secrets);
    this.#supportActor = supportActor;
    this.#post = post;
  }

  accepts(request: SupportRequest) {
    return supportConsent(request) !== undefined;
  }

  async status(): Promise<LocalSupportSubmission[]> {
    const actor = this.#supportActor();
    if (!actor) return [];
    return this.#rows.of(actor).map(({ row }) => {
      const { id, path, status, reference, recorded } = row;
      return { id, path, status, reference, recorded, isKept: isRefused(row) };
    });
  }

  /** A message that was refused, for its person to change it. */
  async refused(id: string): Promise<RefusedSupportMessage> {
    const actor = this.#supportActor();
    const row = actor && this.#rows.readable(this.#rows.file(actor, id));
    if (!row || !isRefused(row)) throw new Error('This message is no longer on this computer.');
    return { message: row.body as SupportMessage, reason: row.reason ?? '' };
  }

  /** Answers what the cloud says, "pending" when the message has to wait, or how it ended the last time. */
  async submit(request: SupportRequest): Promise<unknown> {
    const actor = this.#supportActor();
    const consent = supportConsent(request);
    if (!actor || !consent) throw new Error('Sign in to send this report.');
    const file = this.#rows.file(actor, consent.id);
    let row: SupportOutboxRow;
    try {
      const known = this.#rows.read(file);
      const kept = known ?? this.#keep(actor, file, { ...request, ...consent });
      if (!kept) return this.#post(request.path, request.body);
      row = kept;
    } catch {
      // What cannot be kept here can still be sent.
      return this.#post(request.path, request.body);
    }
    if (row.fingerprint !== consent.fingerprint)
      throw new CloudRequestError(
        'This submission changed. Review a new report before sending.',
        409,
      );
    // Nobody has what was refused, and the reason may be gone.
    if (row.status === 'rejected') row = { ...row, body: request.body, status: 'pending' };
    return this.#send(actor, file, row);
  }

  /** Sends what still waits, for as long as its person is signed in. */
  async reconcile() {
    const actor = this.#supportActor();
    if (!actor) return;
    for (const { file } of this.#rows.of(actor)) {
      if (this.#supportActor() !== actor) return;
      // The person may have sent it themselves meanwhile.
      const row = this.#rows.readable(file);
      if (row) await this.#send(actor, file, row).catch(() => {});
    }
  }

  /** Nothing when too many wait already. */
  #keep(
    actor: string,
    file: string,
    { id, fingerprint, path, body }: SupportRequest & { id: string; fingerprint: string },
  ): SupportOutboxRow | undefined {
    const rows = this.#rows.of(actor);
    const finished = rows.filter(({ row }) => row.status !== 'pending');
    if (rows.length - finished.length >= MOST_PENDING) return;
    for (const { file } of finished.slice(FINISHED_KEPT)) this.#rows.remove(file);
    const recorded = Date.now();
    const row: SupportOutboxRow = { id, fingerprint, path, recorded, body, status: 'pending' };
    this.#rows.save(file, row);
    return row;
  }

  /** The one way to the cloud: a message that is on its way is not sent a second time. */
  async #send(actor: string, file: string, row: SupportOutboxRow): Promise<unknown> {
    const { status, reference, retryAt = 0 } = row;
    if (status !== 'pending' || retryAt > Date.now()) return { status, reference };
    const running = this.#sending.get(file);
    if (running) return running;
    const attempt = this.#attempt(actor, file, row).finally(() => this.#sending.delete(file));
    this.#sending.set(file, attempt);
    return attempt;
  }

  async #attempt(actor: string, file: string, row: SupportOutboxRow) {
    if (this.#supportActor() !== actor) throw new Error('Sign in again to send this report.');
    const { body, ...finished } = row;
    let answer: unknown;
    try {
      answer = await this.#post(row.path, body);
    } catch (error) {
      if (isFinalRefusal(error)) {
        const { reference } = error;
        const isWritten = row.path === supportRequests.submit.path;
        this.#rows.save(file, {
          ...finished,
          reference,
          status: reference ? 'unknown' : 'rejected',
          ...(isWritten && !reference && { body, reason: error.message }),
        });
        throw error;
      }
      const asked = error instanceof CloudRequestError ? error.retryAfterMs : undefined;
      const pause = Math.max(SHORTEST_PAUSE, asked ?? 0);
      this.#rows.save(file, { ...row, retryAt: Date.now() + pause });
      return { status: 'pending' };
    }
    const { status, reference } = Object(answer) as Record<string, unknown>;
    if (status !== 'sent' || typeof reference !== 'string') return { status: 'pending' };
    this.#rows.save(file, { ...finished, status, reference });
    return answer;
  }
}
