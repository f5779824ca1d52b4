/*
 * Finds the database imported for a website and gathers what is needed to query it. The intent
 * record ties the database to a site and socket, the import record yields the table prefix, and
 * the option file holds the password. Both records are checked before the password is read, and
 * later queries go through the same option file and step.
 */
import { LocalPreparationError, type LocalSitePlace } from '../app/index.ts';
import { databaseCommand } from './database-command.ts';
import {
  databasePlaces,
  readDatabaseIntent,
  readImportRecord,
  socketArgument,
} from './database-records.ts';
import { tablePrefixes } from './database-tables.ts';
import { openPlain } from './plain-file.ts';
import type { RuntimeStep } from './step.ts';

const MOST_OPTIONS = 4096;

/** The database that was imported for a website, and the account that reaches it. */
export interface WebsiteDatabase {
  /** The copy from which it was imported. */
  jobId: string;
  /** Also the name of the account. */
  name: string;
  password: string;
  socket: string;
  prefix: string;
  /** Answers what a statement prints. */
  query(statement: string): Promise<string>;
}

export async function openWebsiteDatabase(step: RuntimeStep): Promise<WebsiteDatabase> {
  const { records, runtime, site } = step;
  const places = databasePlaces(records);
  const { identity, database } = await readDatabaseIntent(places);
  const { tableNames, prefix: recorded } = await readImportRecord(places);
  const socket = socketArgument(runtime);
  if (!isOf(site, socket, identity)) throw new Error('The database belongs to another website.');

  const [prefix, ...others] = tablePrefixes(tableNames);
  // The table names must yield exactly one prefix, and it must equal the recorded one if there is
  // a record.
  if (!prefix || others.length || (recorded ?? prefix) !== prefix)
    throw new LocalPreparationError('The imported WordPress table prefix could not be verified.');
  return {
    jobId: identity.jobId,
    name: database,
    password: await passwordOf(places.client, database),
    socket: socket.replace('--socket=', ''),
    prefix,
    // Adds the semicolon itself, so a statement comes without one.
    query: (statement) =>
      databaseCommand(
        { runtime, optionFile: places.client, database, input: `${statement};\n` },
        step,
      ),
  };
}

const isOf = (site: LocalSitePlace, socket: string, identity: { siteId: string; socket: string }) =>
  identity.siteId === site.id && identity.socket === socket;

async function passwordOf(optionFile: string, database: string): Promise<string> {
  const changed = () => new LocalPreparationError('The private database configuration changed.');
  const file = await openPlain(optionFile).catch(() => {
    throw changed();
  });
  try {
    const found = await file.stat();
    // A second hard link would let the file be changed under another name.
    if (!found.isFile() || found.nlink !== 1 || found.size > MOST_OPTIONS) throw changed();
    const text = await file.readFile('utf8');
    // The whole text has to match, so even an added option counts as a change; without a match
    // both values are undefined and the next check refuses.
    const [, user, password] =
      /^\[client\]\nuser=(\w+)\npassword=([0-9a-f]{64})\n$/.exec(text) ?? [];
    if (user !== database || !password) throw changed();
    return password;
  } finally {
    await file.close();
  }
}
