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
  const isForeign = asker !== undefined && !may.has(asker.userId);
  if (answeredBy && may.has(answeredBy)) return isForeign ? asShown(question) : question;
  if (isForeign) return null;
  return answeredBy ? unanswered(question) : question;
}

/** Of a permission people read what is to be done, and not the text that its computer sends besides. */
function asShown({ permission, ...question }: ActionQuestion): ActionQuestion {
  if (!permission) return question;
  const { kind, subject } = permission;
  // They have allowed nobody to follow that.
  const shown = kind === 'words' ? [] : subject;
  return { ...question, text: shown.map(({ text }) => text).join('\n\n') };
}

export const unanswered = ({
  answer: _,
  isAllowed: __,
  ...question
}: ActionQuestion): ActionQuestion => question;
