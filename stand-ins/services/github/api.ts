/*
 * Answers a part of GitHub's REST interface from the records of a GitHubWorld. Routes go through
 * answer, which first lets the world's trouble speak, then runs the handler and turns a thrown
 * Problem into a JSON error. Handlers begin by finding who asks: a person by token, an
 * installation by token, or the app by a signed web token. They then look up records and rights,
 * and have the functions of descriptions.ts shape the body. Issued access tokens are added to the
 * shared records and saved, so that later requests can be made with them.
 */
import { createPublicKey, randomBytes, verify } from 'node:crypto';
import type { components, paths } from '@octokit/openapi-types';
import type { Context, Hono } from 'hono';
import { appOf, installationOf, publicUserOf, repositoryOf } from './descriptions.ts';
import type { Access } from './records.ts';
import type { GitHubWorld } from './world.ts';

type Schemas = components['schemas'];
/**
 * A response that the description gives no JSON body becomes null here.
 */
type Json<Response> = Response extends { content: { 'application/json': infer Body } }
  ? Body
  : null;

/** What GitHub's description lets a request be answered with: another status or body does not compile. */
type Reply<Place, Method extends string> =
  Place extends Record<Method, { responses: infer Responses }>
    ? {
        /**
         * Each status is paired with its own body, and the lookup by keyof turns the pairs into a
         * union. A 404 with the body of a 200 therefore fails to compile.
         */
        [Status in keyof Responses]: [status: Status, body: Json<Responses[Status]>];
      }[keyof Responses]
    : never;

/**
 * The declared tuple keeps the status as a literal type. A bare array would widen to a list of
 * mixed values, and Reply could no longer match status and body.
 */
const says = <Status extends number, Body>(status: Status, body: Body): [Status, Body] => [
  status,
  body,
];

/** Ends a request as GitHub does it everywhere. */
class Problem extends Error {
  readonly status: number;
  readonly headers: object;
  /** What is wrong with the fields that were sent. */
  readonly errors: Schemas['validation-error']['errors'];

  constructor(status: number, message: string, headers = {}, errors?: Problem['errors']) {
    super(message);
    this.status = status;
    this.headers = headers;
    this.errors = errors;
  }
}

const HOUR = 3_600_000;
const notFound = { message: 'Not Found', documentation_url: 'https://docs.github.com/rest' };

