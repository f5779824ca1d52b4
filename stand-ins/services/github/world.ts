/*
 * Holds the accounts, repositories, installations and accesses in memory and answers who may do
 * what with them. `createWorld` opens the records once and returns functions over that same
 * object, so a change by one caller is seen by the others at once but reaches the disk with
 * `save`. Rights build on `belongsTo`, and installations on `repositoriesOf`. Each repository also
 * has a bare git folder, whose hook checks pushes.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import {
  type Access,
  type Account,
  type Installation,
  nameOf,
  openRecords,
  type StoredRepository,
  same,
} from './records.ts';

const run = promisify(execFile);
const EIGHT_HOURS = 8 * 3_600_000;

/**
 * Replaces the whole environment of git, so the settings of this computer and its user do not
 * change what it does. PATH stays so that git can be found.
 */
export const GIT_ENVIRONMENT = {
  PATH: process.env.PATH,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
};

/** What GitHub looks at before it takes a push, in its own words. */
const BEFORE_PUSH = `#!/bin/sh
while read old new ref; do
  for branch in $PROTECTED_BRANCHES; do
    if [ "$ref" = "refs/heads/$branch" ]; then
      echo "error: GH006: Protected branch update failed for $ref." >&2
      exit 1
    fi
  done
  case $new in 0000000000*) continue;; esac
  # The App may not do that, as nobody gives it more rights than it needs.
  if git log --format= --name-only "$new" --not --all | grep -q '^\\.github/workflows/'; then
    echo 'error: refusing to allow a GitHub App to create or update workflow without \`workflows\` permission' >&2
    exit 1
  fi
  if git log --format=%ce "$new" --not --all | grep -qv '@users.noreply.'; then
    echo "error: GH007: Your push would publish a private email address." >&2
    exit 1
  fi
done
`;

export type GitHubWorld = ReturnType<typeof createWorld>;

/** Who and what is at GitHub, and who may do what there. */
export function createWorld(folder: string, web: string) {
  const { records, save } = openRecords(folder);
  const accountNamed = (login: string) => records.accounts.find((one) => same(one.login, login));
  const accountOf = (login: string): Account => {
    const account = accountNamed(login);
    if (!account) throw new Error(`There is no account ${login}.`);
    return account;
  };
  // True for the account itself and for members of an organisation. Logins are compared without
  // regard to case, as everywhere here.
  const belongsTo = (login: string, account: string) =>
    same(login, account) ||
    Boolean(accountNamed(account)?.members?.some((one) => same(one, login)));
  // Worked out anew at each call, so 'all' also covers repositories made after the installation.
  const repositoriesOf = ({ account, repositories }: Installation) =>
    records.repositories.filter(
      (one) =>
        same(one.owner, account) && (repositories === 'all' || repositories.includes(one.id)),
    );
  // Named by id and not by name, so the folder does not depend on what the repository is called.
  const folderOf = ({ id }: Pick<StoredRepository, 'id'>) => join(folder, 'git', `${id}.git`);

  // Undefined means no access at all. An organisation's member gets push without admin, as admin
  // needs the owner's own login; a collaborator with 'pull' gets neither.
  function rightsOf(login: string, { owner, collaborators }: StoredRepository) {
    const [, shared] = Object.entries(collaborators).find(([name]) => same(name, login)) ?? [];
    const own = belongsTo(login, owner);
    if (!own && !shared) return undefined;
    return { admin: same(login, owner), push: own || shared === 'push', pull: true };
  }

  return {
    web,
    records,
    save,
    /** Takes a push, and hangs up before it says so. */
    hangsUp: false,
    /** What its interface says to everybody in a bad hour. */
    trouble: undefined as { status: number; message: string; headers?: object } | undefined,
    isSame: same,
    accountNamed,
    accountOf,
    belongsTo,
    repositoriesOf,
    folderOf,
    rightsOf,
    sharedAt: (login: string, account: string) =>
      records.repositories.some((one) => same(one.owner, account) && rightsOf(login, one)),
    // Compares objects and not ids, so the repository must be the one from `records`, not a copy.
    installationFor: (repository: StoredRepository) =>
      records.installations.find((one) => repositoriesOf(one).includes(repository)),
    // An access past its end counts as none, even while it stays in the list for its refresh
    // token.
    accessWith: (token: string): Access | undefined =>
      records.accesses.find((one) => one.token === token && one.endsAt > Date.now()),

    /** Gives a person's own access, with what renews it once. */
    letIn(login: string) {
      const [token, refresh] = ['ghu', 'ghr'].map(
        (kind) => `${kind}_${randomBytes(18).toString('hex')}`,
      ) as [string, string];
      const access = { token, refresh, login, endsAt: Date.now() + EIGHT_HOURS };
      // Clears out what has ended and cannot be renewed. An ended access with a refresh token
      // stays, as that can still be traded for a new one.
      records.accesses = records.accesses.filter((one) => one.refresh || one.endsAt > Date.now());
      records.accesses.push(access);
      save();
      return access;
    },

    /** A former name leads on until somebody else takes it. */
    find(owner = '', name = '') {
      // A current name wins over a former one: `movedTo` is searched for when no repository has
      // the name now, so at most one of the two is set.
      const wanted = `${owner}/${name}`;
      const repository = records.repositories.find((one) => same(nameOf(one), wanted));
      const movedTo = repository
        ? undefined
        : records.repositories.find((one) =>
            one.formerNames.some((former) => same(former, wanted)),
          );
      return { repository, movedTo };
    },

    // Checks neither the name nor the rights, which is up to the caller. The record is added after
    // git has succeeded, so a failure there leaves an unused id but no repository without a
    // working folder.
    async create(owner: string, name: string) {
      const repository: StoredRepository = {
        id: ++records.lastId,
        owner,
        name,
        formerNames: [],
        branch: 'main',
        isArchived: false,
        collaborators: {},
        protectedBranches: [],
      };
      const place = folderOf(repository);
      // The empty template keeps git's sample files out, so the hooks folder has to be made below.
      await run(
        'git',
        ['init', '--bare', '--quiet', '--template=', '--initial-branch=main', place],
        {
          env: GIT_ENVIRONMENT,
        },
      );
      // The first setting lets pushes in over HTTP, the second lets a fetch ask for any commit by
      // its id. They run one after the other because git locks the config file while writing.
      for (const setting of ['http.receivepack', 'uploadpack.allowAnySHA1InWant'])
        await run('git', ['--git-dir', place, 'config', setting, 'true'], { env: GIT_ENVIRONMENT });
      mkdirSync(join(place, 'hooks'), { recursive: true });
      writeFileSync(join(place, 'hooks/pre-receive'), BEFORE_PUSH);
      // Git passes over a hook that is not executable.
      chmodSync(join(place, 'hooks/pre-receive'), 0o755);
      records.repositories.push(repository);
      save();
      return repository;
    },
  };
}
