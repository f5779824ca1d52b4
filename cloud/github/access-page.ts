import type { Hono } from 'hono';
import { html } from 'hono/html';
import type { Database } from '../database/index.ts';
import { plainPage, protectedPage } from '../http/plain-page.ts';
import type { Services } from '../http/route.ts';
import { askForAccount, signedInAccount } from './account.ts';
import { type GitHubRepository, isGitHubLogin, repositoryNamed } from './repositories.ts';

const PAGE = '/github/:owner/:name/settings/access';

/** Where the owner of a repository says who else may read or write there. */
export const accessPageOf = (origin: string, { owner, name }: GitHubRepository) =>
  `${origin}/github/${owner}/${name}/settings/access`;

/** Stands in for GitHub's own page while the service keeps the repositories itself. */
export const repositoryAccessPages =
  ({ database }: Services) =>
  (app: Hono) => {
    app.use(PAGE, protectedPage);

    app.on(['GET', 'POST'], PAGE, async (context) => {
      const account = await signedInAccount(database, context);
      if (!account) return askForAccount(context);
      const { owner, name } = context.req.param();
      const repository = repositoryNamed(`${owner}/${name}`);
      const isOwn =
        repository?.owner === account &&
        (await database
          .selectFrom('github_repositories')
          .select('name')
          .where('owner', '=', repository.owner)
          .where('name', '=', repository.name)
          .executeTakeFirst());
      if (!repository || !isOwn) return context.text('Repository not found.\n', 404);
      if (context.req.method === 'GET') return context.html(await accessPage(database, repository));
      const { login, access } = await context.req.parseBody();
      if (typeof login !== 'string' || !isGitHubLogin(login))
        return context.html(
          await accessPage(database, repository, 'Enter a GitHub user name.'),
          400,
        );
      await changeAccess(database, repository, login.toLowerCase(), access);
      return context.html(await accessPage(database, repository));
    });
  };

async function changeAccess(
  database: Database,
  repository: GitHubRepository,
  login: string,
  access: unknown,
) {
  if (access === 'read' || access === 'write')
    await database
      .insertInto('github_collaborators')
      .values({ ...repository, login, access })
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

async function accessPage(database: Database, { owner, name }: GitHubRepository, error = '') {
  const others = await database
    .selectFrom('github_collaborators')
    .select(['login', 'access'])
    .where('owner', '=', owner)
    .where('name', '=', name)
    .orderBy('login')
    .execute();
  return plainPage(
    `Who has access to ${owner}/${name}`,
    html`<ul>
        <li><b>${owner}</b>: owner</li>
        ${others.map(({ login, access }) => html`<li><b>${login}</b>: ${access}</li>`)}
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
