import { posix } from 'node:path';
import { processGroup } from './process-family.ts';
import type { AiTool, ProviderRuntime } from './record.ts';

const PROGRAMS: Record<AiTool, string> = { 'claude-code': 'claude', codex: 'codex' };
const KEPT = ['HOME', 'USER', 'LOGNAME', 'LANG', 'LC_ALL', 'TMPDIR', 'TZ', 'SYSTEMROOT', 'WINDIR'];
/** The shell's own switch would turn its program into a plain script host, and the AI tool thinks it runs inside itself. */
export const REMOVED = ['ELECTRON_RUN_AS_NODE', 'CLAUDECODE'];

const programFolders = (home: string) => [
  posix.join(home, '.local/bin'),
  '/opt/homebrew/bin',
  '/usr/local/bin',
];

export const macosProviderRuntime: ProviderRuntime = {
  available: true,
  processes: processGroup,
  installer: (script) => ({ executable: '/bin/bash', args: [script] }),
  candidates: (provider, home) =>
    programFolders(home).map((folder) => posix.join(folder, PROGRAMS[provider])),
  environment(native, ambient, home) {
    const environment: NodeJS.ProcessEnv = native ? { ...ambient } : {};
    for (const name of REMOVED) delete environment[name];
    for (const name of KEPT) if (ambient[name]) environment[name] = ambient[name];
    const folders = [...programFolders(home), '/usr/bin', '/bin'];
    if (native && ambient.PATH) folders.push(ambient.PATH);
    environment.PATH = folders.join(':');
    return environment;
  },
};
