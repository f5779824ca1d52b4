import type { ActionQuestion } from '../../shared/cloud/index.ts';

/** Whose words a question and its answer are. Older ones name nobody. */
export const peopleIn = ({ answeredBy, asker }: ActionQuestion) =>
  [answeredBy, asker?.userId].flatMap((person) => person ?? []);

/**
 * A question as work may read it that follows only these people. Whoever has answered it has read it, too; without such an
 * answer it counts by who has asked.
 */
export function readableQuestion(
  question: ActionQuestion,
  may: ReadonlySet<string | null>,
): ActionQuestion | null {
  const { answeredBy, asker } = question;
  if (answeredBy && may.has(answeredBy)) return question;
  if (asker && !may.has(asker.userId)) return null;
  return answeredBy ? unanswered(question) : question;
}

export const unanswered = ({
  answer: _,
  isAllowed: __,
  ...question
}: ActionQuestion): ActionQuestion => question;
