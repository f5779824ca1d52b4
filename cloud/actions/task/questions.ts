import type { ActionQuestion } from '../../../shared/cloud/index.ts';

/** What was allowed counts on the computer that has asked for it. Any other one asks anew. */
export function askedOn(
  question: ActionQuestion,
  computer: { userId: string; deviceId: string },
): ActionQuestion {
  const { answer: _, isAllowed, ...unanswered } = question;
  const { asker } = question;
  const isThere = asker?.userId === computer.userId && asker.deviceId === computer.deviceId;
  return isAllowed && !isThere ? unanswered : question;
}
