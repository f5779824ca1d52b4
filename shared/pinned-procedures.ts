import type { ActionSource } from './cloud/index.ts';
import { createTakenNames } from './git/index.ts';
import { hashOf } from './hash.ts';

// What an Action is made from is pinned to it, with everything that it said then. The service refuses to keep what
// a computer would refuse to lay out.

export function workflowProcedure({ kind, agent, skill }: ActionSource) {
  const procedure = kind === 'agent' ? agent : skill;
  if (!procedure) throw new Error('The Action source is unavailable.');
  return procedure;
}

/** The whole package by its paths, as it lies in the Action's working folder. Fails when something in it is not sound. */
export function pinnedFiles(source: ActionSource): Map<string, string> {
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
    if (
      !/^brightfen-[a-z0-9-]+$/.test(skill.id) ||
      skill.files['SKILL.md'] !== skill.instructions ||
      hashOf(skill.instructions) !== skill.sha256 ||
      packageHash(skill.files) !== skill.packageSha256
    )
      throw new Error('A pinned related procedure failed its integrity check.');
    for (const [path, text] of Object.entries(skill.files)) {
      if (!isInside(path))
        throw new Error('A pinned related procedure contains an invalid file path.');
      pinned.set(`related/${skill.id}/${path}`, text);
    }
  }
  const take = createTakenNames();
  for (const path of pinned.keys())
    if (!take(path))
      throw new Error(`The pinned files need the name ${path} for two different things.`);
  return pinned;
}

/** Covers every file of a package, by its path. */
export const packageHash = (files: Readonly<Record<string, string>>) =>
  hashOf(JSON.stringify(Object.entries(files).sort(([one], [other]) => (one < other ? -1 : 1))));

/** Also keeps "/" at the start out, before which nothing stands. */
const isInside = (path: string) =>
  [...path].every((character) => character >= ' ' && character !== '\\') &&
  path.split('/').every((part) => part !== '' && part !== '.' && part !== '..');
