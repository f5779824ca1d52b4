import { win32 } from 'node:path';
import { REMOVED } from './macos-provider-runtime.ts';
import { processTree } from './process-family.ts';
import type { ProviderRuntime } from './record.ts';
import { ProviderRuntimeUnavailableError } from './unavailable.ts';

const { join, isAbsolute } = win32;
const REPLACED = [...REMOVED, 'PATH', 'HOME', 'USERPROFILE', 'LOCALAPPDATA'];

/** Codex as the package manager installs it: the package, its part for this system, and that part nested. */
const CODEX = join('node_modules', '@openai', 'codex');
const CODEX_WINDOWS = join('node_modules', '@openai', 'codex-win32-x64');
const CODEX_PACKAGES = [CODEX, CODEX_WINDOWS, join(CODEX, CODEX_WINDOWS)];
const CODEX_PROGRAMS = ['bin', 'codex'].map((folder) =>
  join('vendor', 'x86_64-pc-windows-msvc', folder, 'codex.exe'),
);

/** Windows compares the names of its variables without their case. */
function variable(ambient: NodeJS.ProcessEnv, name: string): string | undefined {
  const key = Object.keys(ambient).find((candidate) => candidate.toUpperCase() === name);
  return key === undefined ? undefined : ambient[key] || undefined;
}

const absolute = (folders: (string | undefined)[]) =>
  [...new Set(folders.filter((folder) => folder !== undefined && isAbsolute(folder)))] as string[];

export const windowsFolder = (ambient: NodeJS.ProcessEnv) =>
  variable(ambient, 'SYSTEMROOT') ?? 'C:\\Windows';

export function createWindowsProviderRuntime(ambient: NodeJS.ProcessEnv): ProviderRuntime {
  const systemRoot = () => windowsFolder(ambient);
  const local = (from: NodeJS.ProcessEnv, home: string) =>
    variable(from, 'LOCALAPPDATA') ?? join(home, 'AppData', 'Local');

  return {
    available: true,
    processes: processTree(systemRoot),
    installer: (script) => ({
      executable: join(systemRoot(), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
      args: [
        '-NoLogo',
        '-NoProfile',
        '-NonInteractive',
        '-ExecutionPolicy',
        'Bypass',
        '-File',
        script,
      ],
    }),

    candidates(provider, home) {
      const roaming = variable(ambient, 'APPDATA') ?? join(home, 'AppData', 'Roaming');
      const path = (variable(ambient, 'PATH') ?? '')
        .split(';')
        .map((entry) => entry.replace(/^"+|"+$/g, ''));
      const codex = provider === 'codex';
      const programs = absolute([
        join(home, '.local', 'bin'),
        ...(codex
          ? [
              variable(ambient, 'CODEX_INSTALL_DIR'),
              join(local(ambient, home), 'Programs', 'OpenAI', 'Codex', 'bin'),
            ]
          : []),
        join(local(ambient, home), 'Microsoft', 'WinGet', 'Links'),
        ...path,
      ]).map((folder) => join(folder, codex ? 'codex.exe' : 'claude.exe'));
      if (!codex) return [...new Set(programs)];

      const prefixes = absolute([
        variable(ambient, 'NPM_CONFIG_PREFIX'),
        join(roaming, 'npm'),
        ...path,
      ]);
      const packaged = prefixes.flatMap((prefix) =>
        CODEX_PACKAGES.flatMap((folder) =>
          CODEX_PROGRAMS.map((program) => join(prefix, folder, program)),
        ),
      );
      return [...new Set([...programs, ...packaged])];
    },

    environment(native, from, home) {
      if (!native)
        throw new ProviderRuntimeUnavailableError(
          'Restricted provider execution is unavailable on Windows until native isolation is verified.',
        );
      const kept = Object.entries(from).filter(([name]) => !REPLACED.includes(name.toUpperCase()));
      const localData = local(from, home);
      const path = [
        join(home, '.local', 'bin'),
        join(localData, 'Programs', 'OpenAI', 'Codex', 'bin'),
        variable(from, 'PATH'),
      ];
      return {
        ...Object.fromEntries(kept),
        USERPROFILE: home,
        HOME: home,
        LOCALAPPDATA: localData,
        PATH: path.filter(Boolean).join(';'),
      };
    },
  };
}
