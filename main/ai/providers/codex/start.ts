import { z } from 'zod';
import { nativeRuntimeMode } from '../../../context/runtime-content/index.ts';
import type { ProviderParts } from '../parts.ts';
import type { ProviderRunOptions, SessionDescriptor } from '../turn.ts';
import { chatGptAccount } from './account.ts';
import { REQUEST_FAILED } from './connection.ts';
import { codexInput } from './input.ts';
import { verifyEmptyCodexMcp } from './isolation.ts';
import { admittedModel } from './models.ts';
import type { CodexConnections } from './open.ts';
import { CodexThread, type RunKind, startThread } from './thread.ts';
import { CodexTurn } from './turn.ts';

interface CodexParts extends Pick<ProviderParts, 'sessions' | 'settings'> {
  connections: CodexConnections;
}

const begun = z.object({ turn: z.object({ id: z.string() }) });

/** Starts a turn in the conversation's thread, or in a new one where there is none that fits. */
export async function startCodex(
  { connections, sessions, settings }: CodexParts,
  options: ProviderRunOptions,
): Promise<() => void> {
  const { signal, session, cwd, tools, selection } = options;
  signal.throwIfAborted();
  const asked = options.tool ? connections.findCodex() : usableCodex(connections, signal);
  const executable = await asked.catch((error) => {
    if (session) sessions.forgetProviderSession(session.key);
    throw error;
  });
  const kind = kindOfRun(options.mode, settings.brightfenOnly());
  const previous = session && (await retainedThread(sessions, session, kind));
  const connection =
    previous?.connection ??
    (await connections.connect(executable, {
      cwd,
      project: tools !== undefined,
      native: kind !== 'restricted',
      withoutPersonalSetup: kind === 'isolated',
      signal,
    }));

  const turn = new CodexTurn({ connection, options, kind, sessions, thread: previous });
  try {
    if (!(await chatGptAccount(connection)))
      throw new Error('Connect your ChatGPT account in Settings first.');
    const model = await admittedModel(connection, selection);
    const thread = previous ?? (await startThread(connection, options, kind, model.id));
    turn.thread = thread;
    if (kind === 'restricted') await verifyEmptyCodexMcp(connection, thread.id);
    if (session && !previous) sessions.rememberProviderSession(session, thread);
    const answer = await connection.request('turn/start', {
      threadId: thread.id,
      input: previous
        ? codexInput(session?.promptWhenContinued ?? '', options.continuedImages)
        : codexInput(options.prompt, options.images),
      model: model.id,
      effort: model.effort,
      ...(kind === 'restricted' && { environments: [] }),
      serviceTierForTurn: 'default',
    });
    const { data } = begun.safeParse(answer);
    if (!data) throw new Error(REQUEST_FAILED);
    turn.begin(data.turn.id);
    return turn.cancel;
  } catch (error) {
    throw turn.giveUp(error);
  }
}

async function usableCodex({ findCodex, codexVersion }: CodexConnections, signal: AbortSignal) {
  const executable = await findCodex();
  await codexVersion(executable, signal);
  return executable;
}

function kindOfRun(mode: string | undefined, brightfenOnly: boolean): RunKind {
  if (!nativeRuntimeMode(mode)) return 'restricted';
  return brightfenOnly ? 'isolated' : 'native';
}

/** Takes the conversation's thread, and closes one that was started with other permissions, or hears nothing more. */
async function retainedThread(
  sessions: ProviderParts['sessions'],
  { key, previousMessageId }: SessionDescriptor,
  kind: RunKind,
): Promise<CodexThread | undefined> {
  const retained = sessions.getProviderSession(key, previousMessageId);
  if (
    retained instanceof CodexThread &&
    retained.kind === kind &&
    (await retained.connection.takesInput())
  )
    return retained;
  if (retained) sessions.forgetProviderSession(key);
  return undefined;
}
