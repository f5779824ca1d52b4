import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { CLAUDE_SUBSCRIPTION } from '../../shared/ai-tools.ts';
import { standInAccount } from './account.ts';

// Stands in for Claude Code on a computer without it: the same commands, lines and frames, no AI model.
// The script that starts it answers itself for its version and sign-in.

const HELP = `Usage: claude [options]

The stand-in for Claude Code. No AI model is at work: it answers from the folder it stands in.

  auth login --console    Sign in with an API key in place of a subscription
  --print                 Answer and exit
  --effort <level>        How hard to think (low, medium, high, xhigh, max)
  --version               Print the version

A word at the start of a line of your message steers it:

`;

const args = process.argv.slice(2);
const account = standInAccount('claude');

const option = (name: string) => {
  const place = args.indexOf(name);
  return place < 0 ? undefined : args[place + 1];
};

/** The person's own settings, unless the command line leaves them out. */
const own = option('--setting-sources') === '' ? {} : settingsIn(homedir());
const rules = [...args, ...(own.permissions?.allow ?? [])];
const allowedCommands = rules.flatMap((rule) => /^Bash\((.*):\*\)$/.exec(rule)?.[1] ?? []);

if (args.includes('--help')) console.log(HELP + (await import('./words.ts')).wordTable());
else if (args[0] === 'auth') await authenticate(args[1]);
else if (!account.signedIn()) {
  console.error('Run "claude auth login" first.');
  process.exitCode = 1;
} else if (args.includes('--print')) {
  const { runClaude } = await import('./claude-run.ts');
  await runClaude({ option, allowedCommands, permissionMode: permissionMode() });
} else {
  const { talkInTerminal } = await import('./terminal.ts');
  await talkInTerminal({
    tool: 'Claude Code',
    session: option('--resume') ?? option('--session-id') ?? randomUUID(),
    resumes: args.includes('--resume'),
  });
}

/** Where the command line names none, the person's own settings decide. */
function permissionMode(): string | undefined {
  return option('--permission-mode') ?? own.permissions?.defaultMode;
}

function settingsIn(folder: string): { permissions?: { defaultMode?: string; allow?: string[] } } {
  const file = join(folder, '.claude/settings.json');
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
}

async function authenticate(command: string | undefined) {
  switch (command) {
    case 'login':
      // As long as a person needs who is signed in to the browser already.
      await wait(1_000);
      return account.signIn({
        loggedIn: true,
        ...(args.includes('--console')
          ? { authMethod: 'api_key' }
          : { authMethod: CLAUDE_SUBSCRIPTION, email: account.email }),
      });
    case 'logout':
      return account.signOut();
    default:
      process.exitCode = 2;
  }
}
