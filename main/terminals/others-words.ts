import { randomUUID } from 'node:crypto';
import type { RunEvent } from '../../shared/runs/index.ts';
import { createPermissions, demandYes } from '../ai/agent-tools/index.ts';
import type { AiTools } from '../ai/providers/index.ts';
import { boundTo } from '../cloud/call/index.ts';
import { terminalWebsite } from '../context/working-folder/index.ts';
import { readOthersWords } from '../website-access/others-words/index.ts';
import type { TerminalStart } from './local-terminals.ts';

export interface AskingPerson {
  permission: AiTools['permission'];
  /** Shows the person a question in the window, or takes it back. */
  tell: (event: RunEvent) => void;
}

/** An AI tool in a terminal is sent to the website's documents, too: to those in the folder, once they lie there. */
export async function readBeforeProgram(
  { permission, tell }: AskingPerson,
  { person, scope, program, signal }: TerminalStart,
  folder?: string,
) {
  const api = boundTo(person.api, signal);
  const { userId, orgId, tabId } = scope;
  const place = { ...scope, ...(folder && { folder }) };
  await readOthersWords(api, place, async (question, text) => {
    const { name } = await terminalWebsite(api, scope);
    const runId = randomUUID();
    const permits = createPermissions({ permission })({
      userId,
      chatId: tabId,
      provider: program === 'codex' ? 'Codex' : 'Claude',
      interaction: {
        signal,
        send: (request) =>
          tell({
            runId,
            type: 'provider-request',
            request: request && { ...request, asker: { orgId, website: name } },
          }),
      },
    });
    await demandYes(permits, question, text);
  });
}
