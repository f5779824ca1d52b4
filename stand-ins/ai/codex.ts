import { hashOf } from '../../shared/hash.ts';
import { standInAccount } from './account.ts';
import { runCodexServer } from './codex-server.ts';
import { shellEnvironment } from './codex-shell.ts';
import { signOutOfServer } from './remote-servers.ts';
import { wordTable } from './words.ts';

// Stands in for Codex on a computer without it: the same commands and messages, no AI model.

const HELP = `Usage: codex [command]

The stand-in for Codex. No AI model is at work: it answers from the folder it stands in.

  app-server --stdio      Serve an app over standard input and output
  resume --last           Go on with this folder's last conversation
  login, logout           Sign in, sign out
  --version               Print the version

A word at the start of a line of your message steers it:

${wordTable()}
`;

const args = process.argv.slice(2);
/** Given before the command. */
const settings: string[] = [];
while (args[0] === '-c') settings.push(...args.splice(0, 2).slice(1));
const account = standInAccount('codex');

if (args.includes('--help')) console.log(HELP);
else if (args[0] === 'app-server') runCodexServer();
else if (args[0] === 'mcp') signOutOf(args[2] ?? '');
else if (args[0] === 'login') account.signIn();
else if (args[0] === 'logout') account.signOut();
else if (!account.signedIn()) {
  console.error('Run "codex login" first.');
  process.exitCode = 1;
} else {
  const { talkInTerminal } = await import('./terminal.ts');
  await talkInTerminal({
    tool: 'Codex',
    session: `codex-${hashOf(process.cwd())}`,
    resumes: args[0] === 'resume',
    environment: shellEnvironment(Object.fromEntries(settings.map(settingOf))),
  });
}

function settingOf(setting: string): [string, unknown] {
  const end = setting.indexOf('=');
  return [setting.slice(0, end), JSON.parse(setting.slice(end + 1))];
}

function signOutOf(server: string) {
  if (settings.some((setting) => setting.startsWith(`mcp_servers.${server}.url=`)))
    return console.log(signOutOfServer(server));
  console.error(`No MCP server named '${server}' found.`);
  process.exitCode = 1;
}
