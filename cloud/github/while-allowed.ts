import { Readable } from 'node:stream';

const JUDGED_ANEW = 1000;

/**
 * Whoever sends or reads slowly may have lost their access meanwhile: nothing goes on to them, or comes from them, then.
 */
export const whileAllowed = (isAllowed: () => Promise<boolean>) =>
  async function* (pieces: AsyncIterable<Uint8Array>) {
    let judgedAt = Date.now();
    for await (const piece of pieces) {
      if (Date.now() - judgedAt > JUDGED_ANEW) {
        if (!(await isAllowed())) throw new Error('This access to the repository has ended.');
        judgedAt = Date.now();
      }
      yield piece;
    }
  };

/** An answer that ends in the middle when whoever reads it may not any more. */
export function heardWhileAllowed(answer: Response, isAllowed: () => Promise<boolean>): Response {
  const { body, status, headers } = answer;
  if (!body) return answer;
  const pieces = whileAllowed(isAllowed)(body as unknown as AsyncIterable<Uint8Array>);
  const heard = Readable.toWeb(Readable.from(pieces, { objectMode: false })) as ReadableStream;
  return new Response(heard, { status, headers });
}
