import { databaseCommand } from './database-command.ts';
import type { RuntimeStep } from './step.ts';

export const listTables = async (
  step: RuntimeStep,
  optionFile: string,
  database: string,
): Promise<string[]> =>
  linesOf(
    await databaseCommand(
      { runtime: step.runtime, optionFile, database, input: 'SHOW TABLES;\n' },
      step,
    ),
  );

const linesOf = (output: string) => output.split('\n').filter(Boolean);

/** What stands before the names of each website's tables. Plugins have tables of options, too, but no posts beside them. */
export const tablePrefixes = (tables: readonly string[]): string[] =>
  tables
    .flatMap((name) => /^(\w*_)options$/.exec(name)?.[1] ?? [])
    .filter((prefix) => tables.includes(`${prefix}posts`));

/** Whether the tables are there without which there is no website. Plugins make and remove others. */
export const holdsWebsite = (tables: readonly string[], prefix: string): boolean =>
  ['options', 'posts', 'users', 'usermeta', 'postmeta'].every((name) =>
    tables.includes(`${prefix}${name}`),
  );

/** A website whose database can't become a local one, with the reason in words. */
export class UnsupportedBackup extends Error {}

/** The same for a database that has to hold one website, and all of it. */
export function tablePrefix(tables: readonly string[]): string {
  const odd = tables.filter((name) => !/^\w+$/.test(name));
  if (odd.length)
    throw new UnsupportedBackup(
      `Names of tables may hold letters, digits and underscores alone: ${odd.slice(0, 5).join(', ')}.`,
    );
  if (!tables.length) throw new UnsupportedBackup('The backup contains no supported tables.');
  const [prefix, ...others] = tablePrefixes(tables);
  if (!prefix || others.length || !holdsWebsite(tables, prefix))
    throw new UnsupportedBackup('The backup is not a supported single WordPress database.');
  return prefix;
}

/** In tables that are kept in memory alone, as Wordfence has one, there is nothing to look through. */
const SOUND = ['OK', "The storage engine for the table doesn't support check"];

/** Has the server look through every table. */
export async function checkTables(
  step: RuntimeStep,
  optionFile: string,
  database: string,
  tables: readonly string[],
): Promise<void> {
  const input = `CHECK TABLE ${tables.map((name) => `\`${name}\``).join(', ')};\n`;
  const output = await databaseCommand(
    { runtime: step.runtime, optionFile, database, input },
    step,
  );
  const rows = linesOf(output).map((line) => line.split('\t'));
  const isSound = (table: string) =>
    rows.some(([name, , , text = '']) => name === `${database}.${table}` && SOUND.includes(text));
  if (rows.some((row) => row.length !== 4 || row[2] === 'error') || !tables.every(isSound))
    throw new Error('The imported tables did not pass database checks.');
}
