import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import howItStands from '../../shared/on-servers/way-back/how-it-stands.sh?raw';
import type { Secrets } from '../base/secrets.ts';
import { type Database, isSamePlace, type Row, type SiteId } from '../database/index.ts';
import { type ServerPlace, serverOf, sharedServerOf } from './place.ts';
import type { CommandResult, ShortCommand } from './short-command.ts';

/** The website is open, or closed by somebody else, and nothing of the restore goes on. */
const OVER = ['back', 'before', 'shut', 'untouched'] as const;
/** Visitors don't get it: while the restore is at it, or what that has left half done is put back, or could not be. */
const CLOSED = ['underWay', 'puttingBack', 'closed', 'full'] as const;
type WebsiteState = (typeof OVER)[number] | (typeof CLOSED)[number];
/** What a login says in whose home the restore has left nothing. */
const UNKNOWING = ['shut', 'untouched'] as const;

const isOneOf = <Word extends string>(words: readonly Word[], word: string): word is Word =>
  words.some((one) => one === word);

/** The commands that bring websites back from their backups, each until its website is open again, however it ended. */
export const restores = (database: Database) =>
  database
    .selectFrom('server_commands')
    .where('brings_back', '=', true)
    // One by the login of a hosting has no website yet.
    .where('server_commands.site_id', 'is not', null)
    .where(({ or, eb }) =>
      or([
        eb('server_commands.ended_at', 'is', null),
        eb('website_state', 'is', null),
        eb('website_state', 'not in', OVER),
      ]),
    );

/** Those of one website. */
export const restoring = (database: Database, siteId: SiteId) =>
  restores(database)
    .select('server_commands.id')
    .where(isSamePlace(sql.ref('server_commands.site_id'), siteId))
    .limit(1);

/** Those that keep their websites closed at this moment. */
export const closing = (database: Database) =>
  restores(database).where('website_state', 'in', CLOSED);

type Restore = Pick<
  Row<'server_commands'>,
  'id' | 'site_id' | 'ended_at' | 'is_lost' | 'website_state'
>;

/** Whether one may have changed the website since then. What was read of it meanwhile can be a mixture. */
export const restoredSince = async (
  database: Database,
  siteId: string,
  since: Date,
): Promise<boolean> =>
  (await database
    .selectFrom('server_commands')
    .select('id')
    .where('brings_back', '=', true)
    .where(isSamePlace(sql.ref('server_commands.site_id'), siteId))
    .where('website_state', 'is distinct from', 'untouched')
    .where(({ or, eb }) =>
      or([
        eb('id', 'in', restores(database).select('server_commands.id')),
        eb(sql`greatest(ended_at, looked_at)`, '>', since),
      ]),
    )
    .limit(1)
    .executeTakeFirst()) !== undefined;

/** Those that have brought back the website itself from its own backup, or a part of it. */
export const broughtBackInPart = (database: Database) =>
  database
    .selectFrom('server_commands')
    .where('backup_at', 'is not', null)
    .where('website_state', '=', 'back');

export const broughtBack = (database: Database) =>
  broughtBackInPart(database).where('brings_part', '=', false);

interface Options {
  database: Database;
  secrets: Secrets;
  run: (server: ServerPlace, command: ShortCommand) => Promise<CommandResult>;
}

const LOOK = 5000;
/** So long a server may take to answer, and to put a website back before it says that this goes on. */
const PATIENCE = 45_000;

/**
 * Asks the servers of websites that are brought back how those stand, once for everybody, until they are open again. What was
 * cut off halfway is put back by that, also after the server was started anew.
 */
export function followedRestores({ database, secrets, run }: Options) {
  const parts = { database, secrets };
  const closed = new AbortController();
  let isFollowing = false;
  let waiting = new AbortController();

  /** Another instance of the service may have asked a moment ago. */
  const due = () =>
    database
      .updateTable('server_commands')
      .set({ looked_at: new Date() })
      .where('id', 'in', restores(database).select('server_commands.id'))
      .where(({ or, eb }) =>
        or([eb('looked_at', 'is', null), eb('looked_at', '<', new Date(Date.now() - LOOK * 0.9))]),
      )
      .returning(['id', 'site_id', 'ended_at', 'is_lost', 'website_state'])
      .execute();

  const ask = async (server: ServerPlace, id: string) => {
    const signal = AbortSignal.any([AbortSignal.timeout(PATIENCE), closed.signal]);
    const command = `bash -s ${id} <<"END"\n${howItStands}\nEND`;
    return (await run(server, { command, signal })).stdout.trim();
  };

  async function look(restore: Restore) {
    const { id, site_id, ended_at, is_lost, website_state } = restore;
    if (!site_id) return;
    const shared = await sharedServerOf(parts, site_id, { evenDisabled: true });
    const server = (await serverOf(parts, site_id)) ?? shared;
    if (!server || !shared) return;
    const save = (state: string | null) =>
      database
        .updateTable('server_commands')
        .set({ website_state: state })
        .where('id', '=', id)
        .where('ended_at', 'is not distinct from', ended_at)
        .execute();
    // Whose server is away, or busy with putting it back, is as closed as it was.
    const isCutOff = (ended_at || is_lost) && (website_state ?? 'underWay') === 'underWay';
    const unheard = isCutOff ? 'puttingBack' : website_state;
    const telling = setTimeout(() => void save(unheard).catch(() => {}), 1000);
    const said = await ask(server, id)
      // The website may have got a login of its own since, in whose home nothing is known of the restore.
      .then((answer) => (server.isOwn && isOneOf(UNKNOWING, answer) ? ask(shared, id) : answer))
      .catch(() => '');
    clearTimeout(telling);
    await save(said ? stateOf(said, ended_at !== null) : unheard);
  }

  async function follow() {
    while (!closed.signal.aborted) {
      waiting = new AbortController();
      const left = await restores(database).select('server_commands.id').executeTakeFirst();
      if (!left) return;
      const signal = AbortSignal.any([waiting.signal, closed.signal]);
      const wait = (time: number) => pause(time, undefined, { ref: false, signal });
      // One that does not answer is asked again.
      const looks = Promise.all((await due()).map((restore) => look(restore).catch(() => {})));
      // A busy server takes its time: whatever ends meanwhile is looked at beside that.
      await Promise.race([looks.then(() => wait(LOOK)), wait(PATIENCE + LOOK)]).catch(() => {});
    }
  }

  return {
    /** Begins where there is something to follow; while it does already, it looks at once. */
    follow() {
      waiting.abort();
      if (isFollowing) return;
      isFollowing = true;
      void follow()
        .catch((error) => console.error('Restores of websites:', error))
        .finally(() => {
          isFollowing = false;
        });
    },

    /** Asks at once, for a person who waits for it. */
    async look(siteId: string) {
      const found = await restores(database)
        .select(['id', 'site_id', 'ended_at', 'is_lost', 'website_state'])
        .where(isSamePlace(sql.ref('server_commands.site_id'), siteId))
        .execute();
      await Promise.all(found.map(look));
    },

    close: () => closed.abort(),
  };
}

/** Nothing where the website is as open as before, while its restore still runs. */
function stateOf(said: string, hasEnded: boolean): WebsiteState | null {
  if (hasEnded && (said === 'underWay' || said === 'open')) return 'puttingBack';
  if (isOneOf(CLOSED, said)) return said;
  return hasEnded && isOneOf(OVER, said) ? said : null;
}
