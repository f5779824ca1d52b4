/*
 * Runs one job of the MySQL command-line client and returns its printed text, under three
 * conditions that can each stop it: the caller's leave, a limit on the whole run and a limit on
 * standing still. The leave is checked before the timers start, then handed on for the time the
 * client runs. Input and output both pass through the same progress call, which restarts the idle
 * timer. A failure reported by the client comes out as an error with the database's number, while
 * other errors pass unchanged.
 */
import { dirname } from 'node:path';
import { withSignals } from '../../base/time-limit/index.ts';
import { DatabaseToolError, LARGE_STATEMENTS, runClient } from '../../copies/database/index.ts';
import { LocalPreparationError, type LocalRuntimeEnvironment } from '../app/index.ts';
import { whileAdmitted } from '../runtime/index.ts';
import { checkLeave, type Leave } from './leave.ts';

const MOST_OUTPUT = 262_144;
const MOST_MINUTES = 60;
const MOST_IDLE_MINUTES = 5;

/** The database's client has failed; the database has a number of its own for many reasons. */
export class DatabaseCommandError extends LocalPreparationError {
  readonly code: number | undefined;

  constructor(code: number | undefined) {
    super(`Local database command failed${codePart(code)}.`);
    this.code = code;
  }
}

/**
 * Begins with a space so that it can follow a word directly: 1045 gives " (database code 1045)",
 * and no number gives nothing.
 */
export const codePart = (code: number | undefined) =>
  code === undefined ? '' : ` (database code ${code})`;

interface DatabaseCommand {
  runtime: LocalRuntimeEnvironment;
  /** Holds the account. A password never stands among a program's arguments, where everybody could read it. */
  optionFile: string;
  database?: string;
  /** Statements, or an export in pieces. */
  input: string | AsyncIterable<Uint8Array>;
}

/** Runs the client of the website's own database server, and answers what it prints. */
export async function databaseCommand(command: DatabaseCommand, leave: Leave): Promise<string> {
  const { runtime, optionFile, database, input } = command;
  await checkLeave(leave);
  const limits = createLimits();
  // A string is a single piece, so after it only output counts as progress. A statement that
  // prints nothing for five minutes is stopped.
  async function* pieces() {
    for await (const piece of typeof input === 'string' ? [Buffer.from(input)] : input) {
      limits.hasProgressed();
      yield piece;
    }
  }
  const ask = () =>
    leave.admit().catch(() => {
      throw new LocalPreparationError('Local database authorization changed.');
    });
  const folder = dirname(optionFile);
  try {
    // MySQL's client accepts --defaults-file only as its first option, so it takes the place of
    // the runtime's own first argument.
    return await whileAdmitted(ask, leave.signal, (allowed) =>
      withSignals([allowed, limits.signal], (signal) =>
        runClient({
          command: [
            runtime.mysql,
            `--defaults-file=${optionFile}`,
            ...runtime.mysqlArgs.slice(1),
            '--binary-mode',
            '--skip-reconnect',
            LARGE_STATEMENTS,
            '--default-character-set=utf8mb4',
            '--batch',
            '--skip-column-names',
            ...(database ? [`--database=${database}`] : []),
          ],
          folder,
          environment: { ...runtime.environment, HOME: folder },
          input: pieces(),
          signal,
          mostOutput: MOST_OUTPUT,
          onOutput: limits.hasProgressed,
        }),
      ),
    );
  } catch (error) {
    throw error instanceof DatabaseToolError ? new DatabaseCommandError(error.databaseCode) : error;
  } finally {
    limits.end();
  }
}

/** An import may take long, but not without moving. */
function createLimits() {
  const passed = new AbortController();
  // Without unref, a waiting timer would keep the process alive for up to an hour.
  const after = (minutes: number, sentence: string) =>
    setTimeout(() => passed.abort(new LocalPreparationError(sentence)), minutes * 60_000).unref();
  const whole = after(MOST_MINUTES, 'Local database command exceeded its time limit.');
  const idle = after(
    MOST_IDLE_MINUTES,
    'Local database command stopped after five minutes without input or output progress.',
  );
  return {
    signal: passed.signal,
    // Starts the five minutes again from now; the hour for the whole command runs on.
    hasProgressed: () => void idle.refresh(),
    end() {
      clearTimeout(whole);
      clearTimeout(idle);
    },
  };
}
