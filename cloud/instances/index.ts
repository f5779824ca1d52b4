import { createHmac, randomUUID, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { sql } from 'kysely';
import pg from 'pg';
import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';
import type { Database } from '../database/index.ts';

const HEARTBEAT = 10_000;
/** An instance that was silent since then has ended. Machines' own clocks may differ. */
const LONG_AGO = sql<Date>`now() - interval '35 seconds'`;
/** So long another instance may take to accept a connection. */
const PATIENCE = 3000;
/** So long the way to the database may be lost before anybody has to go elsewhere. */
const GAP = 3000;
const CHANNEL = 'trellane_news';
const PROOF = 'x-trellane-instance';

/** Replies that are over: one of them, all of a person in a conversation, or all that it has. */
const endedReplies = z.object({
  chatId: z.string(),
  userId: z.string().optional(),
  /** The message that the one reply answers. */
  incidentId: z.string().optional(),
});
export type EndedReplies = z.infer<typeof endedReplies>;

/** What ends an access or a reply, told to every instance at once. */
const news = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('access') }),
  z.object({ kind: z.literal('replies'), ended: endedReplies }),
  z.object({ kind: z.enum(['run', 'left', 'stop']), id: z.string() }),
]);
export type News = z.infer<typeof news>;
const heardNews = z.intersection(news, z.object({ from: z.string() }));

interface Options {
  database: Database;
  /** Of the database server that the instances share. */
  databaseAddress: string;
  /** Known to all instances, and to nobody else. */
  secret: string;
  /** Where the others reach this one: a host and a port of a network that only they are in. */
  listen: { host: string; port: number };
  onNews: (news: News) => void;
  onUpgrade: (request: IncomingMessage, socket: Duplex, head: Buffer) => void;
}

export async function joinInstances(options: Options): Promise<Instances> {
  const instances = new Instances(options);
  await instances.join();
  return instances;
}

/**
 * This instance among the others on one database. What a person's desktop has open at another one is handed through, so
 * no proxy has to know where a command runs.
 */
