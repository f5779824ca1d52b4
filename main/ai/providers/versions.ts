import type { ProviderId, ProviderStatus } from '../../../shared/runs/index.ts';
import { ProviderRuntimeUnavailableError } from '../../platform/index.ts';
import { runCommand } from './process.ts';
import type { ToolPrograms } from './programs.ts';

/** The tool's version is missing, unreadable or too old. Its message may stand as a status. */
export class ProviderVersionError extends Error {}

/** It has not told its version, and may when it is asked again. */
class ProviderSilentError extends ProviderVersionError {}

/** The tool is not installed at all. */
export class ProviderMissingError extends Error {}

export const providerMinimumVersions: Readonly<Record<ProviderId, string>> = {
  'claude-code': '2.1.288',
  codex: '0.160.0',
};

const NAMES: Readonly<Record<ProviderId, string>> = {
  'claude-code': 'Claude Code',
  codex: 'Codex',
};
const NUMBER = '(0|[1-9]\\d{0,5})';
const VERSION = [NUMBER, NUMBER, NUMBER].join('\\.');
const BANNERS: Readonly<Record<ProviderId, RegExp>> = {
  'claude-code': new RegExp(`^${VERSION} \\(Claude Code\\)$`),
  codex: new RegExp(`^codex-cli ${VERSION}$`),
};

/** The version in what a tool says of itself, when it is new enough. */
export function supportedProviderVersion(provider: ProviderId, banner: string): string {
  const minimum = providerMinimumVersions[provider];
  const version = BANNERS[provider].exec(banner.trim())?.slice(1).map(Number);
  if (!version)
    throw new ProviderVersionError(
      `Trellane could not verify the ${NAMES[provider]} CLI version. Use an official stable release (${minimum} or newer).`,
    );
  const wanted = minimum.split('.').map(Number);
  const difference = version.map((part, place) => part - (wanted[place] ?? 0)).find(Boolean) ?? 0;
  if (difference < 0)
    throw new ProviderVersionError(`Trellane requires ${NAMES[provider]} ${minimum} or newer.`);
  return version.join('.');
}

export async function readProviderVersion(
  provider: ProviderId,
  executable: string,
  programs: ToolPrograms,
  signal?: AbortSignal,
): Promise<string> {
  const launch = await programs.launch(executable, ['--version'], { direct: true });
  const { code, output } = await runCommand(launch, {
    milliseconds: 10_000,
    bytes: 4_096,
    signal,
  }).catch(() => {
    signal?.throwIfAborted();
    return { code: null, output: '' };
  });
  if (code !== 0)
    throw new ProviderSilentError(
      `Trellane could not check the ${NAMES[provider]} CLI version. Try again.`,
    );
  return supportedProviderVersion(provider, output);
}

/** What a look at a tool that failed says of it. Only a version and a system that don't do stay as they are. */
export function failedLook(
  error: unknown,
  ordinary: string,
): Pick<ProviderStatus, 'label' | 'mayComeBack'> {
  const isTold =
    error instanceof ProviderVersionError || error instanceof ProviderRuntimeUnavailableError;
  const mayComeBack = !isTold || error instanceof ProviderSilentError;
  return { label: isTold ? error.message : ordinary, ...(mayComeBack && { mayComeBack }) };
}
