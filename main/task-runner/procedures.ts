import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ActionSource, WorkflowTask } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { standingAt } from '../files/index.ts';
import { systemAgent, systemProcedure } from '../runtime-content/index.ts';

const PROCEDURES = {
  generate: 'brightfen-task-review',
  prepare: 'brightfen-task-prepare',
  execute: 'brightfen-task-execute',
  qa: 'brightfen-task-review',
} as const;

/** What an Action was made from, with everything that it said then. */
export function workflowProcedure({ kind, agent, skill }: ActionSource) {
  const procedure = kind === 'agent' ? agent : skill;
  if (!procedure) throw new Error('The Action source is unavailable.');
  return procedure;
}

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

/** Writes the Action's procedures into its working folder, in place of those of an earlier attempt. */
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
    related: (source.relatedSkills ?? []).map(({ id }) => ({
      id,
      path: join(path, 'related', id, 'SKILL.md'),
    })),
  };
}

const replaced = () =>
  new Error('The folder of this Action’s procedures was replaced. Existing files were preserved.');

/** The whole package by its paths, checked before a first file is written. */
function pinnedFiles(source: ActionSource): Map<string, string> {
  const { kind, instance, relatedSkills = [] } = source;
  const { instructions = '', files = {}, sha256 } = workflowProcedure(source);
  if (kind === 'agent' && hashOf(instructions) !== sha256)
    throw new Error('The pinned agent failed its integrity check.');
  const pinned = new Map([
    [
      'SKILL.md',
      `${instructions}\n\nWebsite parameters:\n${JSON.stringify(instance?.parameters ?? {}, null, 2)}\n\nAdditional website context:\n${instance?.extraContext ?? ''}`,
    ],
  ]);
  for (const [path, text] of Object.entries(files)) {
    if (path === 'SKILL.md') continue;
    if (!isInside(path)) throw new Error('The pinned skill contains an invalid file path.');
    pinned.set(path, text);
  }
  for (const skill of relatedSkills) {
    const content = Object.entries(skill.files).sort(([one], [other]) => (one < other ? -1 : 1));
    if (
      !/^brightfen-[a-z0-9-]+$/.test(skill.id) ||
      skill.files['SKILL.md'] !== skill.instructions ||
      hashOf(skill.instructions) !== skill.sha256 ||
      hashOf(JSON.stringify(content)) !== skill.packageSha256
    )
      throw new Error('A pinned related procedure failed its integrity check.');
    for (const [path, text] of content) {
      if (!isInside(path))
        throw new Error('A pinned related procedure contains an invalid file path.');
      pinned.set(`related/${skill.id}/${path}`, text);
    }
  }
  return pinned;
}

/** Also keeps "/" at the start out, before which nothing stands. */
const isInside = (path: string) =>
  [...path].every((character) => character >= ' ' && character !== '\\') &&
  path.split('/').every((part) => part !== '' && part !== '.' && part !== '..');
