import { z } from 'zod';
import { notFound, Refusal } from '../http/refusal.ts';
import { gitFolderOf, openRepository } from '../repositories/index.ts';
import { touchesNothing } from '../rights/index.ts';
import { operation } from './operation.ts';

const MOST_PATHS = 200;
const LONGEST_TEXT = 40_000;

/** The context documents of the conversation's website; in General those that the whole workspace shares. */
export const contextOperation = operation({
  input: z.strictObject({
    path: z.string().max(1024).optional(),
    offset: z.int().min(0).default(0),
    afterPath: z.string().max(1024).optional(),
  }),
  touches: touchesNothing,
  async run({ services, access, chat }, { path, offset, afterPath = '' }) {
    const { workspaceId, shared } = access;
    if (!chat.site_id && shared)
      throw new Refusal(403, 'The person has no part in this workspace’s shared context.');
    const place = { workspaceId, siteId: chat.site_id, kind: 'context' } as const;
    const repository = await openRepository(services, place);
    if (path === undefined) {
      const paths = repository.files.map((file) => file.path).sort();
      const rest = paths.filter((one) => one > afterPath);
      const listed = rest.slice(0, MOST_PATHS);
      return { paths: listed, ...(rest.length > MOST_PATHS && { nextPath: listed.at(-1) }) };
    }
    const file = repository.files.find((one) => one.path === path);
    const body = file && (await gitFolderOf(services, repository).body(file.oid));
    if (!body) throw notFound('document');
    const text = body.toString();
    const end = offset + LONGEST_TEXT;
    return {
      path,
      text: text.slice(offset, end),
      ...(text.length > end && { nextOffset: end }),
    };
  },
});