export class Instances {
  readonly id = randomUUID();
  readonly #options: Options;
  readonly #peers: Server;
  #listener: pg.Client | undefined;
  #heartbeat: NodeJS.Timeout | undefined;
  #closed = false;
  /** Since when the database does not answer. */
  #lostAt: number | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#peers = createServer((_, response) => response.writeHead(404).end());
    this.#peers.on('upgrade', (request, socket, head) => {
      if (this.#isProven(request)) return options.onUpgrade(request, socket, head);
      socket.on('error', () => {}).end('HTTP/1.1 403 Forbidden\r\n\r\n');
    });
  }

  async join() {
    const { database, listen } = this.#options;
    await new Promise<void>((resolve, reject) => {
      this.#peers.once('error', reject);
      this.#peers.listen(listen.port, listen.host, resolve);
    });
    const { port } = this.#peers.address() as AddressInfo;
    const address = `${listen.host}:${port}`;
    const beat = async () => {
      const state = { seen_at: sql<Date>`now()` };
      await database
        .insertInto('service_instances')
        .values({ id: this.id, address, ...state })
        .onConflict((conflict) => conflict.column('id').doUpdateSet(state))
        .execute();
      await database.deleteFrom('service_instances').where('seen_at', '<', LONG_AGO).execute();
    };
    // An instance that was killed, and that this one takes the place of.
    await database.deleteFrom('service_instances').where('address', '=', address).execute();
    await beat();
    await this.#listen();
    // Whoever can't reach the database for a while joins again with the first beat that succeeds.
    this.#heartbeat = setInterval(() => {
      void beat().catch(() => {});
      this.#checkListener();
    }, HEARTBEAT).unref();
  }

  /** Whether this instance has been without its database for some seconds. */
  get isCutOff(): boolean {
    return this.#lostAt !== undefined && Date.now() - this.#lostAt > GAP;
  }

  /** Tells all others; this one has heard of it already. */
  tell(told: News) {
    const text = JSON.stringify({ ...told, from: this.id });
    void sql`select pg_notify(${CHANNEL}, ${text})`.execute(this.#options.database).catch(() => {});
  }

  /** The other instances that are there now. */
  async others(): Promise<string[]> {
    return (await this.#living()).map(({ id }) => id);
  }

  #living() {
    return this.#options.database
      .selectFrom('service_instances')
      .select(['id', 'address'])
      .where('id', '!=', this.id)
      .where('seen_at', '>', LONG_AGO)
      .orderBy('seen_at', 'desc')
      .execute();
  }

  /** Where a channel is open that isn't here. Nothing when it is nowhere any more. */
  async addressOf(channel: string): Promise<string | undefined> {
    const other = await this.#options.database
      .selectFrom('ssh_channels')
      .innerJoin('service_instances', 'service_instances.id', 'instance_id')
      .select('address')
      .where('ssh_channels.id', '=', channel)
      .where('service_instances.id', '!=', this.id)
      .where('seen_at', '>', LONG_AGO)
      .executeTakeFirst();
    return other?.address;
  }

  /** Of another instance that goes on when this one ends. */
  async addressOfAny(): Promise<string | undefined> {
    return (await this.#living())[0]?.address;
  }

  /** Hands a desktop's connection through to the instance that has its channel. */
  handThrough(address: string, request: IncomingMessage, socket: Duplex, head: Buffer) {
    const [host, port] = address.split(':');
    const other = connect({ host, port: Number(port), timeout: PATIENCE });
    // A machine without power refuses nothing.
    other.once('timeout', () => other.destroy(new Error('It does not answer.')));
    other.once('connect', () => {
      other.setTimeout(0);
      const lines = [`GET ${request.url} HTTP/1.1`];
      for (let at = 0; at < request.rawHeaders.length; at += 2)
        lines.push(`${request.rawHeaders[at]}: ${request.rawHeaders[at + 1]}`);
      lines.push(`${PROOF}: ${this.#proofFor(request.url)}`, '', '');
      other.write(lines.join('\r\n'));
      other.write(head);
      socket.pipe(other).pipe(socket);
    });
    // The desktop comes back, and then reads what has become of its command.
    other.on('error', (error) => {
      console.error(`Connection to the instance at ${address}:`, error.message);
      socket.destroy();
    });
    socket.once('error', () => other.destroy());
    socket.once('close', () => other.destroy());
    other.once('close', () => socket.destroy());
  }

  async close() {
    this.#closed = true;
    clearInterval(this.#heartbeat);
    this.#peers.close();
    this.#peers.closeAllConnections();
    await this.#listener?.end().catch(() => {});
    await this.#options.database
      .deleteFrom('service_instances')
      .where('id', '=', this.id)
      .execute()
      .catch(() => {});
  }

  /** A connection can break without a word. The one that takes its place begins when this one has ended. */
  #checkListener() {
    const listener = this.#listener;
    listener?.query('select 1').catch(() => listener.end());
  }

  async #listen() {
    const listener = new pg.Client({
      connectionString: this.#options.databaseAddress,
      connectionTimeoutMillis: HEARTBEAT,
      query_timeout: HEARTBEAT / 2,
    });
    listener.on('notification', ({ payload }) => {
      const heard = heardNews.safeParse(parsedJson(payload ?? '')).data;
      if (heard && heard.from !== this.id) this.#options.onNews(heard);
    });
    let isLost = false;
    const again = () => {
      if (isLost || this.#closed) return;
      isLost = true;
      this.#lostAt ??= Date.now();
      const missed = () => this.#options.onNews({ kind: 'access' });
      setTimeout(() => void this.#listen().then(missed, () => {}), 1000).unref();
    };
    listener.on('error', again);
    listener.on('end', again);
    try {
      await listener.connect();
      await listener.query(`listen ${CHANNEL}`);
      this.#listener = listener;
      this.#lostAt = undefined;
    } catch (error) {
      again();
      throw error;
    }
  }

  #proofFor = (path = '') =>
    createHmac('sha256', this.#options.secret).update(`instance ${path}`).digest('hex');

  #isProven({ headers, url }: IncomingMessage): boolean {
    const given = Buffer.from(`${headers[PROOF] ?? ''}`);
    const wanted = Buffer.from(this.#proofFor(url));
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }
}
