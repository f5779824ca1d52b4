import { CLAUDE_SUBSCRIPTION } from '../../../../shared/ai-tools.ts';
import { isObject, parsedJson } from '../../../../shared/parsed.ts';
import type { ProviderStatus } from '../../../../shared/runs/index.ts';
import { runCommand } from '../process.ts';
import type { ToolPrograms } from '../programs.ts';
import { failedLook, readProviderVersion } from '../versions.ts';
import { claudeModels, offersEffort } from './effort.ts';

const LIMITS = { milliseconds: 10_000, bytes: 65_536 };
const UNVERIFIED = 'Could not verify Claude Code login';

const ACCOUNTS: Readonly<Record<string, string>> = {
  [CLAUDE_SUBSCRIPTION]: 'Your Claude subscription',
  oauth_token: 'Your Claude OAuth account',
  api_key: 'Your Claude API account',
  api_key_helper: 'Your Claude API account',
  third_party: 'Your configured Claude cloud provider',
};

/** What Claude Code's own words about its sign-in mean to the person. */
export function claudeAuthState(
  answer: unknown,
): Pick<ProviderStatus, 'connected' | 'label' | 'isSignedOut'> {
  if (!isObject(answer)) return { connected: false, label: UNVERIFIED };
  const { loggedIn, authMethod } = answer;
  if (loggedIn === false || authMethod === 'none')
    return { connected: false, label: 'Sign in with Claude Code to continue', isSignedOut: true };
  if (loggedIn !== true || typeof authMethod !== 'string')
    return { connected: false, label: UNVERIFIED };
  const label = Object.hasOwn(ACCOUNTS, authMethod) ? ACCOUNTS[authMethod] : undefined;
  return label
    ? { connected: true, label }
    : { connected: false, label: 'Claude Code reported an unsupported login method' };
}

export type ClaudeStatus = ReturnType<typeof createClaudeStatus>;

export function createClaudeStatus(programs: ToolPrograms) {
  /** By program and version. A probe that failed is made again. */
  const effortSupport = new Map<string, boolean>();

  const findClaude = () => programs.findInstalled('claude-code');

  async function output(executable: string, args: string[], signal?: AbortSignal) {
    const launch = await programs.launch(executable, args);
    return runCommand(launch, { ...LIMITS, signal });
  }

  async function supportsClaudeEffort(executable: string, version: string, signal?: AbortSignal) {
    const key = `${executable}:${version}`;
    const known = effortSupport.get(key);
    if (known !== undefined) return known;
    const help = await output(executable, ['--help'], signal);
    if (help.code !== 0) throw new Error('Claude Code shows no help.');
    const supported = offersEffort(help.output);
    effortSupport.set(key, supported);
    return supported;
  }

  async function signInAnswer(executable: string, signal?: AbortSignal): Promise<unknown> {
    const status = await output(executable, ['auth', 'status', '--json'], signal);
    const answer = parsedJson(status.output);
    // Signed out, the command reports a failure of its own.
    const signedOut = status.code === 1 && isObject(answer) && answer.loggedIn === false;
    if (answer === undefined || (status.code !== 0 && !signedOut)) throw new Error(UNVERIFIED);
    return answer;
  }

  /** Read afresh each time. Only a cancellation makes it fail; other problems stand in the label. */
  async function claudeStatus(signal?: AbortSignal): Promise<ProviderStatus> {
    let installed = false;
    const tool = { id: 'claude-code', name: 'Claude' } as const;
    try {
      const executable = await findClaude();
      installed = true;
      // Every reply waits for this, so both are asked at once. The version's problems are told first.
      const signIn = signInAnswer(executable, signal);
      signIn.catch(() => {});
      const version = await readProviderVersion('claude-code', executable, programs, signal);
      const answer = await signIn;
      const { connected, ...state } = claudeAuthState(answer);
      if (!connected) return { ...tool, installed, connected, ...state, models: [], version };
      const { email, authMethod } = isObject(answer) ? answer : {};
      return {
        ...tool,
        installed,
        connected,
        ...state,
        models: claudeModels(await supportsClaudeEffort(executable, version, signal)),
        ...(typeof email === 'string' && { accountEmail: email }),
        canSignOut: authMethod === CLAUDE_SUBSCRIPTION,
        version,
      };
    } catch (error) {
      signal?.throwIfAborted();
      const ordinary = installed ? UNVERIFIED : 'Install Claude Code to connect';
      return { ...tool, installed, connected: false, ...failedLook(error, ordinary), models: [] };
    }
  }

  return { findClaude, claudeStatus };
}