/** The part of the REST interface that Trellane's service asks. */
export function addApi(app: Hono, world: GitHubWorld) {
  const { web, records, save } = world;

  function on<Path extends keyof paths & string, Method extends 'get' | 'post' = 'get'>(
    method: Method,
    path: Path,
    reply: (context: Context) => Promise<Reply<paths[Path], Method>>,
  ) {
    // Turns the braces of the description into Hono's parameters: '/repos/{owner}/{repo}' becomes
    // '/api/v3/repos/:owner/:repo'.
    const place = `/api/v3${path.replace(/\{(\w+)\}/g, ':$1')}`;
    app.on(method.toUpperCase(), place, (context) => answer(context, reply));
  }

  async function answer(context: Context, reply: (context: Context) => Promise<unknown>) {
    const headers = { 'x-ratelimit-limit': '5000', 'x-ratelimit-remaining': '4999' };
    try {
      // Read anew for each request and before the handler runs, so trouble can be switched on and
      // off while the server is up, and a troubled request changes nothing.
      if (world.trouble)
        throw new Problem(world.trouble.status, world.trouble.message, world.trouble.headers);
      const [status, body] = (await reply(context)) as [number, object];
      return context.json(body, status as 200, headers);
    } catch (error) {
      // Only a Problem is an intended answer. Other errors go on to Hono, so that a mistake in a
      // handler is not dressed up as a reply of GitHub.
      if (!(error instanceof Problem)) throw error;
      const { message, errors, status } = error;
      // The headers of the Problem come last and win, so trouble can replace the remaining count
      // of 4999 by its own. Undefined errors drop out of the JSON.
      return context.json({ message, errors }, status as 400, { ...headers, ...error.headers });
    }
  }

  // Takes both 'Bearer x' and 'token x' in any case. Without a fitting header it gives empty text,
  // which is then looked up like any other token.
  const bearer = (context: Context) =>
    /^(?:bearer|token) (\S+)$/i.exec(context.req.header('authorization') ?? '')?.[1] ?? '';
  const refused = () => new Problem(401, 'Bad credentials');

  function personBehind(context: Context) {
    const access = world.accessWith(bearer(context));
    // An access without a login, such as the ones made for an installation below, is refused here
    // with 401.
    const person = access?.login && world.accountNamed(access.login);
    if (!person) throw refused();
    return person;
  }
  function installationBehind(context: Context): Access {
    const access = world.accessWith(bearer(context));
    if (!access?.installation) throw refused();
    return access;
  }
  function demandApp(context: Context) {
    const [head = '', body = '', proof = ''] = bearer(context).split('.');
    // The public key is derived from the stored private key, so the records need to hold only one
    // of the two.
    const key = createPublicKey(records.app.privateKey);
    const signed = Buffer.from(`${head}.${body}`);
    const isOurs = verify('RSA-SHA256', signed, key, Buffer.from(proof, 'base64url'));
    // The claims are parsed only once the signature over head and body has held. Otherwise they
    // stay empty, and the missing iss fails the comparison below.
    const claims = isOurs ? JSON.parse(Buffer.from(body, 'base64url').toString()) : {};
    const now = Date.now() / 1000;
    // Times are in seconds. At 1,000,000 an exp of 1,000,600 passes, while 1,000,700 lies more
    // than 660 seconds ahead and is refused.
    if (String(claims.iss) !== String(records.app.id) || claims.exp < now || claims.exp > now + 660)
      throw new Problem(401, 'A JSON web token could not be decoded');
  }

  on('get', '/app', async (context) => {
    demandApp(context);
    return says(200, appOf(web, records, world.accountOf('vale-studio')));
  });

  on('get', '/user', async (context) => says(200, publicUserOf(web, personBehind(context))));

  on('get', '/user/installations', async (context) => {
    const { login } = personBehind(context);
    // An installation is listed for the members of its account and also for people with whom
    // something there is shared.
    const installations = records.installations
      .filter(({ account }) => world.belongsTo(login, account) || world.sharedAt(login, account))
      .map((one) => installationOf(web, records, one, world.accountOf(one.account)));
    return says(200, { total_count: installations.length, installations });
  });

  on('get', '/user/installations/{installation_id}/repositories', async (context) => {
    const { login } = personBehind(context);
    const id = Number(context.req.param('installation_id'));
    const installation = records.installations.find((one) => one.id === id);
    if (!installation) return says(404, notFound);
    // What the installation reaches is narrowed to what the person has rights to. The empty list
    // makes flatMap drop the rest, and total_count counts after that.
    const repositories = world.repositoriesOf(installation).flatMap((one) => {
      const rights = world.rightsOf(login, one);
      return rights ? [repositoryOf(web, one, world.accountOf(one.owner), rights)] : [];
    });
    return says(200, { total_count: repositories.length, repositories });
  });

  /** The repository that a request names. The answer for a former name leads to one for its id. */
  function named(context: Context, below = '') {
    const { owner, repo, id } = context.req.param() as Record<string, string>;
    // Requests by id come from the routes that a redirect leads to. They skip the lookup by name
    // and so can't be redirected again.
    if (id) return records.repositories.find((one) => String(one.id) === id);
    const { repository, movedTo } = world.find(owner, repo);
    if (!movedTo) return repository;
    // The part below the repository is carried along: a former name of repository 7, asked for its
    // installation, leads to /api/v3/repositories/7/installation.
    const Location = `${web}/api/v3/repositories/${movedTo.id}${below}`;
    throw new Problem(301, 'Moved Permanently', { Location });
  }

  const describe = async (context: Context) => {
    const { login } = personBehind(context);
    const repository = named(context);
    // Both are needed: the app has to be installed for the repository, and the person needs rights
    // of their own. If either is missing the answer is 404, as for a repository that does not
    // exist.
    const rights =
      repository && world.installationFor(repository) && world.rightsOf(login, repository);
    if (!repository || !rights) return says(404, notFound);
    const owner = world.accountOf(repository.owner);
    // Comes after the 404, so only people who could otherwise see the repository learn that a
    // session is demanded.
    if (owner.demandsSession)
      throw new Problem(403, 'Resource protected by organization SAML enforcement.', {
        'x-github-sso': `required; url=${web}/orgs/${owner.login}/sso`,
      });
    return says(200, repositoryOf(web, repository, owner, rights));
  };
  on('get', '/repos/{owner}/{repo}', describe);
  // Registered without on, but still led through answer, so that trouble, redirects and errors
  // work as on the other routes.
  app.get('/api/v3/repositories/:id', (context) => answer(context, describe));

  const describeInstallation = async (context: Context) => {
    demandApp(context);
    const repository = named(context, '/installation');
    const installation = repository && world.installationFor(repository);
    if (!installation) return says(404, notFound);
    const owner = world.accountOf(installation.account);
    return says(200, installationOf(web, records, installation, owner));
  };
  on('get', '/repos/{owner}/{repo}/installation', describeInstallation);
  app.get('/api/v3/repositories/:id/installation', (context) =>
    answer(context, describeInstallation),
  );

  on('post', '/app/installations/{installation_id}/access_tokens', async (context) => {
    demandApp(context);
    const id = Number(context.req.param('installation_id'));
    const installation = records.installations.find((one) => one.id === id);
    if (!installation) return says(404, notFound);
    const { repository_ids: wanted } = (await context.req.json()) as { repository_ids?: number[] };
    const reached = new Set(world.repositoriesOf(installation).map((one) => one.id));
    // One id out of reach refuses the whole request: with 1 and 2 reached, asking for 1 and 3
    // makes no token. Without a list the check is skipped.
    if (wanted && !wanted.every((one) => reached.has(one)))
      return says(422, {
        message: 'There is at least one repository that is not accessible.',
        documentation_url: '',
      });
    // An undefined list of repositories means all that the installation reaches, so it is stored
    // as it came. The 18 random bytes give 36 hex digits after the prefix.
    const access = {
      token: `ghs_${randomBytes(18).toString('hex')}`,
      endsAt: Date.now() + HOUR,
      installation: id,
      repositories: wanted,
    };
    records.accesses.push(access);
    save();
    return says(201, { token: access.token, expires_at: new Date(access.endsAt).toISOString() });
  });

  on('get', '/installation/repositories', async (context) => {
    const { installation: id, repositories: narrowed } = installationBehind(context);
    const installation = records.installations.find((one) => one.id === id);
    if (!installation) throw refused();
    // A token without a list keeps every repository, while one with an empty list keeps none. The
    // rights are all false, since no person stands behind the request.
    const repositories = world
      .repositoriesOf(installation)
      .filter((one) => narrowed?.includes(one.id) ?? true)
      .map((one) =>
        repositoryOf(web, one, world.accountOf(one.owner), {
          admin: false,
          push: false,
          pull: false,
        }),
      );
    return says(200, { total_count: repositories.length, repositories });
  });

  const make = async (context: Context, owner: string) => {
    const { login } = personBehind(context);
    const { name } = (await context.req.json()) as { name: string };
    // The app has to be installed at the owner, and the person has to belong to it. Both are
    // checked before the name, so a stranger does not learn which names are taken.
    const isInstalled = records.installations.some((one) => world.isSame(one.account, owner));
    if (!isInstalled || !world.belongsTo(login, owner))
      throw new Problem(403, 'Resource not accessible by integration');
    const refuse = (field: string, message: string) => {
      const error = { resource: 'Repository', code: 'custom', field, message };
      throw new Problem(422, 'Repository creation failed.', {}, [error]);
    };
    if (world.find(owner, name).repository) refuse('name', 'name already exists on this account');
    if (world.accountOf(owner).hasPublicOnly)
      refuse('visibility', "Visibility can't be private. Please contact an organization owner.");
    // The login is taken from the account and not from the request, so the spelling in the address
    // does not reach the new repository.
    const repository = await world.create(world.accountOf(owner).login, name);
    const rights = world.rightsOf(login, repository);
    return repositoryOf(
      web,
      repository,
      world.accountOf(owner),
      rights ?? { admin: false, push: false, pull: true },
    );
  };
  // The owner is the person behind the token here, while the route for organizations takes it from
  // the path. The checks in make are the same for both.
  on('post', '/user/repos', async (context) =>
    says(201, await make(context, personBehind(context).login)),
  );
  on('post', '/orgs/{org}/repos', async (context) =>
    says(201, await make(context, context.req.param('org') ?? '')),
  );
}
