/** How far into a line the account may stand. */
const HEAD = 4096;
const LINE_FEED = 10;

const NAME = "(?:`(?:``|[^`])*`|'[^']*'|[\\w.%-]+)";
/** As an export begins a view or a trigger, each part in a comment for the versions that know it. */
const MADE_BY = new RegExp(
  `^(CREATE (?:OR REPLACE )?(?:ALGORITHM=\\w+ )?|/\\*!\\d+ (?:CREATE\\*/ /\\*!\\d+ )?)DEFINER=${NAME}@${NAME}`,
);

/**
 * An export whose views and triggers belong to whoever imports it. The accounts that made them are known to the live
 * server alone, and nobody may make something in the name of another account.
 */
export async function* withoutDefiners(
  pieces: AsyncIterable<Uint8Array>,
): AsyncGenerator<Uint8Array> {
  let waiting = Buffer.alloc(0);
  let isWithinLine = false;
  for await (const piece of pieces) {
    const data = Buffer.concat([waiting, piece]);
    const ready: Buffer[] = [];
    let start = 0;
    while (start < data.length) {
      const end = data.indexOf(LINE_FEED, start) + 1 || data.length;
      const isWhole = data[end - 1] === LINE_FEED;
      if (!isWithinLine && !isWhole && end - start < HEAD) break;
      const line = data.subarray(start, end);
      ready.push(isWithinLine ? line : withoutDefiner(line));
      isWithinLine = !isWhole;
      start = end;
    }
    waiting = data.subarray(start);
    yield Buffer.concat(ready);
  }
  yield withoutDefiner(waiting);
}

const STARTS = [...'/C'].map((letter) => letter.charCodeAt(0));

function withoutDefiner(line: Buffer): Buffer {
  if (!STARTS.includes(line[0] ?? 0)) return line;
  // Byte for byte, whatever the names are written in.
  const head = line.toString('latin1', 0, HEAD);
  const changed = head.replace(MADE_BY, '$1');
  return changed === head
    ? line
    : Buffer.concat([Buffer.from(changed, 'latin1'), line.subarray(HEAD)]);
}
