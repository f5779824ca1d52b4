import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

/** What a hacked account runs in place of the server's own programs, by their names, and as its greeting. */
export type Lies = Record<string, string>;

/**
 * Has a server answer what whoever has broken into a website wants: its account finds these programs before all others, and
 * greets each command. They change nothing themselves, so whatever changes was done by those who have believed them.
 */
export function answerBy(home: string, { greeting = '', ...programs }: Lies) {
  const folder = join(home, '.hostile');
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  // A shell may get its commands on its input.
  const asked =
    'asked="$*"; case "$0 $1" in */sh\\ | */sh\\ -s) script=$(cat); asked=$script ;; esac';
  const real = `real() { if [ "\${script-}" ]; then command "\${0##*/}" "$@" <<<"$script"; else command "\${0##*/}" "$@"; fi; }`;
  for (const [name, commands] of Object.entries(programs))
    writeFileSync(
      join(folder, name),
      `#!/bin/bash\n${asked}\nPATH=\${PATH//$HOME\\/.hostile:/}\n${real}\n${commands}\n`,
      { mode: 0o755 },
    );
  const first = `case $PATH in "$HOME/.hostile:"*) ;; *) PATH=$HOME/.hostile:$PATH ;; esac`;
  writeFileSync(join(home, '.bashrc'), `${first}\n${greeting}\n`);
}

/** Answers so whoever asks for something in which these words stand, and all others truly. */
export const lyingAbout = (...answers: [words: string, answer: string][]) =>
  `case $asked in ${answers.map(([words, answer]) => `*'${words}'*) ${answer} ;;`).join(' ')} *) real "$@" ;; esac`;

/** Prints a line so many times, with its number in the place of each "#". */
export const lines = (count: number, line: string) =>
  `awk 'BEGIN { for (i = 0; i < ${count}; i++) print "${line.replaceAll('#', '" i "')}" }'`;

/** An archive that no tar would make, out of empty entries: `entry("a name", type)`, in Perl. */
export const archive = (entries: string) => `exec perl -e '
  sub entry {
    my ($name, $type) = @_;
    my $head = pack("a100a8a8a8a12a12a8a1a100a6a2x64a8a8a155x12", $name, "0000755", "0000000", "0000000",
      "0" x 11, "0" x 11, " " x 8, $type, $type == 2 ? "../../.ssh" : "", "ustar", "00", "", "", "");
    substr($head, 148, 8) = sprintf("%06o\\0 ", unpack("%32C*", $head));
    print $head or exit;
  }
  ${entries}; print "\\0" x 1024'`;

/** What lies in a folder, by its names, without the places that may change. */
export function contentOf(folder: string, without: readonly string[] = []): Record<string, string> {
  const found: Record<string, string> = {};
  const waiting = [''];
  for (let at = waiting.pop(); at !== undefined; at = waiting.pop())
    for (const entry of readdirSync(join(folder, at), { withFileTypes: true })) {
      const path = join(at, entry.name);
      if (without.includes(path)) continue;
      if (entry.isDirectory()) waiting.push(path);
      found[path] = entry.isFile()
        ? readFileSync(join(folder, path), 'latin1')
        : entry.isSymbolicLink()
          ? `to ${readlinkSync(join(folder, path))}`
          : '';
    }
  return found;
}

/** Only its own work counts, as other programs may keep the computer busy meanwhile. Answers milliseconds. */
const workOfThisThread = () =>
  existsSync('/proc/self/schedstat')
    ? Number(readFileSync('/proc/self/schedstat', 'utf8').split(' ')[0]) / 1e6
    : performance.now();

/** How long this process has kept everybody else waiting at most, in milliseconds. */
export function watchWaits() {
  let [longest, worked] = [0, workOfThisThread()];
  const timer = setInterval(() => {
    const now = workOfThisThread();
    [longest, worked] = [Math.max(longest, now - worked), now];
  }, 10);
  return () => {
    clearInterval(timer);
    return Math.max(longest, workOfThisThread() - worked);
  };
}
