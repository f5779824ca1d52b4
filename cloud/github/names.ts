import type { RepositoryName } from './repository-host.ts';

const LOGIN = /^(?!.*--)[a-z0-9][a-z0-9-]{0,37}[a-z0-9]?$/i;
/** GitHub has older names that it would not take any more, and companies' accounts have an underscore. */
const OWNER = /^[\w-]{1,100}$/;
const NAME = /^(?!\.{1,2}$)[a-z0-9._-]{1,100}$/i;

/** Whether somebody may take the name for their account. */
export const isGitHubLogin = (text: string) => LOGIN.test(text);

/** Reads "owner/name" as people write it, and as Git asks for it. */
export function repositoryNamed(text: string): RepositoryName | undefined {
  const [owner = '', name = '', ...more] = text.split('/');
  const own = more.length ? '' : name.replace(/\.git$/i, '');
  return OWNER.test(owner) && NAME.test(own) ? { owner, name: own } : undefined;
}

/** As people read it. */
export const fullName = ({ owner, name }: RepositoryName) => `${owner}/${name}`;

const SHELL_SIGNS = /^#|["'`$&;|<>(){}!]/;

/** Git takes them in the name of a branch, and a shell carries them out where an agent writes that into a command. */
export const hasShellSigns = (branch: string) => SHELL_SIGNS.test(branch);
