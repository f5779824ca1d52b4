import { systemProcedure, systemReference } from '../../context/runtime-content/index.ts';

export const CLONE_SKILL = 'brightfen-clone-website-to-local';

const PROCEDURES = ['launch.md', 'inspect.md', 'transfer.md', 'verify.md'];

/** Everything that the agent of a clone is told about its work. */
export const cloneGuide = () => ({
  skill: systemProcedure(CLONE_SKILL),
  procedures: Object.fromEntries(
    PROCEDURES.map((name) => [name, systemReference(`system-skills/${CLONE_SKILL}/${name}`)]),
  ),
});
