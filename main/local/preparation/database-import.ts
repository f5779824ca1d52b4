/*
 * Creates a database and an account of the same name, feeds the backup's SQL into it, checks the
 * tables and records the result. The variable for the stage moves ahead of each step, so that the
 * handler at the end knows how far the import came. Before "create" a failure takes its records
 * away and the next attempt starts from nothing; from "create" on the records stay and a failure
 * is written beside them. The administrator's account creates the database and changes server
 * settings, and the new account does the rest. Cancelling throws, while other failures inside
 * these stages become a sentence for the agent.
 */
import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { importable } from '../../copies/database/index.ts';
import { type SiteCopyReceipt, verifySiteCopyReceipt } from '../../copies/jobs/index.ts';
import { LOCAL_QUERIES } from '../app/index.ts';
import { codePart, DatabaseCommandError, databaseCommand } from './database-command.ts';
import type { DatabaseIntent, DatabasePlaces, ImportFailure } from './database-records.ts';
import { checkTables, listTables, tablePrefix, UnsupportedBackup } from './database-tables.ts';
import { checkLeave } from './leave.ts';
import { newFile } from './new-file.ts';
import { patiently } from './patience.ts';
import { openPlain } from './plain-file.ts';
import { ownFolder, type RuntimeStep } from './step.ts';

/**
 * Granted on the new database alone, so an export that tries to create or enter another one is
 * refused by the server.
 */
const RIGHTS =
  'SELECT, INSERT, UPDATE, DELETE, CREATE, DROP, ALTER, INDEX, LOCK TABLES, CREATE VIEW, SHOW VIEW, TRIGGER, CREATE ROUTINE, ALTER ROUTINE, EXECUTE, EVENT, REFERENCES, CREATE TEMPORARY TABLES';

const ANOTHER_BACKUP =
  'Once that is mended on the live website, refresh the backup. It takes another copy, which local-create makes in a new workflow setup with localCopy "new".';

interface Order {
  copy: SiteCopyReceipt;
  identity: DatabaseIntent['identity'];
}

/** Imports a verified copy into a new database. Answers the number of its tables, or what the agent is told of a failure. */
export async function importDatabase(
  admitted: RuntimeStep,
  places: DatabasePlaces,
  { copy, identity }: Order,
): Promise<number | string> {
  const { runtime, signal } = admitted;
  await ownFolder(places.folder, 'The import destination is linked.');
  // Twelve bytes make 24 hexadecimal digits, as the intent's pattern demands. With the eight
  // letters before them that is 32 characters, the most that MySQL allows for the name of an
  // account.
  const database = `trellane${randomBytes(12).toString('hex')}`;
  const password = randomBytes(32).toString('hex');
  // Written before the server is asked for anything, so a crash after this can't leave a database
  // whose name nobody knows.
  await newFile(places.intent, JSON.stringify({ identity, database } satisfies DatabaseIntent));
  let stage: ImportFailure['stage'] = 'credentials';
  try {
    await writePrivate(places.admin, await administrator(admitted));
    await writePrivate(places.client, `[client]\nuser=${database}\npassword=${password}\n`);
    await checkLeave(admitted);
    const step = { ...admitted, admit: patiently(admitted.admit) };

    stage = 'create';
    // Name and password consist of letters and digits alone, so they need no escaping inside the
    // quotes.
    const create = [
      `CREATE DATABASE \`${database}\` CHARACTER SET utf8mb4;`,
      `CREATE USER '${database}'@'localhost' IDENTIFIED BY '${password}';`,
      `GRANT ${RIGHTS} ON \`${database}\`.* TO '${database}'@'localhost';\n`,
    ].join('\n');
    await databaseCommand({ runtime, optionFile: places.admin, input: create }, step);
    await allowImport(step, places);

    stage = 'import';
    // Nothing is opened yet: the generator begins when the client takes its first piece, so an
    // unreadable file counts as a failure of the import stage.
    const input = exportOf(join(copy.backupDirectory, copy.database.path));
    await databaseCommand({ runtime, optionFile: places.client, database, input }, step);

    stage = 'tables';
    const tableNames = await listTables(step, places.client, database);
    const prefix = tablePrefix(tableNames);

    stage = 'check';
    await checkTables(step, places.client, database, tableNames);
    // The import has read the backup since it was last verified, so a copy that changed in the
    // meantime fails here and gets no record of completion.
    await verifySiteCopyReceipt(copy, signal);
    await checkLeave(step);
    const tables = tableNames.length;
    // Comes last, so this record exists only for an import that passed every stage.
    await newFile(places.complete, JSON.stringify({ tables, tableNames, prefix }));
    return tables;
  } catch (error) {
    if (stage === 'credentials') {
      // In this order: without the intent the next attempt begins anew, and then nothing may stand in its way.
      await rm(places.client, { force: true });
      await rm(places.intent);
      signal.throwIfAborted();
      return 'Local database credentials or access could not be verified. No database was created. Retry local-prepare-database after checking Local and the connection.';
    }
    // A cancelled import leaves its intent but no record of failure, because this throws first.
    signal.throwIfAborted();
    const code = error instanceof DatabaseCommandError ? error.code : undefined;
    // An undefined code is dropped by JSON.stringify, which suits the optional field of the
    // record.
    await newFile(places.failure, JSON.stringify({ stage, code } satisfies ImportFailure));
    const reason = error instanceof UnsupportedBackup ? ` ${error.message} ${ANOTHER_BACKUP}` : '';
    return `Local database preparation stopped at ${stage}${codePart(code)}. The separate import, existing Local site and verified backup are preserved. Use local-retry-database with the current setup revision for a fresh separate import after resolving this stage; the unfinished database is retained and SQL will not replay into it.${reason}`;
  } finally {
    await rm(places.admin, { force: true });
  }
}

