import { useState } from 'react';
import {
  type ActionStatus,
  type AnswerOf,
  actionRequests,
  CLOSED,
  type Earlier,
  type ListedAction,
} from '../../shared/cloud/index.ts';
import { asActionsChange, ask, type Continued, useRemote } from '../cloud/index.ts';
import { awaitsPerson, type Filter, isLookUnderWay, orderedActions, titleOf } from './task.ts';

type Answer = AnswerOf<typeof actionRequests.list>;

const continued: Continued<Answer> = {
  query: ({ recent }) => (recent ? `&since=${encodeURIComponent(recent.until)}` : ''),
  join(known, news) {
    if (!known.recent || !news.recent || news.recent.isWhole) return news;
    return {
      ...news,
      tasks: joined(known.tasks, news.tasks),
      recent: { ...known.recent, ...news.recent },
    };
  },
};

/** Where both have one, that of the second list counts. */
function joined(known: readonly ListedAction[], news: readonly ListedAction[]): ListedAction[] {
  if (!news.length) return known as ListedAction[];
  return [...new Map([...known, ...news].map((task) => [task.id, task])).values()];
}

/** What was read of the closed Actions of a tab, and where it goes on. */
interface Page {
  tasks: readonly ListedAction[];
  earlier: Earlier | undefined;
}

/**
 * The Actions of the whole workspace, or of one website. All open ones are known, and the closed ones as far back as
 * somebody has scrolled.
 */
export function useActions(orgId: string, siteId: string | undefined, filter: Filter) {
  const { value, error, reload } = useRemote(
    actionRequests.list,
    { org: orgId, query: { agentSources: '1', only: 'recent', ...(siteId && { siteId }) } },
    asActionsChange,
    continued,
  );
  const first = value?.recent?.earlier;
  const [read, setRead] = useState<{ from?: string | undefined } & Partial<Record<Filter, Page>>>(
    {},
  );
  // Pages that follow on another beginning would leave a gap.
  const pages = read.from === first?.id ? read : {};
  const isClosed = CLOSED.some((status) => status === filter);
  const page =
    filter === 'all' || isClosed ? (pages[filter] ?? { tasks: [], earlier: first }) : undefined;
  const earlier = page?.earlier;

  async function readEarlier() {
    if (!page || !earlier) return;
    const status = CLOSED.find((status) => status === filter);
    const query = { before: earlier.id, ...(siteId && { siteId }), ...(status && { status }) };
    const next = await ask(actionRequests.closed, { org: orgId, query });
    const tasks = [...page.tasks, ...next.tasks];
    setRead((known) => ({
      ...(known.from === first?.id ? known : {}),
      from: first?.id,
      [filter]: { tasks, earlier: next.earlier },
    }));
  }

  const tasks = joined(page?.tasks ?? [], value?.tasks ?? []).map((task) =>
    task.phase === 'generate' ? { ...task, title: titleOf(task) } : task,
  );
  const looks = tasks.filter(isLookUnderWay);
  /** Of what is listed for good. */
  const counts: Partial<Record<ActionStatus, number>> = value?.recent?.counts ?? {};
  return {
    isKnown: value !== undefined,
    /** All that stand in one of the tabs, as far as they are known. */
    listed: orderedActions(tasks, 'all'),
    error,
    reload,
    /** What is older than the closed ones that were read comes with them. */
    rows: orderedActions(tasks, filter).filter(
      ({ created_at = '' }) => !earlier || created_at >= (earlier.created_at ?? ''),
    ),
    counted: (name: Filter) =>
      name === 'all'
        ? Object.values(counts).reduce((sum, count) => sum + count, looks.length)
        : (counts[name] ?? 0) + looks.filter(({ status }) => status === name).length,
    /** Of all tabs. */
    waiting: tasks.filter(awaitsPerson),
    /** The websites of Actions that somebody can have carried out. */
    toApprove: tasks
      .filter(({ status }) => status === 'needs_approval' || status === 'backlog')
      .map(({ site_id }) => site_id),
    /** Where the rows go on, and how the next ones are read. */
    earlier,
    readEarlier,
  };
}
