import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { nativeRuntimeMode } from '../../../context/runtime-content/index.ts';
import type { ProviderParts } from '../parts.ts';
import type { ProviderAdapter, ProviderRunOptions } from '../turn.ts';
import { startContinuingClaude } from './continuing.ts';
import { startOneShotClaude } from './one-shot.ts';
import { signInClaude, signOutClaude } from './sign-in.ts';
import { type ClaudeStatus, createClaudeStatus } from './status.ts';

export { claudeRequests } from './questions.ts';

export interface ClaudeParts extends ProviderParts {
  status: ClaudeStatus;
  /** Whether Claude's automatic mode can do its safety check for this account; found out when it fails. */
  automaticMode: { works: boolean };
}

export function createClaude(parts: ProviderParts): ProviderAdapter {
  const { programs, workingRoot } = parts;
  const status = createClaudeStatus(programs);
  const automaticMode = { works: true };
  const claude = { ...parts, status, automaticMode };

  /** A native run without a session gets one for this turn alone, which ends with it. */
  function startSingleTurn(options: ProviderRunOptions) {
    const key = randomUUID();
    return startContinuingClaude(claude, {
      ...options,
      session: { key, orgId: 'native-one-shot', chatId: key, promptWhenContinued: options.prompt },
      onEvent(event) {
        options.onEvent(event);
        if (event.type === 'done') parts.sessions.forgetProviderSession(key);
      },
    });
  }

  return {
    status: status.claudeStatus,
    async signIn(signal) {
      automaticMode.works = true;
      await mkdir(workingRoot(), { recursive: true, mode: 0o700 });
      return signInClaude(programs, await status.findClaude(), workingRoot(), signal);
    },
    async signOut() {
      await mkdir(workingRoot(), { recursive: true, mode: 0o700 });
      return signOutClaude(programs, await status.findClaude(), workingRoot());
    },
    async startTurn(options) {
      options.signal.throwIfAborted();
      const { session, mode } = options;
      if (session) return startContinuingClaude(claude, { ...options, session });
      return nativeRuntimeMode(mode)
        ? startSingleTurn(options)
        : startOneShotClaude(claude, options);
    },
  };
}
