import type { Context, Hono } from 'hono';
import { html } from 'hono/html';
import type { Database } from '../../database/index.ts';
import { plainPage, protectedPage } from '../../http/plain-page.ts';
import { fullName, isGitHubLogin } from '../names.ts';
import type { RepositoryName } from '../repository-host.ts';
import { signedInAccount } from './account.ts';
import { type Keeping, keptFor, written } from './repositories.ts';

const LIST = '/github/repositories';
const PAGE = '/github/:owner/:name/settings/access';

/** Where a person sees the repositories that the service keeps for them. */
export const listPageOf = (origin: string) => origin + LIST;

/** Where the owner of a repository says who else may read or write there. */
export const accessPageOf = (origin: string, { owner, name }: RepositoryName) =>
  `${origin}/github/${owner}/${name}/settings/access`;

/** Stands in for GitHub's own pages. They take the session of the browser, or an account's key. */
export const repositoryAccessPages =
  ({ database, origin, userOf }: Keeping) =>
  (app: Hono) => {
    const visitor = async (context: Context) =>
      (await userOf(context.req.raw.headers))?.id ??
      (await signedInAccount(database, context))?.user_id;

    for (const page of [LIST, PAGE]) app.use(page, protectedPage);

    app.get(LIST, async (context) => {
      const userId = await visitor(context);
      if (!userId) return context.html(signInFirst(origin), 401);
      return context.html(listPage(origin, await keptFor(database, userId)));
    });

    app.on(['GET', 'POST'], PAGE, async (context) => {
      const userId = await visitor(context);
      if (!userId) return context.html(signInFirst(origin), 401);
      const { owner, name } = context.req.param();
      const repository = written({ owner, name });
      const [reached] = await keptFor(database, userId, repository);
      if (!reached?.isOwn) return context.text('Repository not found.\n', 404);
      if (context.req.method === 'GET') return context.html(await accessPage(database, repository));
      const { login, access, email } = await context.req.parseBody();
      if (typeof login !== 'string' || !isGitHubLogin(login))
        return context.html(
          await accessPage(database, repository, 'Enter a GitHub user name.'),
          400,
        );
      const other = login.toLowerCase();
      if (typeof email === 'string') await confirm(database, repository, other, email);
      else await changeAccess(database, repository, other, access);
      return context.html(await accessPage(database, repository));
    });
  };

async function changeAccess(
  database: Database,
  repository: RepositoryName,
  login: string,
  access: unknown,
) {
  if (access === 'read' || access === 'write')
    await database
      .insertInto('github_collaborators')
      .values({ ...repository, login, access, user_id: null })
      .onConflict((known) => known.columns(['owner', 'name', 'login']).doUpdateSet({ access }))
      .execute();
  else
    await database
      .deleteFrom('github_collaborators')
      .where('owner', '=', repository.owner)
      .where('name', '=', repository.name)
      .where('login', '=', login)
      .execute();
}

/** Anybody can connect a name that is free, so the owner says whether it was the right person. */
const confirm = (
  database: Database,
  { owner, name }: RepositoryName,
  login: string,
  email: string,
) =>
  database
    .updateTable('github_collaborators')
    .set(({ selectFrom }) => ({
      user_id: selectFrom('github_accounts')
        .innerJoin('users', 'users.id', 'user_id')
        .select('users.id')
        .where('login', '=', login)
        .where('email', '=', email),
    }))
    .where('owner', '=', owner)
    .where('name', '=', name)
    .where('login', '=', login)
    .execute();

async function accessPage(database: Database, repository: RepositoryName, error = '') {
  const { owner, name } = repository;
  const others = await database
    .selectFrom('github_collaborators as other')
    .leftJoin('github_accounts as account', 'account.login', 'other.login')
    .leftJoin('users', 'users.id', 'account.user_id')
    .select(['other.login', 'access', 'other.user_id', 'email'])
    .where('other.owner', '=', owner)
    .where('other.name', '=', name)
    .orderBy('other.login')
    .execute();
  const workspace = await database
    .selectFrom('github_repositories as repository')
    .innerJoin('workspaces', 'workspaces.id', 'workspace_id')
    .select('workspaces.name')
    .where('repository.owner', '=', owner)
    .where('repository.name', '=', name)
    .executeTakeFirst();
  return plainPage(
    `Who has access to ${fullName(repository)}`,
    html`<ul>
        ${
          workspace
            ? html`<li>The owners of the workspace <b>${workspace.name}</b></li>
                <li><b>${owner}</b>: write, as long as they belong to it</li>`
            : html`<li><b>${owner}</b>: owner</li>`
        }
        ${others.map(
          ({ login, access, user_id, email }) =>
            html`<li><b>${login}</b>: ${access}${user_id ? '' : email ? question(login, email) : ', once somebody has connected this name and you have confirmed them'}</li>`,
        )}
      </ul>
      <form method="post">
        <label>GitHub user name <input name="login" required maxlength="39" /></label>
        <p role="alert">${error}</p>
        <button name="access" value="write">Let them write</button>
        <button name="access" value="read">Let them read</button>
        <button name="access" value="none">Remove</button>
      </form>`,
  );
}

const question = (login: string, email: string) =>
  html`, once you confirm that this is <b>${email}</b>
    <form method="post">
      <input type="hidden" name="login" value="${login}" />
      <button name="email" value="${email}">Yes, it is</button>
    </form>`;

const listPage = (origin: string, repositories: Awaited<ReturnType<typeof keptFor>>) =>
  plainPage(
    'Your repositories',
    html`<p>Trellane keeps these itself. They are not at GitHub.</p>
      <ul>
        ${repositories.map((repository) =>
          repository.isOwn
            ? html`<li><a href="${accessPageOf(origin, repository)}">${fullName(repository)}</a></li>`
            : html`<li>${fullName(repository)}: you may ${repository.access}</li>`,
        )}
      </ul>
      <p>${repositories.length ? 'Open one of your own to say who else may use it.' : 'There are none yet. Trellane makes one when you choose a website’s repository.'}</p>`,
  );

const signInFirst = (origin: string) =>
  plainPage(
    'Sign in first',
    html`<p><a href="${origin}/sign-in">Sign in to Trellane</a> in this browser, then open this page again.</p>`,
  );
