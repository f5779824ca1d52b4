import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { INSTALLER_HOSTS, INSTALLERS, type InstallerAddress } from '../../../shared/ai-tools.ts';
import { obstacleOf } from '../../../shared/errors/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import type { ProviderId } from '../../../shared/runs/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import type { DesktopSystem } from '../../platform/index.ts';
import { type ProcessLaunch, startProcess } from './process.ts';
import type { ToolPrograms } from './programs.ts';

const LIMIT = 5 * 60_000;
const LARGEST_SCRIPT = 2 * 1024 * 1024;
const MOST_REQUESTS = 4;
const REDIRECTS = [301, 302, 303, 307, 308];
const UNVERIFIED = 'The connection download could not be verified.';

/** Installs an AI tool, or a newer version of it, by its maker's own script. */
export async function installProvider(
  provider: ProviderId,
  os: DesktopSystem,
  programs: ToolPrograms,
  signal: AbortSignal,
  addresses: typeof INSTALLERS = INSTALLERS,
  download = downloadProviderInstaller,
): Promise<void> {
  // A system without AI tools says so here, before anything about installers.
  const environment = programs.providerEnvironment();
  const { installer, processes } = programs.runtime;
  const address = os === 'linux' ? undefined : addresses[provider][os];
  if (!installer || !address)
    throw new Error('Automatic connection setup is not available on this operating system.');
  signal.throwIfAborted();

  const folder = await mkdtemp(join(tmpdir(), 'trellane-provider-'));
  const script = join(folder, 'connect.ps1');
  try {
    await withTimeLimit(LIMIT, signal, async (ending) => {
      const text = await download(address, ending).catch((error) => {
        throw ending.aborted ? new Error(whyEnded(signal)) : error;
      });
      await writeFile(script, text, { flag: 'wx', mode: 0o600 });
      const env = { ...environment, CODEX_NON_INTERACTIVE: 'true' };
      await finished({ ...installer(script), cwd: folder, env, family: processes }, ending, signal);
    });
  } finally {
    // Windows removes no folder in which a program still ends, and the person hears how the installation went.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}

export const CONNECTION_CANCELED = 'Connection canceled.';

const whyEnded = (caller: AbortSignal) =>
  caller.aborted ? CONNECTION_CANCELED : 'Connection setup timed out. Try Connect again.';

const finished = (launch: ProcessLaunch, ending: AbortSignal, caller: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    ending.throwIfAborted();
    const fail = (sentence: string) => reject(new Error(sentence));
    const child = startProcess(launch, {
      leavesOthers: true,
      onEnd(end) {
        if (ending.aborted) fail(whyEnded(caller));
        else if (end.cause === 'start')
          fail('Could not prepare the connection. Try Connect again.');
        else if (end.cause === 'exit' && end.code === 0) resolve();
        else fail('Connection setup did not finish. Try Connect again.');
      },
    });
    child.endInput();
    ending.addEventListener('abort', child.kill, { once: true });
  });

/** The installer script's text, from an address whose host is known, wherever it redirects to. */
export async function downloadProviderInstaller(
  { url, sha256 }: InstallerAddress,
  signal: AbortSignal,
  hosts = INSTALLER_HOSTS,
  request: typeof fetch = fetch,
): Promise<string> {
  let address = URL.parse(url);
  for (let count = 0; count < MOST_REQUESTS; count++) {
    if (!address || !isKnown(address, hosts))
      throw new Error('The connection download returned an unexpected destination. Try again.');
    const response = await request(address, { signal, redirect: 'manual' }).catch((error) => {
      if (obstacleOf(error)) throw error;
    });
    signal.throwIfAborted();
    if (response && REDIRECTS.includes(response.status)) {
      await response.body?.cancel();
      const next = response.headers.get('location');
      if (!next) break;
      address = URL.parse(next, address);
      continue;
    }
    const script = response?.ok && response.body && (await bytesOf(response.body));
    if (!script) throw new Error('Could not download the connection software. Try again.');
    return verified(script, sha256);
  }
  throw new Error('The connection download could not be opened. Try again.');
}

const isKnown = ({ protocol, hostname, port, username, password }: URL, hosts: readonly string[]) =>
  protocol === 'https:' && hosts.includes(hostname) && !port && !username && !password;

/** Nothing when the connection breaks on the way. */
async function bytesOf(body: ReadableStream<Uint8Array>): Promise<Buffer | undefined> {
  const reader = body.getReader();
  const pieces: Uint8Array[] = [];
  let length = 0;
  for (;;) {
    const next = await reader.read().catch(() => undefined);
    if (!next) return undefined;
    if (next.done) return Buffer.concat(pieces);
    pieces.push(next.value);
    length += next.value.length;
    if (length > LARGEST_SCRIPT) {
      await reader.cancel();
      throw new Error(UNVERIFIED);
    }
  }
}

/** A page in place of a script comes from a maintenance notice or a blocked network. */
function verified(script: Buffer, sha256: string | undefined): string {
  const text = script.toString('utf8');
  const digest = hashOf(script);
  if (!text.trim() || text.trim().startsWith('<') || (sha256 && sha256.toLowerCase() !== digest))
    throw new Error(UNVERIFIED);
  return text;
}