/**
 * What a server has to be told before it takes every export. One that keeps a log of all changes, as MySQL does by itself,
 * lets only administrators make triggers until it trusts others. It serves this one website.
 */
const SETTINGS = ['max_allowed_packet = 1073741824', 'log_bin_trust_function_creators = 1'];

/**
 * Has to run before the import connects: a MySQL session takes its packet size from the global
 * value when it opens. A refusal by the server is passed over, but a time limit or lost leave
 * still ends the import.
 */
async function allowImport({ runtime, ...leave }: RuntimeStep, { admin }: DatabasePlaces) {
  const input = SETTINGS.map((setting) => `SET GLOBAL ${setting};\n`).join('');
  await databaseCommand({ runtime, optionFile: admin, input }, leave).catch((error) => {
    // Then the import fails with the server's own reason.
    if (!(error instanceof DatabaseCommandError)) throw error;
  });
}

/**
 * The mode counts only for a file that is being created, and "wx" fails on one that exists, so no
 * password lands in a file with wider permissions.
 */
const writePrivate = (file: string, text: string) =>
  writeFile(file, text, { flag: 'wx', mode: 0o600 });

const account = z.object({
  data: z.object({
    site: z.object({
      id: z.string(),
      mysql: z.object({ user: z.string().min(1).max(100), password: z.string().max(1024) }),
    }),
  }),
});

/** The options of the account with which Local administers the website's database server. */
async function administrator({ provider, site }: RuntimeStep): Promise<string> {
  const answer = await provider({
    query: LOCAL_QUERIES.databaseAccount,
    variables: { id: site.id },
  });
  const { id, mysql } = account.parse(answer).data.site;
  // Quotes and backslashes would otherwise end or change the value in the option file: a"b\c is
  // written as "a\"b\\c".
  const quoted = (value: string) => `"${value.replace(/["\\]/g, '\\$&')}"`;
  // A line break would end the value and let the rest be read as another option, which quoting
  // doesn't prevent.
  if (id !== site.id || /[\r\n\0]/.test(mysql.user + mysql.password))
    throw new Error('Unsupported provider database credentials.');
  return `[client]\nuser=${quoted(mysql.user)}\npassword=${quoted(mysql.password)}\n`;
}

async function* exportOf(path: string): AsyncGenerator<Uint8Array> {
  // Without this mode MySQL replaces a 0 in an AUTO_INCREMENT column with the next number. It
  // shares the client's session with the export that follows.
  yield Buffer.from("SET SESSION sql_mode='NO_AUTO_VALUE_ON_ZERO';\n");
  const file = await openPlain(path);
  try {
    if (!(await file.stat()).isFile()) throw new Error('The backup SQL is not a regular file.');
    // The stream leaves the handle open, so that it is closed in one place, also when the client
    // stops reading early.
    yield* importable(file.createReadStream({ autoClose: false }));
  } finally {
    await file.close();
  }
}
