/*
 * Turns a requested start into a running process: it picks the executable, prepares the folder,
 * puts the arguments together and launches them in a pseudo terminal. A shell works directly in
 * the website's shared folder, while an AI tool gets a folder of its own for the tab, with links
 * into the shared one. The order matters, since the tab's folder links to what `acquire` returns
 * and Codex is asked about the finished folder.
 */
import { writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { type Locale, translate } from '../../shared/texts/index.ts';
import type { AiTools, ToolPrograms } from '../ai/providers/index.ts';
import { hasCode } from '../base/errors/index.ts';
import { type ConversationFolder, conversationDirectory } from './conversation-folder.ts';
import type { TerminalStart } from './local-terminals.ts';
import { startInPseudoTerminal } from './pseudo-terminal.ts';
import type { TerminalProcess } from './session.ts';
import type { TerminalWorkspaces } from './workspaces.ts';

interface TerminalPrograms {
  /** The shell of this system's terminals; without one there are none. */
  terminalShell: string | undefined;
  programs: ToolPrograms;
  /** What Codex is told in a terminal besides. */
  codexArguments: AiTools['codexInTerminal'];
  workspaces: TerminalWorkspaces;
  locale: () => Locale;
}

export const MAC_ONLY = 'Local website terminals are available in Trellane for Mac.';

/**
 * Written under both names, `AGENTS.md` and `CLAUDE.md`, so either AI tool finds the same
 * directions.
 */
const agentEntry = `# Trellane website terminal

Start by reading trellane.md and website-context.md in this directory. They identify the
website and link its authorized context, enabled skills, Brightfen instructions, and
personal context. This process runs on the local computer in that website's workspace.
`;

/** Starts the person's shell or AI tool in the website's folder. */
export async function startTerminalProcess(
  start: TerminalStart,
  { terminalShell, programs, codexArguments, workspaces, locale }: TerminalPrograms,
): Promise<TerminalProcess> {
  if (!terminalShell) throw new Error(MAC_ONLY);
  const { person, scope, program, size, resume, signal } = start;
  const environment = programs.providerEnvironment();
  const executable =
    program === 'shell'
      ? shellOf(environment, terminalShell)
      : await programs.findInstalled(program);
  const shared = await workspaces.acquire(person, scope, signal);
  if (program !== 'shell') await workspaces.bringUpToDate(person, scope, signal);
  const { folder: cwd, setAside }: ConversationFolder =
    program === 'shell'
      ? { folder: shared, setAside: [] }
      : await conversationDirectory(workspaces.base(), { scope, shared, resume, program });
  await Promise.all(['AGENTS.md', 'CLAUDE.md'].map((name) => writeOnce(join(cwd, name))));
  // One that can't be asked says itself what is wrong with it.
  const told = program === 'codex' ? await codexArguments(cwd, signal).catch(() => []) : [];
  // The last look before the launch: a terminal closed during the preparations starts no program.
  signal.throwIfAborted();
  const launch = await programs.launch(executable, [...told, ...programArguments(start)], {
    cwd,
    workplace: shared,
  });
  const started = await startInPseudoTerminal(launch, size, signal);
  // The notice tells the person under which names the files that stood in the way of a link lie
  // now.
  if (!setAside.length) return started;
  const names = setAside.join(', ');
  return { ...started, notice: translate(locale(), 'native.terminalSetAside', { names }) };
}

/**
 * A `SHELL` that is missing, empty or relative gives way to the system's usual one.
 */
const shellOf = ({ SHELL }: NodeJS.ProcessEnv, usual: string) =>
  SHELL && isAbsolute(SHELL) ? SHELL : usual;

function programArguments({ program, resume, claudeSession }: TerminalStart): string[] {
  switch (program) {
    case 'shell':
      return [];
    case 'claude-code':
      // A first start passes `--session-id` with the id, which settles the conversation's name in
      // advance; a later one passes `--resume` with the same id.
      return claudeSession ? [resume ? '--resume' : '--session-id', claudeSession] : [];
    case 'codex':
      // Codex gets no id. It takes up the last conversation, which is why its tab depends on
      // keeping the same folder.
      return [...(resume ? ['resume', '--last'] : []), '--no-alt-screen'];
  }
}

/** A file that stands there already is the person's. */
const writeOnce = (file: string) =>
  writeFile(file, agentEntry, { flag: 'wx', mode: 0o600 }).catch((error) => {
    // The `wx` flag makes the write fail when the file exists, and that failure alone is passed
    // over.
    if (!hasCode(error, 'EEXIST')) throw error;
  });
