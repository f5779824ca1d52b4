import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { reading, workspaceRequests } from '../../../shared/cloud/index.ts';
import type { RunInput } from '../../../shared/runs/index.ts';
import { type Locale, translate } from '../../../shared/texts/index.ts';
import type { Session } from '../../account/session/index.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import { writeAsApp } from '../../cloud/apps-messages/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { hasReply } from '../launched-work/index.ts';
import type { WaitingWork } from './record.ts';

type Ended = NonNullable<WaitingWork['ended']>;
/** What a conversation can be told of a website's work. */
export type News = Ended & { website: string; kind: WaitingWork['work']['kind'] };

const DONE = {
  'workflow-start': 'native.workflowInForce',
  'workflow-resume': 'native.workflowInForce',
  'workflow-held-up': 'native.workflowInForce',
  clone: 'native.copyProven',
  study: 'native.studyComplete',
} as const satisfies Record<News['kind'], string>;

/** The message stands among the person's own, and so in their language. */
export const newsOfWork = (locale: Locale, news: readonly News[]): string =>
  [
    ...news.map((one) =>
      one.how === 'done'
        ? translate(locale, DONE[one.kind], one)
        : translate(locale, 'native.workNotBegun', one),
    ),
    translate(locale, 'native.nextStep'),
  ].join('\n');

export interface TellingOptions {
  words: (news: News[]) => string;
  /** Completes once the cloud has what was said in this conversation, as far as it can be reached. */
  conversationWhole: (orgId: string, chatId: string) => Promise<void>;
  /** Answers a message in the window. Completes when the AI tool has started. */
  startRun: (run: RunInput) => Promise<unknown>;
}

const seenWebsites = reading(
  workspaceRequests.snapshot,
  z.object({ sites: z.array(z.object({ id: z.string(), name: z.string() })) }),
);

/** Has a conversation go on that has waited for this work. Where the app ends before its AI has begun, that is made up for. */
export async function goOnIn(
  { words, conversationWhole, startRun }: TellingOptions,
  { api, signal }: Session,
  ended: readonly (WaitingWork & { ended: Ended })[],
  forget: () => Promise<void>,
): Promise<void> {
  const [first] = ended;
  if (!first?.tells) return forget();
  const { orgId, chatId } = first.tells;
  const { id: messageId, selection } = first;
  try {
    const names = new Map<string, string>();
    for (const org of new Set(ended.map((one) => one.orgId))) {
      const { sites } = await ask(api, seenWebsites, { org });
      for (const { id, name } of sites) names.set(id, name);
    }
    const news = ended.flatMap(({ siteId, work, ended: how }) => {
      const website = names.get(siteId);
      return website === undefined ? [] : { ...how, website, kind: work.kind };
    });
    if (!news.length) return await forget();
    await writeAsApp(api, first.tells, { id: messageId, content: words(news) });
    await conversationWhole(orgId, chatId);
    if (await hasReply(api, first.tells, messageId)) return await forget();
  } catch (error) {
    // The conversation is gone, or closed to this person.
    if (isFinalRefusal(error)) return forget();
    throw error;
  }
  try {
    await startRun({ runId: randomUUID(), orgId, chatId, messageId, selection });
  } finally {
    if (!signal.aborted) await forget();
  }
}
