import { MODEL_UNAVAILABLE } from '../../../shared/cloud/index.ts';
import { SIGNED_OUT, whenTold } from '../../ai/providers/index.ts';
import type { Attempt } from './attempt.ts';
import { TurnFailure } from './turns.ts';

/** The Action's AI tool, once it has said that it works with the model. */
export async function usableTool({ options, task, signal, stage }: Attempt) {
  const { selection } = task;
  if (!selection) throw new Error(MODEL_UNAVAILABLE);
  const ask = () => options.aiTools.status(selection.provider, signal);
  const tool = await whenTold(ask, signal, stage);
  // Nobody has to order it once more: it waits for a new sign-in.
  if (tool.isSignedOut) {
    options.aiTools.noteSignedOut(tool.id);
    throw new TurnFailure({ message: SIGNED_OUT[tool.id], ended: 'login' });
  }
  if (!tool.connected || !tool.models.some(({ id }) => id === selection.model))
    throw new Error(MODEL_UNAVAILABLE);
  return { selection, tool };
}
