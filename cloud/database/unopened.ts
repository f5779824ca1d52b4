import { join } from 'node:path';
import pg from 'pg';
import type { DatabasePlace } from './index.ts';

/** Says why a database can't be used, and what helps where that is nothing else. */
export class Unusable extends Error {
  readonly help: string | undefined;
  constructor(reason: string, help?: string) {
    super(reason);
    this.help = help;
  }
}

const HELP = 'start the service again, restore a backup, or name another database';

/** For whoever starts the service. Whatever fails before the database is open has changed nothing that it holds. */
export function unopened(place: DatabasePlace, error: unknown): Error {
  const help = (error instanceof Unusable && error.help) || HELP;
  const isQuotable = error instanceof Unusable || place.kind !== 'server' || isWhole(place.address);
  const reason = isQuotable ? reasonOf(error) : codeOf(error);
  return new Error(
    `The database ${nameOf(place)} can’t be opened (${reason}), and its data is untouched: ${help}.`,
    { cause: error },
  );
}

function nameOf(place: DatabasePlace) {
  if (place.kind === 'memory') return 'in memory';
  return place.kind === 'folder' ? `in ${join(place.folder, 'database')}` : serverOf(place.address);
}

/** Never with what opens it. */
function serverOf(address: string) {
  try {
    const { host, port, database = '' } = new pg.Client(address);
    const server = host.startsWith('/') ? host : `${host}:${port}`;
    // Of an address that is written otherwise than it must be, a part of the password may be taken for these.
    if (isWhole(address) && /^[\p{L}\p{N}._-]+$/u.test(database))
      return `“${database}” at ${server}`;
  } catch {
    // It is no address.
  }
  return 'that DATABASE_URL names';
}

/** Whether no password can have been cut off at one of these characters, and its rest been taken for something else. */
const isWhole = (address: string) => !/\/\/[^/?#]*[/?#].*@/.test(address);

const codeOf = (error: unknown) =>
  `${(error as NodeJS.ErrnoException).code ?? 'Error'}: in its password, / ? # must be written as %2F %3F %23`;

/** Of several addresses that a name stands for, each has failed. */
function reasonOf(error: unknown): string {
  if (error instanceof AggregateError && !error.message)
    return [...new Set(error.errors.map(reasonOf))].join(', ');
  return (error instanceof Error ? error.message : String(error)).replace(/\.$/, '');
}
