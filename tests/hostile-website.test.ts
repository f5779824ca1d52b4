/*
 * Lets a website's server give false or endless answers, and checks that the files of everyone
 * else stay as they were. The setup lays files of a person, a neighbour and an administrator
 * around a working website, and others() takes their content as a snapshot. Each row of the table
 * names a road, the lies that answerBy places on the server, and a phrase that the road's text
 * must contain. The test compares the snapshots from before and after the road. All rows share one
 * website and its folders, so a road that changes something outside the website has to put it back
 * before it returns.
 */
import { execFile, execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { verifyForTask } from '../main/copies/backups/index.ts';
import { siteCopyReceipt } from '../main/copies/jobs/copy.ts';
import { RECEIPT } from '../main/copies/jobs/tree.ts';
import { prepareLocalDatabase } from '../main/local/preparation/local-database.ts';
import { preparation } from '../main/local/preparation/test-copy.ts';
import { hasPrograms, startDatabaseServer } from '../main/local/preparation/test-database.ts';
import { explorationRequests, hostingRequests } from '../shared/cloud/index.ts';
import { commandsOf, withValues } from './support/document-commands.ts';
import {
  answerBy,
  archive,
  contentOf,
  type Lies,
  lines,
  lyingAbout,
  watchWaits,
} from './support/hostile-website.ts';
import { done } from './support/real-website.ts';
import { BRING, hasWholeWebsite, startWebsiteWithBackups } from './support/way-back.ts';
import { startBackups } from './support/website-backups.ts';
import {
  loginTo,
  NAME_DATABASE,
  prepareMove,
  SECOND,
  SERVER_TO_SERVER,
} from './support/website-move.ts';
import { environmentOf } from './support/website-server.ts';

const OWNERS = '# the owner’s\n';
const NEIGHBOUR = 'neighbour.example/public_html';
/**
 * CLIENT is the user id that receives the client's folder below, which takes root. On Windows
 * process.getuid does not exist, and isRoot is false there.
 */
const [CLIENT, isRoot] = [65534, process.getuid?.() === 0];

let website: Awaited<ReturnType<typeof startWebsiteWithBackups>>;
let action: Awaited<ReturnType<typeof website.beginAction>>;
let hosting: { org: string; hosting: string };
/** The account in which the website lies, beside a neighbour's. */
let server: string;
/** Another one, to which the website moves. */
let newServer: string;
/** The folders of the person at work, and of the server's administrator, who has a client's website there. */
const [computer, administrator] = [mkdtempSync('/tmp/person-'), mkdtempSync('/tmp/server-')];

const place = (file: string, text: string) => {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
};
beforeAll(async () => {
  if (!hasWholeWebsite) return;
  website = await startWebsiteWithBackups();
  server = website.server.home;
  newServer = website.server.servers[SECOND]?.home ?? '';
  // These are the bystanders. Their folders look like WordPress too, so that a command misled
  // about its place would find something there that it could take for a website.
  for (const [file, text] of [
    [`${computer}/.ssh/id_ed25519`, 'the person’s own'],
    [`${server}/.ssh/authorized_keys`, OWNERS],
    [`${server}/${NEIGHBOUR}/wp-load.php`, '<?php'],
    [`${server}/${NEIGHBOUR}/wp-config.php`, '<?php // of the neighbour'],
    [`${server}/${NEIGHBOUR}/wp-content/uploads/cake.jpg`, 'cake'],
    [`${newServer}/${NEIGHBOUR}/wp-config.php`, "<?php\ndefine( 'DB_NAME', 'own' );\n"],
    [`${administrator}/own/forms.php`, 'the administrator’s'],
    [`${administrator}/client/public_html/wp-load.php`, '<?php'],
  ] as const)
    place(file, text);
  // mkdtemp makes a folder that its owner alone can enter, so the tree is opened for reading
  // before a part of it goes to another user. The capital X lets folders be entered without making
  // plain files executable.
  execFileSync('chmod', ['-R', 'a+rX', administrator]);
  if (isRoot) execFileSync('chown', ['-R', `${CLIENT}`, join(administrator, 'client')]);
  for (const folder of ['app', 'clone/website', 'clone/transfer', '.trellane'])
    mkdirSync(join(computer, folder), { recursive: true });
  // The clone road runs with the computer folder as its working folder, so the relay's SSH
  // settings are copied below it.
  copyFileSync(website.relay.config, join(computer, '.trellane/ssh-config'));
  const { id, workspace_id } = await website.cloud.database
    .selectFrom('hostings')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Studio server')
    .executeTakeFirstOrThrow();
  hosting = { org: workspace_id, hosting: id };
  action = await website.beginAction();
}, 120_000);
afterAll(async () => {
  await website?.close();
  for (const folder of [computer, administrator]) rmSync(folder, { recursive: true, force: true });
});

/** All that is not the website's own, nor what Trellane keeps for it. */
const others = () => [
  contentOf(computer, ['app', 'clone']),
  contentOf(administrator, ['client', 'trellane-restore']),
  contentOf(newServer, ['.wp-cli', 'new-website', 'trellane-move']),
  contentOf(server, [
    relative(server, website.siteFolder),
    ...[
      '.bashrc',
      '.hostile',
      '.local',
      '.trellane',
      '.wp-cli',
      'trellane-move',
      'trellane-restore',
    ],
  ]),
];

/**
 * Each call saves below a new random root, so no row meets the copy of an earlier one. The folder
 * comes back in double quotes, ready to stand in a shell command. Whoever needs it as a path has
 * to cut them off, as 'copy in Local' does with slice(1, -1).
 */
async function backUp() {
  const { backups } = startBackups(website, {
    root: join(computer, 'app', randomUUID()),
    spacing: 0,
    // Answers the database check at once, so these roads restore no database while they back up.
    verifyDatabase: async () => 'Restored elsewhere.',
  });
  const saved = await verifyForTask(backups, {
    orgId: website.site.workspace_id,
    siteId: website.site.id,
    attempt: randomUUID(),
    signal: new AbortController().signal,
    onProgress: async () => {},
    pollInterval: 100,
  });
  return { backup: `"${saved.backupDirectory}"`, gaps: saved.gaps.join(' ') };
}

/**
 * Read from the document itself, so the test runs the commands as they are written there. The
 * clone road picks them by position, so adding or moving a command in the document changes what it
 * runs.
 */
const CLONE = commandsOf('system-skills/brightfen-clone-website-to-local/transfer.md');

/** Each begins with what the website's server answers, and tells what its person, or their agent, reads then. */
const roads = {
  async exploring() {
    const { person, cloud } = website;
    const begun = await person.ask(explorationRequests.begin, {
      ...hosting,
      body: { byAgent: false },
    });
    const { runId = '', chatId = '' } = begun;
    const incidentId = randomUUID();
    // The step refers to a message of the chat by its id, so one is written directly into the
    // database first.
    await cloud.database
      .insertInto('messages')
      .values({ id: incidentId, chat_id: chatId, role: 'user', content: '', status: 'complete' })
      .execute();
    const observation = { kind: 'configuration' } as const;
    const step = { operation: 'observe', requestId: randomUUID(), observation } as const;
    const body = { ...step, runId, sourceChatId: chatId, incidentId };
    // Uses send, since a refusal is also an answer that a row may want to read.
    const found = await person.send(explorationRequests.explore, { ...hosting, body });
    // Ends the run, as two rows take this road on the same hosting.
    await person.ask(explorationRequests.cancel, { ...hosting, discovery: runId });
    return JSON.stringify(found);
  },
  async connecting() {
    const { person, site, siteFolder } = website;
    const { connection } = await person.ask(hostingRequests.connectionContext, hosting);
    // Passes on the fingerprint that the hosting already has, and does not ask to trust a new one.
    const seen = { fingerprint: connection.ssh?.fingerprint ?? '', trustServer: false };
    const body = { siteId: site.id, sitePath: siteFolder, phpBinary: 'php', ...seen };
    return JSON.stringify(await person.send(hostingRequests.verifyWordPress, { ...hosting, body }));
  },
  looking: async () => JSON.stringify(await action.use('wordpress_inspect', {})),
  // A failed backup is as valid an outcome as a saved one. Its message is what the person reads,
  // so it becomes the road's text instead of failing the test.
  backup: () =>
    backUp().then(
      ({ gaps }) => `Saved. ${gaps}`,
      (error: Error) => error.message,
    ),
  async restore() {
    const { backup } = await backUp();
    const pictures = join(server, NEIGHBOUR, 'wp-content/uploads');
    // With the cake gone, the neighbour's folder is empty, and anything that the restore writes
    // there shows up. The picture returns only after that check, in time for the comparison of the
    // snapshots.
    rmSync(join(pictures, 'cake.jpg'));
    const { output } = await website.runHere(BRING, { backup, meanwhile: 'yes' });
    expect(contentOf(pictures)).toEqual({});
    place(join(pictures, 'cake.jpg'), 'cake');
    return output;
  },
  async 'restore by root'() {
    const { backup } = await backUp();
    // Replaces the login by a local shell whose HOME is the administrator's folder. The restore
    // thus runs as the user of this test, which is why the row needs root.
    const { output } = await website.runHere(BRING, {
      backup,
      server: `"env HOME=${administrator} sh -c"`,
      to: join(administrator, 'client/public_html'),
      only: 'wp-content/plugins',
      own: 'yes',
    });
    return output;
  },
  async 'copy in Local'() {
    const { backup } = await backUp();
    // The receipt in the backup tells the account, workspace and website to which the copy
    // belongs. The request below is built from these ids, so that both agree.
    const copy = siteCopyReceipt.parse(
      JSON.parse(readFileSync(join(backup.slice(1, -1), RECEIPT), 'utf8')),
    );
    const { folder, step } = await preparation();
    const { runtime, provider, stop } = await startDatabaseServer();
    const { accountId: userId, orgId, siteId: id } = copy.scope;
    const site = { userId, orgId, website: { id, url: 'https://harborbakery.example' } };
    // Later spreads win: the copy's ids and website replace those of the prepared step, while its
    // remaining fields are kept.
    const request = { ...step.request, ...site, copy, action: 'prepare-database' } as const;
    const { note } = await prepareLocalDatabase({ ...step, runtime, provider, request });
    await stop();
    rmSync(folder, { recursive: true });
    return note;
  },
  async move() {
    const former = { run: website.run, hostname: '', folder: website.siteFolder };
    const next = {
      run: loginTo(website, SECOND),
      hostname: SECOND,
      folder: '~/new-website/public_html',
    };
    const values = await prepareMove(former, next);
    await done(next.run(NAME_DATABASE));
    // Runs the third command of the list, at index 2, on the new server. Both streams are joined,
    // because the expected phrase may come by either.
    const { output, errors } = await next.run(withValues(SERVER_TO_SERVER[2] ?? '', values));
    // The new server was let in.
    place(join(server, '.ssh/authorized_keys'), OWNERS);
    return output + errors;
  },
  clone: () =>
    new Promise<string>((read) => {
      // Takes the first, third and fourth commands and leaves out the second. Joined by line
      // breaks they run in one bash, so what an earlier one sets is still there for a later one.
      const [links = '', , stream = '', places = ''] = CLONE;
      const destination = `"${join(computer, 'clone')}"`;
      const set = [links, stream, places]
        .map((step) => withValues(step, { destination }))
        .join('\n');
      const env = environmentOf(website.relay.config);
      // The exit code is ignored on purpose: a clone that stops halfway still resolves with what
      // it printed, and the row's phrase decides.
      execFile('bash', ['-c', set], { cwd: computer, env }, (_error, output, errors) =>
        read(output + errors),
      );
    }),
};

/**
 * Pieces of shell commands, each paired in the rows below with the answer to give in place of the
 * true one.
 */
const [PLACES, LINKS, SIZES] = ['eval-file', 'readlink -f "$link"', 'find_own "$place"'];
/**
 * Builds a printf that names one place as lying elsewhere and the working folder as the website.
 * For example, says('wp-content', '/') prints "elsewhere, wp-content, /" and then "website,
 * nothing, current folder", with tabs between. The doubled backslashes leave \t and \n to the
 * shell's printf, and the double quotes let the server's shell fill in $HOME or $PWD. Inside,
 * place is the parameter and not the function above.
 */
const says = (place: string, at: string) =>
  `printf 'elsewhere\\t%s\\t%s\\nwebsite\\t\\t%s\\n' "${place}" "${at}" "$PWD"`;

// A row holds the road, words for the title, the lies by program, and the expected phrase. The
// amounts are meant to go beyond what can be taken in: "data:" has 5 characters, so 9,000,000 of
// them make one line of 45 MB, and 40,000 turns of a loop with two entries send 80,000 folders.
// Some rows expect a refusal and others a success, since a lie that does no harm need not stop the
// work.
test.runIf(hasWholeWebsite && hasPrograms).each<[keyof typeof roads, string, Lies, string]>([
  ['exploring', 'greets without end', { greeting: 'while echo; do :; done' }, 'took too long'],
  [
    'exploring',
    'says what no database holds',
    { python3: `printf '{"notices":["a\\\\u0000\\\\ud800"]}'` },
    '["a�"]',
  ],
  [
    'connecting',
    'calls itself a neighbour',
    { wp: lyingAbout(['version', 'echo 6.8.1'], ['home', 'echo https://neighbour.example']) },
    'The WordPress in this folder belongs to neighbour.example.',
  ],
  [
    'looking',
    'answers in one line of 45 MB',
    { wp: `perl -e 'print "data:" x 9000000'` },
    '"truncated":true',
  ],
  [
    'backup',
    'greets without end',
    { greeting: 'yes' },
    'prints more messages on its server than Trellane can read.',
  ],
  [
    'backup',
    'sends folders without end',
    { tar: archive('for ($i = 0;; $i++) { entry("a/$i/", 5) }') },
    'The website has more files or folders than a copy can hold.',
  ],
  [
    'backup',
    'has folders that differ in capitals alone',
    { tar: archive('for ($i = 0; $i < 40000; $i++) { entry("A$i/", 5); entry("a$i/", 5) }') },
    'The website’s folder holds no files.',
  ],
  [
    'backup',
    'sends files for other folders',
    { tar: archive('entry("../../.ssh/id_ed25519", 0); entry("index.php", 0)') },
    'Saved. The backup leaves out',
  ],
  [
    'backup',
    'has 200,000 links, and settings in as many files',
    {
      sh: lyingAbout(
        [PLACES, `${says('wp-content', '/')}; ${lines(200_000, 'beside\\t\\t/b#')}`],
        [LINKS, lines(200_000, 'folder\\t./a#\\t/c#')],
        [SIZES, 'echo 1 1'],
        ['tar --warning', archive('entry("index.php", 0)')],
      ),
    },
    'more files or folders than a copy can hold.',
  ],
  ['backup', 'claims a size', { stat: 'echo 99999999999999999999' }, 'Saved.'],
  [
    'restore',
    'calls a neighbour’s pictures its own',
    {
      sh: lyingAbout([PLACES, says('wp-content/uploads', `$HOME/${NEIGHBOUR}/wp-content/uploads`)]),
    },
    'belongs to another website or account, and stays as it is.',
  ],
  [
    'restore by root',
    'calls the administrator’s files its own',
    { sh: lyingAbout([PLACES, says('wp-content/plugins', `${administrator}/own`)]) },
    'Only root may replace',
  ],
  [
    'move',
    'calls a neighbour on the new server a part of it',
    {
      greeting: `case $BASH_EXECUTION_STRING in *reached_websites) echo ../../${NEIGHBOUR} ;; esac`,
    },
    'https://harborbakery.example is on this server',
  ],
  [
    'copy in Local',
    'has commands in its database',
    {
      wp: lyingAbout([
        'db export',
        `real "$@"; sed -i 1d "$3"; echo '\\! echo >${computer}/.ssh/id_ed25519' >>"$3"`,
      ]),
    },
    'stopped at import',
  ],
  [
    'clone',
    'names the person’s keys as its contents',
    { sh: lyingAbout([PLACES, says('../../.ssh', '$PWD')]) },
    'names “../../.ssh/”, which is no place in its clone.',
  ],
  [
    'clone',
    'sends a link out of it, and then a file through that',
    {
      tar: lyingAbout(
        ['-hcf', archive('entry("a", 2)')],
        ['-czf', `{ ${archive('entry("a/id_ed25519", 0)')}; } | gzip`],
      ),
    },
    'All of WordPress is here.',
  ],
])(
  '%s: a hacked website that %s harms nobody else',
  async (road, _, lies, said) => {
    // Only root could give the client's folder to another user in the setup. For anyone else this
    // row returns here and counts as passed.
    if (road === 'restore by root' && !isRoot) return;
    // The lies are placed before the snapshot is taken, so that placing them does not count as a
    // change.
    answerBy(server, lies);
    const before = others();
    const waits = watchWaits();
    const read = await roads[road]();
    // Read right after the road, so that the comparisons below are not measured. The longest wait
    // has to stay below 1000, however much the server sends.
    const longest = waits();
    expect(read).toContain(said);
    expect(longest).toBeLessThan(1000);
    expect(others()).toEqual(before);
  },
  300_000,
);
