/*
 * Serves the pages on which a signed-in person creates a repository, reads its latest commits and
 * decides who else may use it. Each route first asks `visitor` for the login and sends strangers
 * to `/login` with the way back. Names are then looked up through `world`, whose rights decide
 * between a page and a 404. Commits come from running git on the bare repository, while
 * collaborators are changed directly in the shared records and need `save` to last.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Context, Hono } from 'hono';
import { html } from 'hono/html';
import { page } from './page.ts';
import type { StoredRepository } from './records.ts';
import { GIT_ENVIRONMENT, type GitHubWorld } from './world.ts';

const run = promisify(execFile);

/** What people see of their repositories. Whoever is not signed in is asked who they are. */
export function addRepositoryPages(
  app: Hono,
  world: GitHubWorld,
  visitor: (context: Context) => string | undefined,
) {
  const { web, save } = world;
  const signIn = (context: Context) =>
    context.redirect(`/login?${new URLSearchParams({ return_to: context.req.path })}`);

  app.get('/new', (context) => {
    if (!visitor(context)) return signIn(context);
    return context.html(
      page(
        'Create a new repository',
        html`<form method="post">
          <label>Name, below your own account or an organisation's <input name="name" required placeholder="owner/name" /></label>
          <button>Create repository</button>
        </form>`,
      ),
    );
  });
  app.post('/new', async (context) => {
    const login = visitor(context);
    if (!login) return signIn(context);
    // 'robin-vale/site' gives owner and name, and further parts are dropped. Without a slash the
    // name stays empty, which the pattern below refuses.
    const [owner = '', name = ''] = String((await context.req.parseBody()).name).split('/');
    if (
      !/^[\w.-]+$/.test(name) ||
      !world.belongsTo(login, owner) ||
      world.find(owner, name).repository
    )
      return context.text('This name is taken, or not yours.', 422);
    // Takes the owner's spelling from the account, so 'june-hart/site' is stored under
    // 'June-Hart'. `belongsTo` has passed by now, so the account exists and `accountOf` does not
    // throw.
    await world.create(world.accountOf(owner).login, name);
    return context.redirect(`/${owner}/${name}`);
  });

  /** Whoever may not read a repository does not learn that it is there. */
  const reached = (context: Context, login: string) => {
    // Just the current name counts here: a former one comes back as `movedTo` and ends in a 404.
    const { repository } = world.find(context.req.param('owner'), context.req.param('name'));
    return repository && world.rightsOf(login, repository) ? repository : undefined;
  };

  async function show(context: Context) {
    const login = visitor(context);
    if (!login) return signIn(context);
    const repository = reached(context, login);
    if (!repository) return context.notFound();
    // Every view makes a new access and puts login and token before the host, where git reads them
    // as user name and password.
    const address = `${web.replace('://', `://${login}:${world.letIn(login).token}@`)}/${repository.owner}/${repository.name}`;
    return context.html(
      page(
        `${repository.owner}/${repository.name}`,
        html`<ul>
            ${(await history(repository)).map((line) => html`<li>${line}</li>`)}
          </ul>
          <p>To work on it yourself, for eight hours: <code>git clone ${address}</code></p>
          <p><a href="/${repository.owner}/${repository.name}/settings/access">Who has access</a></p>`,
      ),
    );
  }
  // Gives the last 20 commits, one line each. Git fails on a branch without commits, and that
  // failure, like any other, becomes the one line that says there is nothing.
  const history = async (repository: StoredRepository) => {
    const order = ['--git-dir', world.folderOf(repository), 'log', '-20', '--format=%h %s (%an)'];
    // The closing `--` makes git read the branch as a revision and not as a path.
    const { stdout } = await run('git', [...order, repository.branch, '--'], {
      env: GIT_ENVIRONMENT,
    }).catch(() => ({ stdout: 'There is nothing in it yet.' }));
    return stdout.trim().split('\n');
  };
  app.get('/:owner/:name', show);
  // A link to a branch or folder leads to the same page, as the rest of the path is not looked at.
  app.get('/:owner/:name/tree/*', show);

  app.on(['GET', 'POST'], '/:owner/:name/settings/access', async (context) => {
    const login = visitor(context);
    if (!login) return signIn(context);
    const repository = reached(context, login);
    // A collaborator may read the repository but not this page: it takes the owner or a member of
    // the owning organisation.
    if (!repository || !world.belongsTo(login, repository.owner)) return context.notFound();
    if (context.req.method === 'POST') {
      const { other, access } = await context.req.parseBody();
      const account = world.accountNamed(String(other));
      // The old entry goes first, whatever was chosen, so 'none' needs no case of its own. The key
      // is the account's stored login, so another spelling of it cannot make a second entry.
      if (account) delete repository.collaborators[account.login];
      if (account && (access === 'push' || access === 'pull'))
        repository.collaborators[account.login] = access;
      save();
    }
    return context.html(
      page(
        `Who has access to ${repository.owner}/${repository.name}`,
        html`<ul>
            <li><b>${repository.owner}</b>: owner</li>
            ${Object.entries(repository.collaborators).map(([name, access]) => html`<li><b>${name}</b>: ${access}</li>`)}
          </ul>
          <form method="post">
            <label>User name <input name="other" required /></label>
            <button name="access" value="push">Write</button>
            <button name="access" value="pull">Read</button>
            <button name="access" value="none">Remove</button>
          </form>`,
      ),
    );
  });
}
