import { setTimeout as pause } from 'node:timers/promises';
import type { Secrets } from '../base/secrets.ts';
import type { Database } from '../database/index.ts';
import { LONGEST_ALONE } from './channel.ts';
import { graceOf, lookCommand, signalCommand } from './commands.ts';
import { type ServerPlace, serverAt, sharedServerOf } from './place.ts';
import type { CommandResult, ShortCommand } from './short-command.ts';

interface Options {
  database: Database;
  secrets: Secrets;
  run: (server: ServerPlace, command: ShortCommand) => Promise<CommandResult>;
  /** One has come to its end. */
  ended: () => void;
  /** This instance of the service, and the commands by which it stands. */
  own: () => { instanceId: string | null; commands: readonly string[] };
}

const LOOK = 5000;
const PATIENCE = 20_000;

/**
 * Commands that ran while the connection to their server broke, or the instance of the service ended. They may go on,
 * which only their server knows, so it is asked until they have come to their end.
 */
export function lostCommands({ database, secrets, run, ended, own }: Options) {
  const start = new Date();
  let isFollowing = false;
  const closing = new AbortController();

  const lost = () => {
    const { instanceId, commands } = own();
    return database
      .updateTable('server_commands')
      .where('ended_at', 'is', null)
      .where(({ eb, and, or, not, exists, selectFrom }) =>
        or([
          eb('is_lost', '=', true),
          // Its end could not be written.
          and([
            eb('instance_id', 'is not distinct from', instanceId),
            ...(commands.length ? [eb('id', 'not in', commands)] : []),
          ]),
          // A service that runs alone has no name.
          and([eb('instance_id', 'is', null), eb('begun_at', '<', start)]),
          and([
            eb('instance_id', 'is not', null),
            not(
              exists(
                selectFrom('service_instances')
                  .select('service_instances.id')
                  .whereRef('service_instances.id', '=', 'instance_id'),
              ),
            ),
          ]),
        ]),
      );
  };
  /** Nobody stands by them any more. */
  const found = () =>
    lost()
      .set(({ fn, val }) => ({ left_at: fn.coalesce('left_at', val(new Date())) }))
      .returning(['id', 'site_id', 'hosting_id', 'server_id', 'command', 'left_at'])
      .execute();
  type Lost = Awaited<ReturnType<typeof found>>[number];

  async function placeOf({ site_id, hosting_id: hostingId, server_id: serverId }: Lost) {
    const parts = { database, secrets };
    const server = site_id
      ? await sharedServerOf(parts, site_id, { evenDisabled: true })
      : hostingId && (await serverAt(parts, { hostingId, serverId }));
    return server ? { ...server, folder: '.' } : undefined;
  }

  async function ask(command: Lost, question: string) {
    const server = await placeOf(command);
    const signal = AbortSignal.timeout(PATIENCE);
    return server && (await run(server, { command: question, signal })).stdout.trim();
  }

  async function look(command: Lost) {
    const answer = await ask(command, lookCommand(command.id)).catch(() => {});
    const hangs = +(command.left_at ?? 0) < Date.now() - LONGEST_ALONE;
    if (answer !== 'ended' && !hangs) return;
    if (answer !== 'ended') await ask(command, signalCommand(command.id, 'KILL')).catch(() => {});
    await database
      .updateTable('server_commands')
      .set({ ended_at: new Date() })
      .where('id', '=', command.id)
      .where('ended_at', 'is', null)
      .execute();
    ended();
  }

  async function follow(commands: Lost[]) {
    for (let left = commands; left.length && !closing.signal.aborted; left = await found()) {
      await Promise.all(left.map(look));
      await pause(LOOK, undefined, { ref: false, signal: closing.signal });
    }
  }

  return {
    /** Answers when all of them are known; called again, it finds those of an instance that has ended since. */
    async find() {
      if (isFollowing) return;
      isFollowing = true;
      const stopped = () => {
        isFollowing = false;
      };
      const commands = await found().catch((error) => {
        stopped();
        throw error;
      });
      void follow(commands).then(stopped, stopped);
    },

    /** Asks those of them that are named to end, and after a while no longer asks. */
    async stop(ids: readonly string[]) {
      const named = (await found()).filter(({ id }) => ids.includes(id));
      for (const command of named) {
        void ask(command, signalCommand(command.id, 'HUP')).catch(() => {});
        const text = secrets.open(command.command ?? '') ?? '';
        const kill = () => void ask(command, signalCommand(command.id, 'KILL')).catch(() => {});
        setTimeout(kill, graceOf(text)).unref();
      }
    },

    close: () => closing.abort(),
  };
}
