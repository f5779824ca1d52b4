import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { EditsState } from '../../../shared/runs/index.ts';
import { canPublishContext, unsavedIn, walkFiles } from '../../repositories/context/index.ts';

const HEAD_START = 250;

/** A working folder, and since when its agent writes there. */
export interface AgentWork {
  folder: string;
  begun: number;
}

/**
 * Has saved what an agent has written, and tells its conversation where that takes a while. Answers soon; the save,
 * which says whether the cloud has everything, may still go on.
 */
export async function saveInSight(options: {
  work: readonly AgentWork[];
  save: () => Promise<boolean | undefined>;
  tell: (edits: EditsState) => void;
}): Promise<{ saved: Promise<void> }> {
  const { work, save, tell } = options;
  let haveArrived = false;
  const saved = save().then((isSaved = false) => {
    haveArrived = isSaved;
    if (isSaved) tell('arrived');
  });
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, HEAD_START);
  });
  await Promise.race([saved.catch(() => {}), limit]);
  clearTimeout(timer);
  for (const one of work) {
    if (haveArrived || !(await hasEdits(one).catch(() => false))) continue;
    // They may have come while that was looked at.
    if (!haveArrived) tell('on their way');
    break;
  }
  return { saved };
}

async function hasEdits({ folder, begun }: AgentWork): Promise<boolean> {
  const context = join(folder, '.trellane/context');
  if (canPublishContext(context)) {
    const copies = [context, join(folder, '.trellane/skills')];
    const unsaved = await Promise.allSettled(copies.map(unsavedIn));
    return unsaved.some((copy) => copy.status === 'fulfilled' && copy.value.changes.length > 0);
  }
  // From here nothing is saved: these edits go on with the next reply.
  for await (const path of walkFiles(context, () => true))
    if ((await stat(join(context, path))).mtimeMs > begun) return true;
  return false;
}
