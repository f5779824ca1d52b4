/*
 * Checks that readingTools follows the cursors through three pages and keeps only tools marked as
 * read-only, in the order of the list.
 */
import type { ListToolsResult } from '@modelcontextprotocol/sdk/types.js';
import { expect, test } from 'vitest';
import { readingTools } from './contentsquare.ts';

/**
 * Without the second argument the hint is undefined, which has to count as a tool that may change
 * something.
 */
const tool = (name: string, readOnlyHint?: boolean) => ({
  name,
  inputSchema: { type: 'object' as const },
  annotations: { readOnlyHint },
});

test('the tools that read are found on every page of the list', async () => {
  const pages: Record<string, ListToolsResult> = {
    first: { tools: [tool('list-projects', true)], nextCursor: 'second' },
    second: { tools: [tool('create-segment')], nextCursor: 'third' },
    third: { tools: [tool('get-site-metrics', true), tool('delete-segment', false)] },
  };
  // The first request has no cursor and gets the first page.
  const listTools = async (asked?: { cursor?: string | undefined }) =>
    pages[asked?.cursor ?? 'first'] as ListToolsResult;
  const { signal } = new AbortController();
  const found = await readingTools({ listTools }, { signal });
  expect(found.map(({ name }) => name)).toEqual(['list-projects', 'get-site-metrics']);
});
