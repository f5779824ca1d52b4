import { execFileSync } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import pg from 'pg';
import {
  type AnswerOf,
  type attemptRequests,
  type CloudRequest,
  chatRequests,
  filled,
  type InputOf,
  type PermissionQuestion,
  SIGN_IN_PATHS,
  type User,
} from '../shared/cloud/index.ts';
import type { Mail } from './base/mail.ts';
import { type DatabasePlace, dumpedTemplate, lockFolder } from './database/index.ts';
import { type Cloud, type CloudOptions, startCloud } from './service.ts';
import { startTestProxy } from './test-proxy.ts';

export const PASSWORD = 'correct horse battery';

export interface TestCloud extends Cloud {
  /** Every mail that was sent. */
  mails: Mail[];
  /** The link in the newest of them. */
  mailedLink(): string;
  /** A new account, signed in. */
  person(email: string): Promise<Person>;
  /** Gives somebody full access to this website alone, which has a login of its own for that. */
  share(site: { org: string; site: string }, person: Person): Promise<void>;
  /** Another one, in the team, who works on this website alone. */
  editorOf(site: { org: string; site: string }, email: string): Promise<Person>;
  /** Nobody, or whoever a cookie belongs to. */
  caller(cookie?: string): Caller;
}

export interface Caller {
  cookie: string;
  /** The answer of a request that succeeds, in the form that its row promises. */
  ask<Row extends CloudRequest>(row: Row, input: InputOf<Row>): Promise<AnswerOf<Row>>;
  /** The status and sentence of any answer, and what the person has to allow first. */
  send<Row extends CloudRequest>(
    row: Row,
    input: InputOf<Row>,
  ): Promise<{ status: number; error?: string; code?: string; questions?: PermissionQuestion[] }>;
}

export type Person = Caller & { user: User };

/**
 * The whole service on a database of its own: embedded, or on the server of DATABASE_URL. There, TRELLANE_TEST_INSTANCES
 * makes it several instances behind a proxy.
 */
export async function startTestCloud(options: Partial<CloudOptions> = {}): Promise<TestCloud> {
  const mails: Mail[] = [];
  const { place, drop } = await freshDatabase(process.env.DATABASE_URL);
  const cloud = await startInstances({
    database: place,
    port: 0,
    webFolder: join(tmpdir(), 'no-web-build'),
    extensionFolder: join(tmpdir(), 'no-extension'),
    dataFolder: mkdtempSync(join(tmpdir(), 'data-')),
    updateFolder: mkdtempSync(join(tmpdir(), 'updates-')),
    gitFolder: mkdtempSync(join(tmpdir(), 'repositories-')),
    gitHubFolder: mkdtempSync(join(tmpdir(), 'github-')),
    exportFolder: mkdtempSync(join(tmpdir(), 'exports-')),
    keyFile: join(mkdtempSync(join(tmpdir(), 'keys-')), 'key'),
    // Where the servers of tests are.
    privateAddresses: ['127.0.0.0/8', '::1'],
    deliver: async (mail) => {
      mails.push(mail);
      return 'sent';
    },
    ...options,
  });

  const caller = (cookie?: string) => callerAt(cloud.origin, cookie);
  async function person(email: string): Promise<Person> {
    const name = email.replace(/@.*/, '');
    const account = await cloud.signIn.createAccount({ email, password: PASSWORD, name });
    return { ...caller(cookieOf(account)), user: account.user };
  }

  async function share({ org, site: site_id }: { org: string; site: string }, { user }: Person) {
    const { database } = cloud;
    await database
      .insertInto('resource_grants')
      .values({ workspace_id: org, user_id: user.id, site_id, access: 'operate' })
      .execute();
    await database
      .insertInto('website_keys')
      .values({ site_id, state: 'verified' })
      .onConflict((known) => known.column('site_id').doNothing())
      .execute();
  }

  return {
    ...cloud,
    mails,
    mailedLink: () => /http\S+/.exec(mails.at(-1)?.text ?? '')?.[0] ?? '',
    caller,
    person,
    share,
    async editorOf(site, email) {
      const editor = await person(email);
      await cloud.database
        .insertInto('members')
        .values({ workspace_id: site.org, user_id: editor.user.id, role: 'editor' })
        .execute();
      await share(site, editor);
      return editor;
    },
    async close() {
      await cloud.close();
      await drop();
    },
  };
}

