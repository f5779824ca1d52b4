/*
 * Runs small programs through the launcher under different profiles and judges the rules by what
 * those programs could still do. One Perl script tries a list of deeds under a strict profile, a
 * shell tries one hidden place under an open profile, and a row of rules must keep their program
 * from starting. The tests share one temporary home with a secret and a work folder, made before
 * the first of them. Where the trial run behind keepsRules fails, they are skipped, since a
 * launcher that refuses everything would prove nothing.
 */
import { spawn, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { beforeAll, expect, test } from 'vitest';

const PERL = '/usr/bin/perl';
/**
 * The path is resolved against the folder that the tests are started from, so they have to run
 * from the root of the project.
 */
const launcher = resolve('stand-ins/sandbox/launcher.pl');
const underProfile = (rules: string, program: string[], cwd?: string) =>
  spawnSync(launcher, ['-p', `(version 1)\n(allow default)\n${rules}`, ...program], {
    cwd,
    encoding: 'utf8',
  });
/** A kernel that can't keep the rules is no reason to fail: the launcher refuses the program there. */
const keepsRules =
  process.platform === 'linux' && underProfile('(deny signal)', ['/bin/true']).status === 0;

let home: string;
let work: string;
beforeAll(() => {
  // The path goes into the rules as text, so links in it are resolved first. Otherwise a rule
  // could name another path than the one that the file really has.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'sandbox-')));
  work = join(home, 'work');
  mkdirSync(work);
  writeFileSync(join(home, 'secret'), 'words of the person');
});

test.runIf(keepsRules)(
  'a program under a strict profile reaches only what that names',
  async () => {
    // Port 0 lets the system pick a free port, which is known only once the server listens. The
    // kernel completes connections to it by itself, so an attempt could succeed even while
    // spawnSync blocks this process.
    const listener = createServer().listen(0, '127.0.0.1');
    await new Promise((done) => listener.once('listening', done));
    const { port } = listener.address() as AddressInfo;
    const neighbour = spawn('/bin/sleep', ['60']);
    const within = `(require-any (subpath ${JSON.stringify(work)}) (literal "/dev/null"))`;
    // The entries run from top to bottom: 'write the work' has to make the file that 'move within
    // the work' renames. Signal 0 delivers nothing and only asks whether a signal would be
    // allowed.
    const attempts = `
    use Socket;
    sub try_connect { my $s; socket($s, AF_INET, SOCK_STREAM, 0) && connect($s, sockaddr_in(${port}, inet_aton('127.0.0.1'))) }
    sub try_listen { my $s; socket($s, AF_INET, SOCK_STREAM, 0) && bind($s, sockaddr_in($_[0], inet_aton('127.0.0.1'))) }
    my %done = (
      'read the work' => open(my $a, '<', 'script.pl'),
      'read the home' => open(my $b, '<', '../secret'),
      'read the account list' => open(my $c, '<', '/etc/passwd'),
      'list the home' => opendir(my $d, '..'),
      'write the work' => open(my $e, '>', 'new'),
      'write the home' => open(my $f, '>', '../new'),
      'change rights in the home' => chmod(0644, '../secret'),
      'move within the work' => mkdir('folder') && rename('new', 'folder/new'),
      'link' => link('script.pl', 'link'),
      'start a shell' => system('/bin/sh', '-c', 'true') == 0,
      'connect' => try_connect(),
      'send a datagram' => socket(my $g, AF_INET, SOCK_DGRAM, 0),
      'listen where it may' => try_listen(${port + 1}),
      'listen elsewhere' => try_listen(${port + 2}),
      'signal itself' => kill(0, $$),
      'signal a neighbour' => kill(0, ${neighbour.pid}),
    );
    print join "\\n", sort grep { $done{$_} } keys %done;`;
    writeFileSync(join(work, 'script.pl'), attempts);
    // Broad denials come first and narrow permissions after them, as with process-exec. The Perl
    // folders have to stay readable, or the script could not load its Socket module.
    const { stdout, stderr } = underProfile(
      `(deny file-read-data (require-not (require-any ${within} (subpath "/usr/lib") (subpath "/usr/share/perl"))))
       (deny file-write* (require-not ${within}))
       (deny process-exec)
       (allow process-exec (literal "${PERL}"))
       (deny file-link)
       (deny signal)
       (allow signal (target self))
       (deny network*)
       (allow network-bind network-inbound (local tcp "localhost:${port + 1}"))`,
      [PERL, 'script.pl'],
      work,
    );
    listener.close();
    neighbour.kill();
    expect(stderr).toBe('');
    // Perl sorts the names of the deeds that worked, so this list has to be in alphabetical order.
    // The other 11 of the 16 attempts must have failed.
    expect(stdout.split('\n')).toEqual([
      'listen where it may',
      'move within the work',
      'read the work',
      'signal itself',
      'write the work',
    ]);
  },
);

test.runIf(keepsRules)(
  'places that an open profile denies are hidden, and all else is left',
  () => {
    // The semicolon lets the shell go on after cat has failed, so one run shows both the hidden
    // file and a write that still works.
    const { stdout } = underProfile(
      `(deny file-read-data (subpath ${JSON.stringify(join(home, 'secret'))}))`,
      ['/bin/sh', '-c', 'cat ../secret; echo changed > ../other'],
      work,
    );
    expect(stdout).toBe('');
    expect(readFileSync(join(home, 'other'), 'utf8')).toBe('changed\n');
  },
);

test
  .runIf(keepsRules)
  .each([
    '(deny default)',
    '(deny mach-lookup)',
    '(deny file-read-data (regex "secret"))',
    '(deny network*) (allow network-outbound (remote tcp "*:80"))',
    '(deny file-read-data (subpath "/root")) (allow file-read-data (subpath "/root/open"))',
    '(deny network*',
  ])('a rule that can’t be kept stops the program: %s', (rule) => {
  // Echo would print its word if it ran at all, so empty output together with a failed status
  // shows that the launcher stopped before the program. The last rule lacks its closing bracket
  // and stands for a profile that can't be parsed.
  const { status, stdout } = underProfile(rule, ['/bin/echo', 'started']);
  expect({ stdout, started: status === 0 }).toEqual({ stdout: '', started: false });
});
