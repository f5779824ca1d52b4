import { join } from 'node:path';
import { z } from 'zod';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import { boundedJson } from './small-json.ts';

const MOST_ANSWER = 2 * 1024 * 1024;

/** Everything that the Local app is asked for, in its own query language. */
export const LOCAL_QUERIES = {
  sites: '{ sites { id name domain path url status } }',
  site: 'query($id: ID!){ site(id: $id){ id name domain path url status services { name version role } paths { webRoot conf } } }',
  databaseAccount: 'query($id: ID!){ site(id: $id){ id mysql { user password } } }',
  siteLocation: 'query($id: ID!){site(id:$id){id path url status}}',
  addSite: 'mutation($input: AddSiteInput!){ addSite(input: $input){ id status } }',
  job: 'query($id: ID!){ job(id: $id){ id status } }',
  startSite: 'mutation($id: ID!){startSite(id:$id){id status}}',
  stopSite: 'mutation($id: ID!){stopSite(id:$id){id status}}',
} as const;

export interface LocalPayload {
  query: (typeof LOCAL_QUERIES)[keyof typeof LOCAL_QUERIES];
  variables?: Record<string, unknown>;
}

/** Sends one request to the Local app and answers its whole reply. */
export type LocalProvider = (payload: LocalPayload) => Promise<unknown>;

/** Where the Local app of a person keeps its own files. */
export const localDataFolder = (home: string) => join(home, 'Library/Application Support/Local');

const connection = z.object({
  port: z.int().min(1).max(65_535),
  authToken: z.string().min(1).max(4096),
});

/** Changes take the Local app longer than questions. */
const timeFor = ({ query }: LocalPayload) => (query.startsWith('mutation') ? 60_000 : 10_000);

/** Asks the Local app that runs on this computer. Without its connection file, which fails as missing, none runs. */
export async function localApi(
  home: string,
  payload: LocalPayload,
  signal?: AbortSignal,
): Promise<unknown> {
  signal?.throwIfAborted();
  const file = join(localDataFolder(home), 'graphql-connection-info.json');
  const { port, authToken } = connection.parse(await boundedJson(file, 16_384));
  const text = await withTimeLimit(timeFor(payload), signal, async (ending) => {
    const answer = await fetch(`http://127.0.0.1:${port}/graphql`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${authToken}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(payload),
      redirect: 'error',
      signal: ending,
    });
    if (!answer.ok || !answer.body) {
      await answer.body?.cancel();
      throw new Error('Local API unavailable');
    }
    const chunks: Uint8Array[] = [];
    let length = 0;
    for await (const chunk of answer.body) {
      length += chunk.length;
      if (length > MOST_ANSWER) throw new Error('Local response too large');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks).toString('utf8');
  });
  signal?.throwIfAborted();
  const reply = JSON.parse(text);
  if (Array.isArray(reply?.errors) && reply.errors.length)
    throw new Error('Local API rejected this operation');
  return reply;
}
