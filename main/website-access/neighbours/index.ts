import type {
  AnswerOf,
  PermissionQuestion,
  websiteAccessRequests,
} from '../../../shared/cloud/index.ts';
import { websitesNamed } from '../../../shared/named-websites/index.ts';

/** Asks the person, and fails with a sentence for the agent where they say no. */
export type AskPerson = (questions: readonly PermissionQuestion[], script: string) => Promise<void>;

/**
 * Has a person read whose website it is before an agent's command goes to another one that the same login reaches. Only a
 * login of its own really keeps them apart: a path that a script puts together is seen by nobody.
 * @param brought The files that the work brings to its website. A command that unpacks them names none.
 */
export function admitBesideNeighbours(
  read: () => Promise<AnswerOf<typeof websiteAccessRequests.surroundings>>,
  ask: AskPerson,
  brought: readonly string[] = [],
): (script: string) => Promise<void> {
  const quoted = brought.map((path) => `'./${path.replaceAll("'", "'\\''")}'`);
  const unpacked = `touch ${quoted.join(' ')}`;
  let reading = read();
  // The first command asks again.
  reading.catch(() => {});
  async function questionsBefore(text: string, isNew = false): Promise<PermissionQuestion[]> {
    const surroundings = await reading.catch(() => {
      reading = read();
      return reading;
    });
    const questions = websitesNamed(text, surroundings).flatMap(({ question }) => question ?? []);
    if (!questions.length || !surroundings.isAlone) return questions;
    if (isNew) return [];
    // The website may work by another login since.
    reading = read();
    return questionsBefore(text, true);
  }
  return async (script) => {
    const files = { shown: brought.join('\n'), text: unpacked };
    for (const { shown, text } of [files, { shown: script, text: script }]) {
      const questions = await questionsBefore(text);
      if (questions.length) await ask(questions, shown);
    }
  };
}
