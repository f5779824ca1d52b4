import type { SshChannelRequest } from '../../../shared/cloud/index.ts';
import { shellWord } from '../../../shared/shell-word.ts';

/** So much of a script is read along. */
const LONGEST_SCRIPT = 256 * 1024;
const READS_SCRIPT = /(?:^|[\s;&|(/])(?:(?:ba|da|z|k)?sh|php|python3?|perl)(?=\s|$)/;

/**
 * Reads along what a client sends after its request, and answers it as a script where it says what to do on the server:
 * the lines of a shell, as far as they have come, or the files that a transfer wants.
 */
export function scriptsIn(request: SshChannelRequest): (data: Buffer) => string | undefined {
  if (request.kind === 'sftp') return pathsOfTransfer();
  const command = request.kind === 'exec' ? request.command : 'sh';
  if (!READS_SCRIPT.test(command)) return () => undefined;
  // It may have gone to another folder first.
  const texts: Buffer[] = [Buffer.from(`${command}\n`)];
  let length = 0;
  return (data) => {
    if (length > LONGEST_SCRIPT) return;
    texts.push(data);
    length += data.length;
    return Buffer.concat(texts).toString();
  };
}

/** SFTP's requests that begin with the path of a file, or with two; the last one has a name before them. */
const WITH_PATHS = [3, 7, 9, 11, 13, 14, 15, 16, 17, 18, 19, 20, 200];
const HEAD = 5;
const REQUEST_ID = 4;

function pathsOfTransfer() {
  let rest: Buffer = Buffer.alloc(0);
  /** Of a request whose content says nothing. */
  let toSkip = 0;
  return (data: Buffer) => {
    const skipped = Math.min(toSkip, data.length);
    toSkip -= skipped;
    rest = Buffer.concat([rest, data.subarray(skipped)]);
    const paths: string[] = [];
    while (rest.length >= HEAD) {
      const end = 4 + rest.readUInt32BE(0);
      const type = rest[HEAD - 1] ?? 0;
      if (!WITH_PATHS.includes(type)) toSkip = Math.max(0, end - rest.length);
      else if (rest.length < end) break;
      else paths.push(...stringsIn(rest.subarray(HEAD + REQUEST_ID, end)));
      rest = rest.subarray(end);
    }
    return paths.map((path) => `sftp ${shellWord(path)}`).join('\n') || undefined;
  };
}

/** The texts with which a request begins, each behind its length. */
function stringsIn(content: Buffer): string[] {
  if (content.length < 4) return [];
  const end = 4 + content.readUInt32BE(0);
  return end > content.length
    ? []
    : [content.toString('utf8', 4, end), ...stringsIn(content.subarray(end))];
}
