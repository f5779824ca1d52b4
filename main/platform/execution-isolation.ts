import { constants } from 'node:fs';
import { access, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { DesktopPlatform } from './record.ts';

const PERSONAL_SETUP = [
  '.codex/AGENTS.md',
  '.codex/AGENTS.override.md',
  '.codex/skills',
  '.codex/memories',
  '.codex/plugins',
  '.claude',
  '.agents',
  'AGENTS.md',
];

/** Hides the person's own instructions for AI tools from a tool that runs under this policy. */
export function macosExecutionIsolation(
  sandboxLauncher: string,
  home = homedir(),
): DesktopPlatform['executionIsolation'] {
  return {
    available: true,
    async restrictedCodexSandbox() {
      await access(sandboxLauncher, constants.X_OK);
      const paths = PERSONAL_SETUP.map((path) => join(home, path));
      // A policy counts for real paths, and these are often links into a folder of settings.
      const real = await Promise.all(paths.map((path) => realpath(path).catch(() => path)));
      const rules = [...new Set([...paths, ...real])].map(
        (path) => `(deny file-read-data (subpath ${JSON.stringify(path)}))`,
      );
      return ['(version 1)', '(allow default)', ...rules].join('\n');
    },
  };
}
