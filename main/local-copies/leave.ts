import { type Admit, LocalPreparationError } from '../local-app/index.ts';
import { withSignals } from '../time-limit/index.ts';

const CHECK_MILLISECONDS = 1000;

/** Whether the caller still wants an answer, and still may have it. */
export interface Leave {
  signal: AbortSignal;
  admit: Admit;
}

/** Throws unless the work may go on. */
export async function checkLeave({ signal, admit }: Leave): Promise<void> {
  signal.throwIfAborted();
  await admit();
  signal.throwIfAborted();
}

/** Runs work whose signal also fires when the right to go on is lost; then it fails with the sentence. */
export async function whileAllowed<Result>(
  { signal, admit }: Leave,
  lostSentence: string,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const lost = new AbortController();
  let checking: Promise<void> | undefined;
  const timer = setInterval(() => {
    checking ??= admit()
      .catch(() => lost.abort(new LocalPreparationError(lostSentence)))
      .finally(() => {
        checking = undefined;
      });
  }, CHECK_MILLISECONDS).unref();
  const [outcome] = await Promise.allSettled([withSignals([signal, lost.signal], work)]);
  clearInterval(timer);
  await checking;
  signal.throwIfAborted();
  lost.signal.throwIfAborted();
  if (outcome.status === 'rejected') throw outcome.reason;
  return outcome.value;
}
