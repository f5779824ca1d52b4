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

const hasEdits = async (work: AgentWork) => (await editsIn(work)).length > 0;

/** The files that an agent has written and the cloud lacks: documents by their paths, skills below "skills/". */
export async function editsIn({ folder, begun }: AgentWork): Promise<string[]> {
  const context = join(folder, '.trellane/context');
  if (canPublishContext(context)) {
    const edits = async (copy: string, below: string) => {
      const { changes } = await unsavedIn(copy).catch(() => ({ changes: [] }));
      return changes.map(({ path }) => below + path);
    };
    return [
      ...(await edits(context, '')),
      ...(await edits(join(folder, '.trellane/skills'), 'skills/')),
    ];
  }
  // From here nothing is saved: these edits go on with the next reply.
  const edited: string[] = [];
  for await (const path of walkFiles(context, () => true))
    if ((await stat(join(context, path))).mtimeMs > begun) edited.push(path);
  return edited;
}
