import { join } from 'node:path';
import { createAppStart } from '../../main/account/app-start/index.ts';
import { runNextTask, type TaskRunnerOptions } from '../../main/actions/runner/index.ts';
import {
  type createClaude,
  type createCodex,
  createProviderQuestions,
  type ProviderRunOptions,
} from '../../main/ai/providers/index.ts';
import { createKnownModels } from '../../main/ai/providers/known-models.ts';
import { createLimits } from '../../main/ai/providers/limits.ts';
import { prepareBrightfenCore } from '../../main/context/runtime-content/index.ts';
import { createBackgroundUploads, createWaitingEdits } from '../../main/context/save/index.ts';
import { createWorkingFolders } from '../../main/context/working-folder/index.ts';
import { signedInAt } from '../../main/test-session.ts';
import type { placeAiTools } from './ai-tools.ts';
import { accessesFor, type ServedWebsites } from './website-server.ts';

interface Options {
  websites: Pick<ServedWebsites, 'person' | 'site' | 'origin'>;
  parts: ReturnType<typeof placeAiTools>['parts'];
  adapters: {
    'claude-code': ReturnType<typeof createClaude>;
    codex: ReturnType<typeof createCodex>;
  };
  root: string;
  userId?: string | undefined;
}

/** A computer of the person with the app on it. */
export function startComputer({ websites, parts, adapters, root, userId }: Options) {
  const { person, site, origin } = websites;
  const { session } = signedInAt(origin, person.cookie, userId);
  const workingFolders = createWorkingFolders(prepareBrightfenCore, () => {});
  const waitingEdits = createWaitingEdits({
    tell() {},
    state: { activeChatRuns: new Map() },
    session: () => session,
    personalFolder: () => join(root, 'person'),
    workingRoot: () => root,
    workingFolders,
    uploads: createBackgroundUploads(),
  });
  const owner = new AbortController();
  const { adapters: ai, ...accounts } = createLimits(adapters);
  const questions = createProviderQuestions({
    autoPermissions: () => true,
    saveDeviceSettings: async () => {},
  });
  const options: TaskRunnerOptions = {
    person: session,
    appVersion: '0.1.0',
    appStart: createAppStart(root),
    orgId: site.workspace_id,
    root,
    signal: owner.signal,
    heartbeatInterval: 300,
    workingFolders,
    waitingEdits,
    accesses: accessesFor(session),
    aiTools: {
      ...parts.sessions,
      ...questions,
      startTurn: (turn: ProviderRunOptions) => ai[turn.selection.provider].startTurn(turn),
      ...createKnownModels(adapters, accounts.lacksModel),
      ...accounts,
    },
    // Codex asks the person for what its own sandbox refuses.
    interaction(request) {
      const answer = { approved: true, answers: { decision: 'allow' } };
      if (request)
        setImmediate(() => questions.answerProviderRequest({ id: request.id, ...answer }));
    },
  };
  return {
    next: (others: Partial<TaskRunnerOptions> = {}) => runNextTask({ ...options, ...others }),
    stop: (reason?: Error) => owner.abort(reason),
    session,
    waitingEdits,
    ai,
    answer: questions.answerProviderRequest,
  };
}
