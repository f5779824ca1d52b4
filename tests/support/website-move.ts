import { execFile } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { withProcedures } from '../../content/index.ts';
import { commandsOf, withValues } from './document-commands.ts';
import { done, type Ran, type RealWebsite } from './real-website.ts';

export const SERVER_TO_SERVER = commandsOf(
  'system-skills/brightfen-migrate-website/recipes/vps-to-vps.md',
);
const [makeKey = '', letIn = ''] = SERVER_TO_SERVER;

export interface Server {
  run(command: string): Promise<Ran>;
  hostname: string;
  /** The website's folder there. */
  folder: string;
}

/** The server to which a website moves; it keeps the login to an empty database in a file. */
export const SECOND = 'gb12.hosting.example';
export const NAME_DATABASE = 'sed -n "s/^[A-Z][a-z]*: //p" database.txt > ~/trellane-move/database';

/** As the app's operation for commands on a saved server does it: they begin in the account's home. */
export function loginTo(
  { server, relay }: Pick<RealWebsite, 'server' | 'relay'>,
  hostname: string,
): Server['run'] {
  const { username = '', privateKey = '' } = server.servers[hostname] ?? {};
  const [, port = ''] = server.names[`${hostname}:22`]?.split(':') ?? [];
  const key = join(relay.cwd, 'second-key');
  writeFileSync(key, privateKey, { mode: 0o600 });
  const trust = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
  const options = ['-F', 'none', '-i', key, '-p', port, ...trust.map((option) => `-o${option}`)];
  return async (command) => {
    const line = [...options, `${username}@127.0.0.1`, withProcedures(command)];
    const running = promisify(execFile)('ssh', line);
    const { code = 0, stdout, stderr } = await running.catch((error) => error);
    return { code, output: stdout.trim(), errors: stderr.trim() };
  };
}

/** Lets the next server in, and gives the lines that the commands there begin with. */
export async function prepareMove(former: Server, next: Server) {
  const key = await done(next.run(makeKey));
  const within = `cd ${former.folder} && ${withValues(letIn, { key: `"${key}"` })}`;
  const lines = (await done(former.run(within))).split('\n');
  const values = Object.fromEntries(lines.map((line) => line.split(/=(.*)/s).slice(0, 2)));
  return { ...values, to: next.folder };
}
