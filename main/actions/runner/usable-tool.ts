import { MODEL_UNAVAILABLE } from '../../../shared/cloud/index.ts';
import { SIGNED_OUT } from '../../ai/providers/index.ts';
import { pause } from '../../base/time-limit/index.ts';
import type { Attempt } from './attempt.ts';
import { TurnFailure } from './turns.ts';

/** So long an AI tool may be away, as during its update, or too slow to answer. */
const PATIENCE = 2 * 60_000;
const ASK_AGAIN_AFTER = 5_000;

/** The Action's AI tool, once it has said that it works with the model. */
export async function usableTool({ options, task, signal, stage }: Attempt) {
  const { selection } = task;
  if (!selection) throw new Error(MODEL_UNAVAILABLE);
  const ask = () => options.aiTools.status(selection.provider, signal);
  const end = Date.now() + PATIENCE;
  let tool = await ask();
  if (tool.mayComeBack) await stage(`Waiting until ${tool.name} answers on this computer.`);
  while (tool.mayComeBack && Date.now() < end) {
    await pause(ASK_AGAIN_AFTER, signal);
    tool = await ask();
  }
  signal.throwIfAborted();
  // Nobody has to order it once more: it waits for a new sign-in.
  if (tool.isSignedOut) {
    options.aiTools.noteSignedOut(tool.id);
    throw new TurnFailure({ message: SIGNED_OUT[tool.id], ended: 'login' });
  }
  if (!tool.connected || !tool.models.some(({ id }) => id === selection.model))
    throw new Error(MODEL_UNAVAILABLE);
  return { selection, tool };
}
