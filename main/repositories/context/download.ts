import { setImmediate } from 'node:timers/promises';
import {
  MAX_OBJECTS_PER_REQUEST,
  type Method,
  MOST_OBJECTS,
  repositoryRequestsAt,
} from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { decode } from '../git-formats/index.ts';
import { inGroups } from './groups.ts';
import { readStored, writeStored } from './repository.ts';

/** A request to the cloud; it throws for every answer outside 2xx. */
export type RepositoryApi = (path: string, method?: Method, body?: unknown) => Promise<unknown>;

/** The newest commit of each working copy whose whole history this run of the program has checked. */
const checked = new Map<string, string>();

/**
 * Walks the history behind a commit, each object checked against its id, and fetches what is not there. It goes no
 * further back than the copy's own commit where everything behind that one was checked before. Answers the commits on
 * the way.
 */
export async function downloadHistory(
  dir: string,
  { head, localHead }: { head: string; localHead: string | null },
  endpoint: string,
  api: RepositoryApi,
  progress?: (count: number) => void,
): Promise<Set<string>> {
  const known = localHead !== head && checked.get(dir) === localHead ? localHead : undefined;
  const seen = new Set<string>();
  const commits = new Set<string>();
  let pending = [head];
  // The next objects are already on their way while the last ones are written.
  let writing: Promise<unknown> = Promise.resolve();

  const accept = (id: string, data: Buffer, isStored: boolean) => {
    const { type, refs } = decode(data, id);
    if (type === 'commit') commits.add(id);
    seen.add(id);
    // A commit names its files first, and then those before it.
    for (const ref of isStored && id === known ? refs.slice(0, 1) : refs)
      if (!seen.has(ref)) pending.push(ref);
  };

  const fetchObjects = async (ids: string[]): Promise<void> => {
    let objects: { oid: string; data: string }[];
    try {
      objects = await ask(api, repositoryRequestsAt(endpoint).objects, { body: { oids: ids } });
    } catch (error) {
      if (ids.length < 2 || !mayPassInHalves(error)) throw error;
      const middle = Math.ceil(ids.length / 2);
      await fetchObjects(ids.slice(0, middle));
      await fetchObjects(ids.slice(middle));
      return;
    }
    const expected = new Set(ids);
    for (const { oid } of objects)
      if (!expected.delete(oid)) throw new Error('Unexpected repository object.');
    const received = objects.map(({ oid, data }) => ({ oid, data: Buffer.from(data, 'base64') }));
    for (const { oid, data } of received) accept(oid, data, false);
    await writing;
    writing = inGroups(received, ({ oid, data }) => writeStored(dir, oid, data));
    writing.catch(() => {});
    if (expected.size)
      throw new Error('Repository download is incomplete; local edits were preserved.');
  };

  try {
    while (pending.length) {
      const round = new Set(pending.slice(0, MAX_OBJECTS_PER_REQUEST));
      pending = pending.slice(MAX_OBJECTS_PER_REQUEST);
      const missing: string[] = [];
      for (const id of round) {
        if (seen.has(id)) continue;
        const stored = await readStored(dir, id);
        if (stored) accept(id, stored, true);
        else missing.push(id);
      }
      if (missing.length) await fetchObjects(missing);
      else await setImmediate();
      if (seen.size > MOST_OBJECTS)
        throw new Error(
          'Repository history needs a larger supported download; local files were preserved.',
        );
      progress?.(seen.size);
    }
  } finally {
    await writing;
  }
  checked.set(dir, head);
  return commits;
}

const INTERRUPTIONS = new Set(['TypeError', 'TimeoutError', 'AbortError']);

/** An interrupted answer, or one that the cloud found too large, may come through in smaller pieces. */
const mayPassInHalves = (error: unknown) =>
  error instanceof Error &&
  (INTERRUPTIONS.has(error.name) || error.message.includes('fewer repository objects'));
