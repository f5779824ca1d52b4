/*
 * Compares commands sent through the cloud's relay with the same commands sent by `ssh` straight
 * to the example server. `measure` starts that server and the cloud program, then gets two SSH
 * configurations: one from `openRelay`, which signs in and asks for access, and one that
 * `straightConfig` writes. Both are used with the host name `trellane-site`, so `ssh` differs
 * between the sides in nothing but the configuration.
 */
import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { EXAMPLE_ACCOUNT } from '../../cloud/seed/index.ts';
import { signInCookie } from '../../cloud/test-cloud.ts';
import { createCloudCall } from '../../main/cloud/call/index.ts';
import { signedInAt } from '../../main/test-session.ts';
import { startNativeSsh, workplaceEnvironment } from '../../main/website-access/relay/index.ts';
import { type ExampleServers, startExampleServers } from '../../stand-ins/website-server/index.ts';
import { startCloudProgram } from '../../tests/support/cloud-program.ts';
import { ratioOf, timed } from '../measuring.ts';

const MEGABYTES = 200;
const COMMANDS = 100;
/** A computer takes half as long again for one transfer as for the next, on either way. */
const TRANSFERS = 15;

/** What the way over the cloud costs the commands of a website, against `ssh` straight to its server. */
export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'website-commands-'));
  const example = await startExampleServers({
    folder: join(folder, 'server'),
    wp: resolve('dist/stand-ins/wp.js'),
    sources: resolve('stand-ins/website-server'),
  });
  // The cloud runs as a program of its own and learns of the servers through its environment, so
  // it gets the paths of these files.
  const tell = (name: string, value: unknown) => {
    const file = join(folder, `${name}.json`);
    writeFileSync(file, JSON.stringify(value));
    return file;
  };
  const cloud = await startCloudProgram(join(folder, 'cloud'), {
    TRELLANE_EXAMPLE_SERVERS: tell('servers', example.servers),
    TRELLANE_EXAMPLE_NAMES: tell('names', example.names),
  });
  const relay = await openRelay(cloud.origin, folder);
  const straight = straightConfig(example, folder);
  const bytes = join(folder, 'bytes');
  // Random bytes do not shrink if something on the way compresses them. The one file serves both
  // directions, as the example server runs on this computer and can read the same path.
  writeFileSync(bytes, randomBytes(MEGABYTES * 1024 * 1024));

  const compare = (runs: number, command: string, input?: string) =>
    ratioOf(
      () => timed(() => ssh(relay.config, { folder, command, input })),
      () => timed(() => ssh(straight, { folder, command, input })),
      runs,
    );
  try {
    // Each `await` ends before the next entry is built, so the three comparisons do not slow one
    // another.
    return [
      {
        name: `${MEGABYTES} MB to a website’s server, against a direct ssh`,
        ratio: await compare(TRANSFERS, 'cat > /dev/null', bytes),
        limit: 1.3,
      },
      {
        name: `${MEGABYTES} MB from a website’s server, against a direct ssh`,
        ratio: await compare(TRANSFERS, `cat '${bytes}'`),
        limit: 2.5,
      },
      {
        name: `${COMMANDS} short commands in a row, against a direct ssh`,
        ratio: await compare(COMMANDS, 'true'),
        limit: 0.8,
      },
    ];
  } finally {
    // The relay closes before the cloud it leads through, and the folder goes last, as it holds
    // the key, the configurations and the server's files.
    relay.close();
    await cloud.stop();
    await example.close();
    rmSync(folder, { recursive: true });
  }
}

async function openRelay(origin: string, cwd: string) {
  const cookie = await signInCookie(origin, EXAMPLE_ACCOUNT);
  const call = createCloudCall({
    apiOrigin: origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  type Named = { id: string; name: string };
  const { workspaces } = (await call('/api/workspaces')) as { workspaces: Named[] };
  const orgId = workspaces[0]?.id ?? '';
  const workspace = `/api/workspaces/${orgId}`;
  const { sites } = (await call(`${workspace}/snapshot`)) as { sites: Named[] };
  const site = sites.find(({ name }) => name === 'Harbor Bakery')?.id;
  // The access must be asked for first: its `id` is what the relay is opened with.
  const access = await call(`${workspace}/sites/${site}/terminal-access`, 'POST', {});
  return startNativeSsh({
    cwd,
    accessId: (access as { id: string }).id,
    orgId,
    person: signedInAt(origin, cookie).session,
    signal: new AbortController().signal,
    localSsh: { identity: 'agent', temporaryRoot: () => '/tmp' },
  });
}

const HOST = 'server1.studio.example';

function straightConfig({ servers, names }: ExampleServers, folder: string) {
  const key = join(folder, 'key');
  // `ssh` refuses a private key that other users can read.
  writeFileSync(key, servers[HOST]?.privateKey ?? '', { mode: 0o600 });
  const [hostname, port] = names[`${HOST}:22`]?.split(':') ?? [];
  const config = join(folder, 'straight');
  // The example server's key is accepted without a question, which nobody could answer here, and
  // is not kept. `IdentityAgent none` leaves the keys of the person's own agent out.
  const directives = [
    'Host trellane-site',
    `HostName ${hostname}`,
    `Port ${port}`,
    `IdentityFile "${key}"`,
    'IdentityAgent none',
    'StrictHostKeyChecking no',
    'UserKnownHostsFile /dev/null',
    'LogLevel ERROR',
  ];
  writeFileSync(config, directives.join('\n'));
  return config;
}

interface Command {
  folder: string;
  command: string;
  /**
   * The path of a file, not the text itself; without one the command reads `/dev/null`.
   */
  input?: string | undefined;
}

/** Runs it as a program that the app has started in the folder. */
async function ssh(config: string, { folder, command, input = '/dev/null' }: Command) {
  // The child reads from this descriptor itself, so the 200 MB do not pass through this process
  // and slow the measurement.
  const file = await open(input);
  const child = spawn('ssh', ['-F', config, 'trellane-site', command], {
    stdio: [file.fd, 'ignore', 'inherit'],
    env: { ...process.env, ...workplaceEnvironment(folder) },
  });
  // A child ended by a signal has the code `null`, which also counts as a failure below. If `ssh`
  // cannot be started at all, `once` rejects.
  const [code] = await once(child, 'exit');
  await file.close();
  if (code !== 0) throw new Error(`The command “${command}” ended with ${code}.`);
}
