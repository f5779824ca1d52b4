import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { coreIn, isOnWindows } from '../../../context/runtime-content/index.ts';
import { COMMAND_FILE, OWN_CONFIG, SSH_HOST } from '../../../website-access/relay/index.ts';

/** Behind the two dashes everything is the website's: before them OpenSSH takes options that run programs here. */
const SSH_RULE = `Bash(ssh -F ${OWN_CONFIG} ${SSH_HOST} --:*)`;
/** Of a command in a file, as the shell of Windows might change any other one. */
const WINDOWS_SSH_RULE = `PowerShell(ssh -F ${OWN_CONFIG} ${SSH_HOST} -- ${COMMAND_FILE}:*)`;
const WORKING_FOLDERS = ['conversations', 'websites', 'fallbacks', 'terminal-conversations'];

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
const isFile = (path: string) =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

/** What Claude may do without asking: reach the website, read its own instructions, use the app's tools. */
export async function nativeAllowedTools(native: boolean, cwd: string, toolNames: string[]) {
  const rules = [
    ...(native && (await isFile(join(cwd, OWN_CONFIG))) ? sshRules(cwd) : []),
    ...(native ? await nativeReadRules(cwd) : []),
    ...toolNames.map((name) => `mcp__trellane__${name}`),
  ];
  return rules.length ? ['--allowedTools', ...rules] : [];
}

const sshRules = (cwd: string) => (isOnWindows(cwd) ? [SSH_RULE, WINDOWS_SSH_RULE] : [SSH_RULE]);

/** The core that the app has installed for this person stands beside the working folders. */
export async function nativeReadRules(cwd: string): Promise<string[]> {
  const kind = dirname(cwd);
  const profiles = join(dirname(kind), 'profiles');
  if (!WORKING_FOLDERS.includes(basename(kind)) || !(await isFolder(profiles))) return [];
  const path = absoluteRulePath(profiles);
  return path ? [`Read(${path}/*/.brightfen/cores/${basename(coreIn(profiles))}/**)`] : [];
}

/** A path as the rules want it, with two slashes in front; nothing for one that a rule cannot hold. */
export function absoluteRulePath(path: string): string | undefined {
  const [, drive, rest = ''] = /^([A-Za-z]):[\\/](.*)$/s.exec(path) ?? [];
  const plain = drive ? `/${drive.toLowerCase()}/${rest.replaceAll('\\', '/')}` : path;
  if (!plain.startsWith('/') || /[*?[\]\\!#]/.test(plain)) return undefined;
  return `/${plain.replace(/\/+$/, '')}`;
}
