/*
 * Serves Git over HTTP by handing requests to git http-backend, once the world has settled who
 * asks and what they may do. answerGit takes the path apart, redirects former names, checks the
 * token and then the rights, and ends the request itself on a refusal. Otherwise serve starts the
 * program, feeds it the request and translates its output into an HTTP response.
 */
import { spawn } from 'node:child_process';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { GIT_ENVIRONMENT, type GitHubWorld } from './world.ts';

/**
 * The name is matched lazily so that a final .git stays out of it: '/harbor/site.git/info/refs'
 * gives harbor, site and info/refs.
 */
const PLACE = /^\/([\w.-]+)\/([\w.-]+?)(?:\.git)?\/(info\/refs|git-(?:upload|receive)-pack)$/;

/** Answers Git over HTTP. Answers false for any other request. */
export function answerGit(
  world: GitHubWorld,
  request: IncomingMessage,
  response: ServerResponse,
): boolean {
  const { pathname, searchParams, search } = new URL(request.url ?? '', world.web);
  const [, owner, name, path = ''] = PLACE.exec(pathname) ?? [];
  if (!owner) return false;
  const end = (status: number, text = '', headers = {}) => {
    response.writeHead(status, { 'Content-Type': 'text/plain', ...headers });
    response.end(text);
  };
  const { repository, movedTo } = world.find(owner, name);
  // Comes before the token is checked. The query has to go along, because it names the service
  // that Git asks for.
  if (movedTo) {
    end(301, '', {
      Location: `${world.web}/${movedTo.owner}/${movedTo.name}.git/${path}${search}`,
    });
    return true;
  }
  const [, encoded = ''] = /^Basic (\S+)$/i.exec(request.headers.authorization ?? '') ?? [];
  // The token is the password of the pair; the user name before the colon is ignored.
  const [, token = ''] = Buffer.from(encoded, 'base64').toString().split(':');
  const access = world.accessWith(token);
  if (!access) {
    // The WWW-Authenticate header is what makes Git send its credentials, as its first request
    // usually comes without them.
    end(401, 'Invalid username or token.', { 'WWW-Authenticate': 'Basic realm="GitHub"' });
    return true;
  }
  const installation = repository && world.installationFor(repository);
  const rights = repository && access.login ? world.rightsOf(access.login, repository) : undefined;
  // The app has to be installed for the repository in either case. Its own token may be narrowed
  // to some repositories, while a person's token depends on their rights.
  const isRead =
    installation &&
    (access.installation === installation.id
      ? (access.repositories?.includes(repository.id) ?? true)
      : rights !== undefined);
  // A push first asks for info/refs with the service in the query and then posts to
  // git-receive-pack, so both places are checked. A token without a login has no rights here and
  // can't push.
  const writes = [searchParams.get('service'), path].includes('git-receive-pack');
  if (!isRead) end(404, 'Repository not found.');
  else if (writes && repository.isArchived)
    end(403, 'This repository was archived so it is read-only.');
  else if (writes && !rights?.push)
    end(403, `Permission to ${owner}/${name}.git denied to ${access.login}.`);
  else
    serve(world, request, response, {
      GIT_PROJECT_ROOT: world.folderOf(repository),
      PATH_INFO: `/${path}`,
      QUERY_STRING: search.slice(1),
      REMOTE_USER: access.login ?? 'app',
      PROTECTED_BRANCHES: repository.protectedBranches.join(' '),
    });
  return true;
}

/** Git's own program for web servers takes the request in variables, and answers with the headers first. */
function serve(
  { hangsUp }: GitHubWorld,
  request: IncomingMessage,
  response: ServerResponse,
  place: Record<string, string>,
) {
  const { headers, method = 'GET' } = request;
  // Only the final step of a push is lost: Git still takes the commits in, but the client sees the
  // connection break.
  const isLost = hangsUp && method === 'POST' && place.PATH_INFO === '/git-receive-pack';
  const child = spawn('git', ['http-backend'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: {
      ...GIT_ENVIRONMENT,
      ...place,
      GIT_HTTP_EXPORT_ALL: '1',
      REQUEST_METHOD: method,
      CONTENT_TYPE: headers['content-type'] ?? '',
      HTTP_CONTENT_ENCODING: headers['content-encoding'] ?? '',
      GIT_PROTOCOL: `${headers['git-protocol'] ?? ''}`,
      REMOTE_ADDR: '127.0.0.1',
    },
  });
  // Git may exit before it has read the whole request. Without a listener, the write error would
  // end this process.
  child.stdin.on('error', () => {});
  request.pipe(child.stdin);
  if (isLost) {
    // The output is read and dropped, or Git could block on a full pipe and never finish.
    child.stdout.resume().on('end', () => response.destroy());
    return;
  }
  let head = Buffer.alloc(0);
  child.stdout.on('data', function read(piece: Buffer) {
    // The headers may arrive in several pieces, so these are gathered until the blank line is
    // found.
    head = Buffer.concat([head, piece]);
    const end = head.indexOf('\r\n\r\n');
    if (end < 0) return;
    // Has to stop before the pipe starts, or later pieces would come through here as well.
    child.stdout.off('data', read);
    const lines = head.toString('latin1', 0, end).split('\r\n');
    // 'Status: 404 Not Found' becomes Status and '404 Not Found', from which parseInt takes 404.
    // Without a Status line the answer is 200.
    const told = Object.fromEntries(lines.map((line) => line.split(/:\s*(.*)/).slice(0, 2)));
    response.writeHead(Number.parseInt(told.Status ?? '200', 10), told);
    response.write(head.subarray(end + 4));
    child.stdout.pipe(response);
  });
  // Ends Git when the client goes away early; after a full answer it has usually exited already.
  response.on('close', () => child.kill());
}
