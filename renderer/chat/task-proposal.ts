import { z } from 'zod';
import {
  ACTION_FIELDS,
  type ActionFields,
  actionFields,
  type WorkflowTask,
} from '../../shared/cloud/index.ts';

const OPENING = /^```task-json[ \t]*\r?$/;
const CLOSING = /^```[ \t]*\r?$/;

const proposal = z.strictObject({
  ...actionFields.shape,
  revision: z.int().min(1),
});
/** What an agent proposes for an Action, in a block of its reply. */
export type TaskProposal = z.infer<typeof proposal>;

/** The one proposal of a text; none when it holds several or a broken one. */
export function taskProposal(text: string): TaskProposal | undefined {
  const blocks: string[][] = [];
  let body: string[] | undefined;
  for (const line of text.split('\n')) {
    if (!body) {
      if (OPENING.test(line)) body = [];
    } else if (CLOSING.test(line)) {
      blocks.push(body);
      body = undefined;
    } else body.push(line);
  }
  const [only, ...others] = blocks;
  if (!only || others.length) return undefined;
  try {
    return proposal.safeParse(JSON.parse(only.join('\n'))).data;
  } catch {
    return undefined;
  }
}

/** The text as people read it. A block without an end hides all that follows. */
export function taskDiscussionProse(text: string): string {
  let isHidden = false;
  return text
    .split('\n')
    .filter((line) => {
      if (!isHidden) {
        isHidden = OPENING.test(line);
        return !isHidden;
      }
      isHidden = !CLOSING.test(line);
      return false;
    })
    .join('\n');
}

const isSame = (one: ActionFields, other: ActionFields) =>
  ACTION_FIELDS.every((name) => one[name] === other[name]);

export const proposalApplied = (task: WorkflowTask, proposed: TaskProposal): boolean =>
  (proposed.revision < task.revision && isSame(task, proposed)) ||
  (task.discussion?.messages ?? []).some(({ role, content }) => {
    const recorded = role === 'assistant' ? taskProposal(content) : undefined;
    return recorded?.revision === proposed.revision && isSame(recorded, proposed);
  });
