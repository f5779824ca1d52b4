import { mkdir, readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { z } from 'zod';
import { isObject } from '../../shared/parsed.ts';
import { hasCode } from '../base/errors/index.ts';
import type { DesktopPlatform } from './record.ts';

/** An isolated way of working from a separate test account: the AI tools see none of these homes. */
export interface DeveloperProfile {
  workspace: string;
  protectedHomes: string[];
}

const profileFile = z.object({
  version: z.literal(2),
  enabled: z.literal(true),
  protectedHomes: z.array(z.string().refine(isAbsolute)).nonempty(),
});

/** Reads the profile; nothing when there is none or it is switched off. */
export async function readDeveloperProfile(
  file: string,
  os: DesktopPlatform['os'],
  accountHome = homedir(),
): Promise<DeveloperProfile | undefined> {
  const value = await readJson(file);
  if (value === undefined) return undefined;
  if (!isObject(value)) throw new Error('Invalid developer runtime profile.');
  if (value.enabled === false) return undefined;
  const profile = profileFile.safeParse(value);
  if (os !== 'macos' || !profile.success)
    throw new Error(
      'Invalid developer runtime profile. Use a separate test OS account and version 2 configuration.',
    );

  const home = await realpath(accountHome);
  const protectedHomes = new Set<string>();
  for (const listed of profile.data.protectedHomes) {
    const folder = await realpath(listed).catch(() => {
      throw new Error(
        'A protected personal home could not be found. Check its path in the profile.',
      );
    });
    if (inside(home, folder) || inside(folder, home) || !(await stat(folder)).isDirectory())
      throw new Error(
        'Developer isolation requires a separate OS account. Its own home must stay available.',
      );
    protectedHomes.add(folder);
  }

  const folder = join(dirname(file), 'provider-workspace');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const workspace = await realpath(folder);
  if ([...protectedHomes].some((protectedHome) => inside(protectedHome, workspace)))
    throw new Error('Developer workspace must be outside protected personal homes.');
  return { workspace, protectedHomes: [...protectedHomes] };
}

async function readJson(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw new Error('Could not read the developer runtime profile.');
  }
}

function inside(folder: string, path: string) {
  const way = relative(folder, path);
  return !way.startsWith('..') && !isAbsolute(way);
}

/** Gives the program's path back, unless it lies in a home that the profile protects. */
export async function developerExecutable(
  executable: string,
  profile: DeveloperProfile | undefined,
): Promise<string> {
  if (!profile) return executable;
  const real = await realpath(executable);
  if (profile.protectedHomes.some((home) => inside(home, real)))
    throw new Error(
      'Install the official CLI in the test OS account; an executable inside a protected home cannot be used.',
    );
  return executable;
}

const POLICY_HEAD = '(version 1)\n(allow default)\n';

const protectedRules = (protectedHomes: string[]) =>
  protectedHomes
    .map((home) => JSON.stringify(home))
    .map(
      (path) => `(deny file-read-data (subpath ${path}))\n(deny file-write* (subpath ${path}))\n`,
    )
    .join('');

/** The sandbox policy that closes the protected homes. */
export const developerSandbox = (protectedHomes: string[]) =>
  POLICY_HEAD + protectedRules(protectedHomes);

/** How to start an AI tool or terminal program under the profile and a policy it may already have. */
export async function developerLaunch(
  executable: string,
  args: string[],
  existingPolicy: string | undefined,
  { profile, sandboxLauncher }: { profile?: DeveloperProfile; sandboxLauncher: string },
): Promise<{ executable: string; args: string[] }> {
  if (!profile && existingPolicy === undefined) return { executable, args };
  const program = await developerExecutable(executable, profile);
  const policy =
    existingPolicy === undefined
      ? developerSandbox(profile?.protectedHomes ?? [])
      : `${existingPolicy}\n${protectedRules(profile?.protectedHomes ?? [])}`;
  return { executable: sandboxLauncher, args: ['-p', policy, program, ...args] };
}
