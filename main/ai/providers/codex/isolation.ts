import { isAbsolute, relative, resolve } from 'node:path';
import { z } from 'zod';
import type { CodexConnection } from './connection.ts';

const MOST_PAGES = 10;
const emptyPage = z.object({
  data: z.array(
    z.object({
      runtimeStatus: z.literal('disabled'),
      tools: z.strictObject({}),
      resources: z.tuple([]),
      resourceTemplates: z.tuple([]),
    }),
  ),
  nextCursor: z.string().nullable(),
});

/** Fails unless every tool server of the thread is off and offers nothing. */
export async function verifyEmptyCodexMcp(connection: CodexConnection, threadId: string) {
  const seen = new Set<string>();
  let cursor: string | null = null;
  for (let count = 0; count < MOST_PAGES; count++) {
    const answer = await connection
      .request('mcpServerStatus/list', { threadId, cursor, limit: 100, detail: 'full' })
      .catch(() => undefined);
    const { data } = emptyPage.safeParse(answer);
    if (!data) break;
    cursor = data.nextCursor;
    if (cursor === null) return threadId;
    if (seen.has(cursor)) break;
    seen.add(cursor);
  }
  throw new Error(
    'Codex could not start with website-only tools. Refresh your connection and retry.',
  );
}

/**
 * The person's own instructions among those that a thread has read: all that do not lie inside the working
 * folder. A thread that does not say what it read counts as having read some.
 */
export function personalInstructionSources(sources: unknown, workspace: string): string[] {
  if (!Array.isArray(sources)) return ['(not reported)'];
  const folder = resolve(workspace);
  return sources.map(String).filter((source) => {
    const way = relative(folder, source);
    return !way || way.startsWith('..') || isAbsolute(way);
  });
}
