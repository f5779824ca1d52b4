import { z } from 'zod';
import {
  ASK_FIRST,
  appOperationRequests,
  type PermissionQuestion,
  permissionQuestion,
} from '../../../shared/cloud/index.ts';
import { CloudRequestError, SafeToolError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { AgentToolOptions } from './options.ts';

/** An agent that works on one website and reaches for others has to know which of them is meant. */
const declinedPlace = (name: string) =>
  `The person declined what would reach ${name} from this conversation. Ask them before you try anything else there.`;

const DECLINED: Record<PermissionQuestion['kind'], string | ((name: string) => string)> = {
  server: declinedPlace,
  website: declinedPlace,
  orders: (name) =>
    `The person declined what you wanted agents to do on ${name}. Ask them before you plan or change any work there.`,
  login:
    'The person declined a change of how this website is signed in to. Leave its logins as they are.',
  staging:
    'The person declined this website as the staging website. Ask them which one to use instead.',
  repository:
    'The person declined this repository for this website. Ask them which one to use instead.',
};

const DECLINED_WHOLE_SERVER =
  'The person declined commands by the access to the whole server. Work on this website by its own ssh connection, and tell them what that can’t do.';

/**
 * Sends what an agent wants. Where the service says that it reaches beyond the conversation's own website, the person is
 * asked, and it is sent again with what they allowed.
 */
export async function withPermission<Answer>(
  { permits }: Pick<AgentToolOptions, 'permits'>,
  detail: string,
  send: (permitted: string[]) => Promise<Answer>,
): Promise<Answer> {
  let permitted: string[] = [];
  for (;;)
    try {
      return await send(permitted);
    } catch (error) {
      const open = questionsOf(error).filter(({ id }) => !permitted.includes(id));
      if (!open.length) throw error;
      await demandYes(permits, open, detail);
      permitted = [...permitted, ...open.map(({ id }) => id)];
    }
}

/** Asks about all neighbouring websites at once. Fails with what the agent is to do instead, where the person says no. */
export async function demandYes(
  permits: AgentToolOptions['permits'],
  questions: readonly PermissionQuestion[],
  detail: string,
) {
  const [website, ...beside] = questions.filter(({ kind }) => kind === 'website');
  const others = questions.filter(({ kind }) => kind !== 'website');
  for (const question of [...others, ...(website ? [{ ...website, beside }] : [])]) {
    if (await permits({ ...question, detail })) continue;
    const isWholeServer = question.kind === 'server' && question.live;
    const declined = isWholeServer ? DECLINED_WHOLE_SERVER : DECLINED[question.kind];
    const asked = question.kind === 'website' ? [question, ...beside] : [question];
    const names = asked.map(({ name }) => name).join(', ');
    throw new SafeToolError(typeof declined === 'string' ? declined : declined(names));
  }
}

const questionsOf = (error: unknown): PermissionQuestion[] =>
  error instanceof CloudRequestError && error.code === ASK_FIRST
    ? (z.array(permissionQuestion).safeParse(error.questions).data ?? [])
    : [];

/** Where a tool works by requests that don't know of its conversation. */
export interface Reached {
  workspaceId: string;
  /** Agents would work there, or go by something else. */
  siteId?: string | undefined;
  /** The conversation itself would work on its server. */
  attachedSiteId?: string | undefined;
  hostingId?: string | undefined;
  stagingSiteId?: string | null | undefined;
  /** The website would get this one. */
  repository?: string | undefined;
}
type Reply = Pick<AgentToolOptions, 'api' | 'chatId' | 'incidentId' | 'permits'>;

export async function demandPermission(
  reply: Reply,
  { workspaceId: org, siteId, attachedSiteId, hostingId, stagingSiteId, repository }: Reached,
  detail: string,
) {
  const { api, chatId: sourceChatId, incidentId } = reply;
  await withPermission(reply, detail, (permitted) =>
    ask(api, appOperationRequests.admit, {
      org,
      body: {
        sourceChatId,
        incidentId,
        ...(siteId && { siteId }),
        ...(attachedSiteId && { attachedSiteId }),
        ...(hostingId && { hostingId }),
        ...(stagingSiteId && { stagingSiteId }),
        ...(repository && { repository }),
        permitted,
      },
    }),
  );
}
