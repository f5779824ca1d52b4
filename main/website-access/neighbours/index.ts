import type {
  AnswerOf,
  PermissionQuestion,
  websiteAccessRequests,
} from '../../../shared/cloud/index.ts';
import { websitesNamed } from '../../../shared/named-websites/index.ts';

/** Asks the person, and fails with a sentence for the agent where they say no. */
export type AskPerson = (question: PermissionQuestion, script: string) => Promise<void>;

/**
 * Has a person read whose website it is before an agent's command goes to another one that the same login reaches. Only a
 * login of its own really keeps them apart: a path that a script puts together is seen by nobody.
 */
export function admitBesideNeighbours(
  read: () => Promise<AnswerOf<typeof websiteAccessRequests.surroundings>>,
  ask: AskPerson,
): (script: string) => Promise<void> {
  let reading = read();
  // The first command asks again.
  reading.catch(() => {});
  return async (script) => {
    const surroundings = await reading.catch(() => {
      reading = read();
      return reading;
    });
    for (const { question } of websitesNamed(script, surroundings))
      if (question) await ask(question, script);
  };
}
