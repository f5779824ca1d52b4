/** How far into a line the account may stand. */
const HEAD = 4096;
/** Statements are looked at whole, up to this length. */
const LONGEST = 1024 * 1024;
const LINE_FEED = 10;

const NAME = "(?:`(?:``|[^`])*`|'[^']*'|[\\w.%-]+)";
/** As an export begins a view, a trigger or a function, each part in a comment for the versions that know it. */
const MADE_BY = new RegExp(
  `^(CREATE (?:OR REPLACE )?(?:ALGORITHM=\\w+ )?|/\\*!\\d+ (?:CREATE\\*/ /\\*!\\d+ )?)DEFINER=${NAME}@${NAME}`,
);

const SWITCHED_ON = /(\bEVENT .*? ON COMPLETION (?:NOT )?PRESERVE )ENABLE\b/;
/**
 * The collations of newer MariaDB servers, which no MySQL knows; both know the one before. None of those tells é from e:
 * where the newer one does, unique values stay so by their bytes.
 */
const NEWER_COLLATION = /\b(utf8mb[34])_uca1400_(\w*ai_ci)?\w*/g;
/** As triggers and functions of MariaDB ask for it by themselves. MySQL has no such mode any more. */
const FORMER_MODE = /^(\/\*!\d+ SET sql_mode\s*=.*)NO_AUTO_CREATE_USER/;
/** A command to MariaDB's client, at which MySQL's gives up. Neither gets to run any that stand in an export. */
const SANDBOX = /^\/\*!999999\\-/;
const VIEW = /^(?:CREATE .*?|\/\*!\d+ )VIEW /;
const DATABASE = /^-- Host: .*\bDatabase: (.+?)\s*$/;

/**
 * An export that any account can import into a database of any name, on MySQL and on MariaDB. Its views, triggers and
 * functions belong to whoever imports it: the accounts that made them are known to the live server alone, and nobody may
 * make something in the name of another one. Views look for tables and functions where they are themselves, and events are
 * off.
 */
export async function* importable(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let waiting = Buffer.alloc(0);
  let isWithinLine = false;
  let database: string | undefined;
  function changed(line: Buffer): Buffer {
    if (!STARTS.includes(line[0] ?? 0)) return line;
    // Byte for byte, whatever the names are written in.
    const head = line.toString('latin1', 0, HEAD);
    database ??= DATABASE.exec(head)?.[1];
    const own = head
      .replace(MADE_BY, '$1')
      .replace(SWITCHED_ON, '$1DISABLE')
      .replace(
        NEWER_COLLATION,
        (_, characters, isLoose) => `${characters}_${isLoose ? 'unicode_520_ci' : 'bin'}`,
      )
      .replace(FORMER_MODE, '$1NO_ENGINE_SUBSTITUTION')
      .replace(SANDBOX, '/*');
    if (database && VIEW.test(own)) {
      const whole = own + line.toString('latin1', HEAD);
      return Buffer.from(withoutDatabase(whole, database), 'latin1');
    }
    return own === head ? line : Buffer.concat([Buffer.from(own, 'latin1'), line.subarray(HEAD)]);
  }
  for await (const piece of pieces) {
    const data = Buffer.concat([waiting, piece]);
    const ready: Buffer[] = [];
    let start = 0;
    while (start < data.length) {
      const end = data.indexOf(LINE_FEED, start) + 1 || data.length;
      const isWhole = data[end - 1] === LINE_FEED;
      const isStatement = !isWithinLine && STARTS.includes(data[start] ?? 0);
      if (isStatement && !isWhole && end - start < LONGEST) break;
      const line = data.subarray(start, end);
      ready.push(isWithinLine ? line : changed(line));
      isWithinLine = !isWhole;
      start = end;
    }
    waiting = data.subarray(start);
    yield Buffer.concat(ready);
  }
  yield changed(waiting);
}

/** Before tables, their columns and functions. A table or its other name may be called the same. */
function withoutDatabase(view: string, database: string): string {
  const name = `\`${database.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}\`\\.`;
  return view
    .replace(new RegExp(`${name}(${PART}[.(])`, 'g'), '$1')
    .replace(new RegExp(`((?:from|join) \\(*)${name}`, 'gi'), '$1');
}
const PART = '`(?:``|[^`])*`';

/** Those of statements, columns and notes, and of no data. */
const STARTS = [...'/C-) '].map((letter) => letter.charCodeAt(0));