/** Nobody, or whoever a cookie belongs to, at the address of a service. */
export function callerAt(origin: string, cookie = ''): Caller {
  const fetched = <Row extends CloudRequest>(row: Row, input: InputOf<Row>) => {
    const { method, path, body } = filled(row, input);
    return fetch(origin + path, {
      method,
      headers: {
        cookie,
        ...(body !== undefined && { 'Content-Type': 'application/json' }),
      },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
  };
  return {
    cookie,
    async ask(row, input) {
      const response = await fetched(row, input);
      const answer = await response.json();
      if (!response.ok) throw new Error(`${response.status}: ${answer.error}`);
      return row.answer.parse(answer) as AnswerOf<typeof row>;
    },
    async send(row, input) {
      const response = await fetched(row, input);
      return { status: response.status, ...(await response.json()) };
    },
  };
}

/** Has somebody write into a conversation, so that an agent answers them. Answers the id of their message. */
export async function say(person: Caller, place: { org: string; chat: string }, content = 'Go on') {
  const words = { role: 'user', content, provider: null, status: 'complete' } as const;
  return (
    await person.ask(chatRequests.saveMessage, { ...place, body: { id: randomUUID(), ...words } })
  ).id;
}

/** Names a reply that nobody looks at more closely. */
export const anyReply = () => ({ incidentId: randomUUID(), startId: randomUUID() });

type Claim = InputOf<typeof attemptRequests.claim>['body'];

/** A computer as it asks for work. Where nothing else is said, it can do all of it, in one start of its app. */
export function desktop(own: Partial<Claim> = {}): Claim {
  const { deviceId = randomUUID() } = own;
  return {
    deviceId,
    startId: deviceId,
    deviceName: 'Laptop',
    appVersion: '0.1.0',
    capabilities: ['agent-source'],
    keepsCopies: true,
    models: {},
    limits: {},
    modelLimits: {},
    ended: {},
    ...own,
  };
}

async function startInstances(options: CloudOptions): Promise<Cloud> {
  const count = Number(process.env.TRELLANE_TEST_INSTANCES || 1);
  if (count === 1 || options.database.kind !== 'server') return startCloud(options);
  const ports: number[] = [];
  const proxy = await startTestProxy(options.port, () => ports);
  const origin = options.origin ?? `http://localhost:${proxy.port}`;
  const instances: Cloud[] = [];
  for (let instance = 0; instance < count; instance++) {
    // The first one fills the database for all.
    const prepare = instance ? undefined : options.prepare;
    const cloud = await startCloud({ ...options, prepare, origin, port: 0 });
    instances.push(cloud);
    ports.push(cloud.port);
  }
  return {
    ...(instances[0] as Cloud),
    async close() {
      proxy.close();
      await Promise.all(instances.map((instance) => instance.close()));
    },
  };
}

export async function signInCookie(origin: string, email: string, password = PASSWORD) {
  const response = await fetch(origin + SIGN_IN_PATHS.signIn, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, password }),
  });
  if (!response.ok) throw new Error(`Sign-in failed: ${await response.text()}`);
  return cookieOf(response);
}

/** What a browser sends back after an answer. */
export const cookieOf = ({ headers }: { headers: Headers }) =>
  headers
    .getSetCookie()
    .map((cookie) => cookie.split(';')[0])
    .join('; ');

/** A database that nobody else uses; `drop` removes it. */
export async function freshDatabase(
  server: string | undefined,
): Promise<{ place: DatabasePlace; drop: () => Promise<void> }> {
  if (!server)
    return { place: { kind: 'memory', template: await template() }, drop: async () => {} };
  const name = `trellane_test_${randomBytes(6).toString('hex')}`;
  const administrate = async (statement: string) => {
    const client = new pg.Client(server);
    await client.connect();
    await client.query(statement);
    await client.end();
  };
  await administrate(`create database ${name}`);
  const address = new URL(server);
  address.pathname = `/${name}`;
  return {
    place: { kind: 'server', address: address.href },
    drop: () => administrate(`drop database ${name} with (force)`),
  };
}

/** A service's data folder whose database has all tables, and nothing in them. */
export async function freshDataFolder(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'data-'));
  const database = join(folder, 'database');
  mkdirSync(database, { mode: 0o700 });
  execFileSync('tar', ['-xf', await templateFile(), '-C', database], { stdio: 'ignore' });
  return folder;
}

async function template(): Promise<Blob> {
  const { buffer } = readFileSync(await templateFile());
  // By itself, a blob copies its content twice, in small pieces.
  return Object.assign(new Blob(), { arrayBuffer: async () => buffer });
}

/** Made once for all test files of a run, which share a folder. Those that start together wait for the first. */
async function templateFile(): Promise<string> {
  const file = join(process.env.TRELLANE_TEMPLATE_FOLDER ?? tmpdir(), 'cloud-template.tar');
  while (!existsSync(file)) {
    const release = takeTurn(`${file}.turn`);
    if (release) await makeTemplate(file).finally(release);
    else await pause(50);
  }
  return file;
}

function takeTurn(folder: string) {
  try {
    return lockFolder(folder);
  } catch {
    return undefined;
  }
}

async function makeTemplate(file: string) {
  const own = `${file}.${process.pid}`;
  writeFileSync(own, Buffer.from(await (await dumpedTemplate()).arrayBuffer()));
  renameSync(own, file);
}
