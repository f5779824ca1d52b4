const FENCE = /^ {0,3}(`{3,}|~{3,})/;
const LIST_ITEM = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
/** After so many lines a list goes on in another piece. */
const LONG_LIST = 200;
/** A definition counts for the whole text, wherever it stands. */
const DEFINITION = /^ {0,3}\[[^\]]{1,999}\]:/m;

/**
 * Cuts Markdown into pieces that mean the same by themselves, so that a growing text is only read anew
 * at its end. A piece ends at a blank line outside code, unless the next line carries on a list.
 */
export function markdownBlocks(text: string): string[] {
  if (DEFINITION.test(text)) return [text];
  const blocks: string[] = [];
  let block: string[] = [];
  let fence: string | undefined;
  let isAfterBlank = false;
  for (const line of text.split('\n')) {
    const isBlank = line.trim() === '';
    const starts = isAfterBlank && !isBlank && startsBlock(line, block);
    if (!fence && (starts || (block.length >= LONG_LIST && LIST_ITEM.test(line)))) {
      blocks.push(block.join('\n'));
      block = [];
    }
    block.push(line);
    fence = fenceAfter(line, fence);
    isAfterBlank = isBlank;
  }
  if (block.length) blocks.push(block.join('\n'));
  return blocks;
}

function startsBlock(line: string, block: readonly string[]) {
  if (/^\s/.test(line)) return false;
  const continuesList = LIST_ITEM.test(line) && LIST_ITEM.test(block[0] ?? '');
  return !continuesList;
}

/** The fence that is open after the line; only one as long and of the same kind closes it. */
function fenceAfter(line: string, open: string | undefined) {
  const mark = FENCE.exec(line)?.[1];
  if (!open || !mark) return open ?? mark;
  const closes = mark[0] === open[0] && mark.length >= open.length && line.trim() === mark;
  return closes ? undefined : open;
}
