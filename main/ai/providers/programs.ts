import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { homedir } from 'node:os';
import type { ProviderId } from '../../../shared/runs/index.ts';
import {
  type DesktopPlatform,
  type DeveloperProfile,
  developerExecutable,
  developerLaunch,
} from '../../platform/index.ts';
import { workplaceEnvironment } from '../../website-access/relay/index.ts';
import type { ProcessRecord } from './left-behind.ts';
import type { ProcessLaunch } from './process.ts';
import { ProviderMissingError } from './versions.ts';

interface ProgramsOptions {
  platform: Pick<DesktopPlatform, 'providerRuntime' | 'executionIsolation' | 'sandboxLauncher'>;
  developerProfile: () => DeveloperProfile | undefined;
  record?: ProcessRecord;
  ambient?: NodeJS.ProcessEnv;
  home?: string;
}

interface LaunchOptions {
  /** Questions to the tool about itself need no folder of their own. */
  cwd?: string;
  /** The folder whose websites it may reach, where that is another one. */
  workplace?: string | undefined;
  /** A restricted run gets an environment of its own. */
  native?: boolean;
  /** The sandbox policy to run under. */
  policy?: string;
  /** Runs the program itself, without the developer profile's sandbox. */
  direct?: boolean;
}

const MISSING: Readonly<Record<ProviderId, string>> = {
  'claude-code': 'Install the official Claude Code CLI, then sign in with your own account.',
  codex: 'Install the official Codex CLI to connect your ChatGPT account.',
};

/** The AI tools' programs on this computer: where they are and how they are started. */
export type ToolPrograms = ReturnType<typeof createToolPrograms>;

export function createToolPrograms(options: ProgramsOptions) {
  const { platform, developerProfile, record, ambient = process.env, home = homedir() } = options;
  const { providerRuntime, executionIsolation, sandboxLauncher } = platform;

  const providerEnvironment = (native = true) => providerRuntime.environment(native, ambient, home);

  /** The first program that this account may run. Fails on a system without AI tools. */
  async function find(provider: ProviderId): Promise<string | undefined> {
    for (const candidate of providerRuntime.candidates(provider, home)) {
      const usable = await access(candidate, constants.X_OK)
        .then(() => developerExecutable(candidate, developerProfile()))
        .catch(() => undefined);
      if (usable) return usable;
    }
  }

  return {
    runtime: providerRuntime,
    providerEnvironment,
    /** The policy that hides the person's own instructions; fails where the system has none. */
    instructionHidingPolicy: () => executionIsolation.restrictedCodexSandbox(),

    find,

    /** The same, for work that needs the tool: it fails with what the person can do. */
    async findInstalled(provider: ProviderId): Promise<string> {
      const executable = await find(provider);
      if (!executable) throw new ProviderMissingError(MISSING[provider]);
      return executable;
    },

    async launch(
      executable: string,
      args: string[],
      {
        cwd = developerProfile()?.workspace ?? process.cwd(),
        native = true,
        workplace = cwd,
        policy,
        direct = false,
      }: LaunchOptions = {},
    ): Promise<ProcessLaunch> {
      const env = withoutDetour({
        ...providerEnvironment(native),
        ...workplaceEnvironment(workplace),
      });
      const start = direct
        ? { executable, args }
        : await developerLaunch(executable, args, policy, {
            profile: developerProfile(),
            sandboxLauncher,
          });
      return { ...start, cwd, env, family: providerRuntime.processes, record };
    },
  };
}

/** The app's own tools are on this computer, where a proxy of the person's environment doesn't lead. */
function withoutDetour(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const known = Object.keys(environment).filter((name) => name.toUpperCase() === 'NO_PROXY');
  const names = known.length ? known : ['NO_PROXY'];
  const values = names.map((name) => [
    name,
    [environment[name], '127.0.0.1'].filter(Boolean).join(','),
  ]);
  return { ...environment, ...Object.fromEntries(values) };
}
