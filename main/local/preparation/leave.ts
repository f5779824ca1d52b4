import type { Admit } from '../app/index.ts';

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
