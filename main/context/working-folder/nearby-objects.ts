import { join } from 'node:path';
import { objectsRequest } from '../../../shared/cloud/index.ts';
import { objectIdOf, readObject } from '../../../shared/git/index.ts';
import type { WorkspaceApi } from './documents.ts';

/**
 * Answers a request for Git objects from other working copies of the same repository as far as they have them, and
 * asks the cloud for the rest. A new conversation would otherwise wait for the website's whole history once more.
 */
export const withNearbyObjects =
  (api: WorkspaceApi, copies: readonly string[]): WorkspaceApi =>
  async (path, method, body) => {
    if (!path.endsWith('/objects')) return api(path, method, body);
    const found: { oid: string; data: string }[] = [];
    const missing: string[] = [];
    for (const oid of objectsRequest.parse(body).oids) {
      const object = await nearbyObject(copies, oid);
      if (object) found.push({ oid, data: object.toString('base64') });
      else missing.push(oid);
    }
    if (!missing.length) return found;
    const answer = await api(path, method, { oids: missing });
    return Array.isArray(answer) ? [...found, ...answer] : answer;
  };

/** Agents can write in the other copies too, so an object counts only when it is what its id says. */
async function nearbyObject(copies: readonly string[], oid: string) {
  for (const copy of copies) {
    const object = await readObject(join(copy, '.git'), oid);
    if (object && objectIdOf(object) === oid) return object;
  }
  return undefined;
}
