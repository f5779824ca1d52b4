import { spawn } from 'node:child_process';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Context, Hono } from 'hono';
import { GIT_ENVIRONMENT } from '../git.ts';
import { repositoryNamed } from '../names.ts';
import { heardWhileAllowed, whileAllowed } from '../while-allowed.ts';
import { askForAccount, signedInAccount } from './account.ts';
import { folderOf, type Keeping, keptFor } from './repositories.ts';

const PLACE = '/github/:owner/:name';
const WRITING = 'git-receive-pack';

/** Answers ordinary Git, which signs in with an account's name and key. */
export const gitHubServer =
  ({ database, folder }: Keeping) =>
  (app: Hono) => {
    async function serve(context: Context, service: string | undefined, path: string) {
      const { owner = '', name = '' } = context.req.param() as Record<string, string>;
      const repository = repositoryNamed(`${owner}/${name}`);
      const judge = async () => {
        const account = await signedInAccount(database, context);
        if (!account?.user_id) return askForAccount(context);
        const [reached] = repository ? await keptFor(database, account.user_id, repository) : [];
        // Whoever may not read a repository does not learn that it is there.
        if (!reached) return context.text('Repository not found.\n', 404);
        if (service === WRITING && reached.access !== 'write')
          return context.text(`Write access to ${owner}/${name} was not granted.\n`, 403);
        return { account, reached };
      };
      const judged = await judge();
      if (judged instanceof Response) return judged;
      const request = {
        GIT_PROJECT_ROOT: folder,
        PATH_INFO: `/${folderOf(judged.reached)}/${path}`,
        REMOTE_USER: judged.account.login,
      };
      const isAllowed = async () => !((await judge()) instanceof Response);
      const answer = await answerOfGit(context.req.raw, request, isAllowed);
      return heardWhileAllowed(answer, isAllowed);
    }

    app.get(`${PLACE}/info/refs`, (context) =>
      serve(context, context.req.query('service'), 'info/refs'),
    );
    for (const service of ['git-upload-pack', WRITING])
      app.post(`${PLACE}/${service}`, (context) => serve(context, service, service));
  };

/** Git's own program for web servers takes the request in variables and answers with the headers first. */
export async function answerOfGit(
  request: Request,
  place: Record<string, string>,
  isAllowed = async () => true,
): Promise<Response> {
  const { headers, method, url } = request;
  const child = spawn('git', ['http-backend'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: {
      ...GIT_ENVIRONMENT,
      ...place,
      GIT_HTTP_EXPORT_ALL: '1',
      REQUEST_METHOD: method,
      QUERY_STRING: new URL(url).search.slice(1),
      CONTENT_TYPE: headers.get('content-type') ?? '',
      HTTP_CONTENT_ENCODING: headers.get('content-encoding') ?? '',
      GIT_PROTOCOL: headers.get('git-protocol') ?? '',
      REMOTE_ADDR: '127.0.0.1',
    },
  });
  const failed = new Promise<never>((_, reject) => child.once('error', reject));
  request.signal.addEventListener('abort', () => child.kill());
  // Git may answer before it has read everything, and hangs up then.
  const body = request.body ? Readable.fromWeb(request.body as never) : Readable.from([]);
  pipeline(body, whileAllowed(isAllowed), child.stdin).catch(() => {});
  const { head, rest } = await Promise.race([readHead(child.stdout), failed]);
  child.stdout.unshift(rest);
  const answer = new Headers(
    head.split('\r\n').map((line) => line.split(/:\s*(.*)/).slice(0, 2) as [string, string]),
  );
  const status = Number.parseInt(answer.get('status') ?? '200', 10);
  answer.delete('status');
  return new Response(Readable.toWeb(child.stdout) as ReadableStream, { status, headers: answer });
}

async function readHead(output: Readable): Promise<{ head: string; rest: Buffer }> {
  let read = Buffer.alloc(0);
  for await (const piece of output.iterator({ destroyOnReturn: false })) {
    read = Buffer.concat([read, piece]);
    const end = read.indexOf('\r\n\r\n');
    if (end >= 0) return { head: read.toString('latin1', 0, end), rest: read.subarray(end + 4) };
  }
  throw new Error('Git ended without an answer.');
}
