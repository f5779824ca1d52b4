/*
 * Gathers from a run and its prepared reply what the agent's tools work with: the ids, the api it
 * is given, the reply's signal, and callbacks that report through the reporter.
 */
import type { AgentToolOptions } from '../agent-tools/index.ts';
import type { CloudCall } from '../cloud-call/index.ts';
import { studyDevice } from '../device-id/index.ts';
import type { PreparedReply } from './preparation.ts';
import type { Run } from './run.ts';

/** What the agent's tools may know of the reply, and do for it. */
export async function toolOptions(
  { options, input, reservation, reporter }: Run,
  { chat, turn, userId, attachWebsite }: PreparedReply,
  api: CloudCall,
): Promise<AgentToolOptions> {
  const { orgId, chatId, selection } = input;
  return {
    api,
    orgId,
    chatId,
    siteId: chat.site_id,
    userId,
    incidentId: turn.answered.id,
    deviceId: await studyDevice(options.workspace()),
    selection,
    signal: reservation.signal,
    showStep: reporter.showStep,
    // The actorId comes after the spread, so it replaces one that the action may already carry.
    appAction: (action) =>
      reporter.send({ type: 'app-action', appAction: { ...action, actorId: userId } }),
    attachWebsite,
  };
}
