import { z } from 'zod';
import {
  type AnswerOf,
  admToolsRequests,
  explorationRequests,
  type Hosting,
} from '../../../../shared/cloud/index.ts';
import { providerOf } from '../../../../shared/hosting-providers.ts';
import { ask } from '../../../cloud/call/index.ts';
import type { AgentToolOptions } from '../options.ts';
import { appTool } from './app-tool.ts';
import { hostingsFor, savedList } from './hostings.ts';
import { picked, view } from './picked.ts';
import { workspaceOf } from './workspace.ts';

const MOST_WEBSITES = 80;
const RUN = 'id status createdAt startedAt finishedAt error'.split(' ');
const SUCCESS = ['runId', 'finishedAt', 'partial'];
const WEBSITE = 'id serverId hostname url sitePath platform source configFile';

export const hostingCheckTool = appTool(
  'trellane_hosting_check',
  'Reads the websites of a saved hosting connection anew, or the saved list where only the provider’s own pages have it. It takes no credentials. "recheck-adm" tests the token of an ADM Tools account, only when the person asks for that: one that is refused is forgotten. A queued or running exploration is no finished check. Where startsAfterThisResponse is true, the app itself opens the exploration’s conversation and sends its first message once this reply has ended well: say so, and leave it closed. Otherwise you may open explorationChatId with trellane_chat_open if the person wants that. A verified server is not a connected website. When you don’t know what came of a write, read the current state before you repeat it.',
  z.strictObject({
    workspaceId: z.guid(),
    hostingId: z.guid(),
    operation: z.enum(['refresh-inventory', 'recheck-adm']),
  }),
  (place) => place,
  async (options, { workspaceId: orgId, hostingId, operation }) => {
    const { api, appAction } = options;
    const place = { org: orgId, hosting: hostingId };
    const known = (await workspaceOf(options, orgId)).hosting.filter(({ id }) => id === hostingId);
    const [one] = known;
    const saved = one && savedList(one);
    if (saved) return { checked: false, saved, hosting: hostingsFor(known), next: missingIn(one) };
    const begun: AnswerOf<typeof explorationRequests.begin> =
      operation === 'recheck-adm'
        ? await ask(api, admToolsRequests.recheck, place)
        : await ask(api, explorationRequests.begin, { ...place, body: { byAgent: true } });
    // A token that was refused is forgotten, which the window shows, too.
    appAction({ kind: 'refresh', orgId });
    if (begun.ok === false) return begun;
    const found = begun.runId ? await ask(api, explorationRequests.read, place) : undefined;
    const { hosting } = await workspaceOf(options, orgId);
    const { current, lastSuccess, stale } = found ?? {};
    const status = current?.status;
    return {
      checked: !found || status === 'complete' || status === 'partial',
      ...(found && {
        discovery: {
          explorationChatId: begun.chatId ?? null,
          startsAfterThisResponse: startExploration(options, orgId, begun, status),
          current: current ? picked(current, RUN) : null,
          lastSuccess: lastSuccess
            ? {
                ...picked(lastSuccess, SUCCESS),
                websites: view(lastSuccess.websites.slice(0, MOST_WEBSITES), WEBSITE),
              }
            : null,
          stale: stale === true,
        },
      }),
      hosting: hostingsFor(hosting.filter(({ id }) => id === hostingId)),
    };
  },
);

const ONLY_SAVED =
  'This provider’s websites are listed by its own pages alone. This is the list as it was saved last. A website that is missing in it is added in “Get started” by its address and folder.';
const NEVER_LISTED =
  'Nothing lists this account’s websites. Follow brightfen-add-hosting with this hosting to find and connect another one.';

const missingIn = ({ provider }: Pick<Hosting, 'provider'>) =>
  providerOf(provider).listsWebsites === 'person' ? NEVER_LISTED : ONLY_SAVED;

/** Has the window begin a queued exploration after this reply. Answers whether it will. */
export function startExploration(
  { appAction }: AgentToolOptions,
  orgId: string,
  { runId, chatId }: AnswerOf<typeof explorationRequests.begin>,
  status: string | undefined,
): boolean {
  if (!runId || !chatId || status !== 'queued') return false;
  appAction({ kind: 'exploration-start', orgId, runId, chatId });
  return true;
}
