import { type AnswerOf, attemptRequests } from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';

type Words = AnswerOf<typeof attemptRequests.readInputs>['inputs'];
export type PeoplesWords = ReturnType<typeof createWords>;

/** What people write to an attempt. It counts as read once its agent has it. */
export function createWords(
  api: CloudCall,
  place: { org: string; task: string },
  attempt: string,
  /** What they have written since they approved the work, as far as its agent knows. */
  heard: string[],
) {
  const read = (body: { seal: boolean; received?: string[] }) =>
    ask(api, attemptRequests.readInputs, { ...place, body: { attempt, ...body } });
  /** Once nothing waits, sealing ends the writing. */
  const unread = async (seal = false): Promise<Words> => (await read({ seal })).inputs;

  async function haveRead(words: Words) {
    if (words.length) await read({ received: words.map(({ id }) => id), seal: false });
    heard.push(...words.map(({ text }) => String(text)));
  }
  return {
    heard: heard as readonly string[],
    unread,
    haveRead,
    async take(seal: boolean): Promise<Words> {
      const words = await unread(seal);
      await haveRead(words);
      return words;
    },
  };
}
