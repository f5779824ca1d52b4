import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ActionSource, WorkflowTask } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { pinnedFiles, workflowProcedure } from '../../../shared/pinned-procedures.ts';
import { standingAt } from '../../base/files/index.ts';
import { systemAgent, systemProcedure } from '../../context/runtime-content/index.ts';

const PROCEDURES = {
  generate: 'brightfen-task-review',
  prepare: 'brightfen-task-prepare',
  execute: 'brightfen-task-execute',
  qa: 'brightfen-task-review',
} as const;

/** The agent's instructions for this phase; those that an agent has brought along count before the app's own. */
export function phaseInstructions({ phase, source }: Pick<WorkflowTask, 'phase' | 'source'>) {
  const { kind, executor, relatedSkills } = source;
  const id = PROCEDURES[phase];
  if (kind !== 'agent') return `${systemAgent('agent-actions-executor')}\n\n${systemProcedure(id)}`;
  if (!executor || hashOf(executor.instructions) !== executor.sha256)
    throw new Error('The pinned Action executor failed its integrity check.');
  const procedure = relatedSkills?.find((skill) => skill.id === id);
  if (!procedure) throw new Error('The pinned Action procedure is unavailable.');
  return `${executor.instructions}\n\n${procedure.instructions}`;
}

/**
 * Writes the Action's procedures into its working folder, in place of those of an earlier attempt. Those of its phases are not
 * named: the agent's instructions hold the one that counts.
 */
export async function pinProcedures(folder: string, source: ActionSource, websiteName: string) {
  const files = pinnedFiles(source);
  const { name } = workflowProcedure(source);
  const instance =
    `${websiteName}-${name}`
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .slice(0, 100) || 'website-skill';
  const skills = join(folder, '.trellane/task-skills');
  for (const parent of [dirname(skills), skills])
    if ((await standingAt(parent))?.isDirectory() === false) throw replaced();
  const path = join(skills, instance);
  const earlier = await standingAt(path);
  if (earlier && !earlier.isDirectory()) throw replaced();
  await rm(path, { recursive: true, force: true });
  for (const [file, text] of files) {
    const target = join(path, file);
    await mkdir(dirname(target), { recursive: true, mode: 0o700 });
    await writeFile(target, text, { flag: 'wx', mode: 0o600 });
  }
  return {
    path,
    related: (source.relatedSkills ?? [])
      .filter(({ id }) => !Object.values<string>(PROCEDURES).includes(id))
      .map(({ id }) => ({ id, path: join(path, 'related', id, 'SKILL.md') })),
  };
}

const replaced = () =>
  new Error('The folder of this Action’s procedures was replaced. Existing files were preserved.');
