import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Fault } from '../../cloud/http/faults.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../../cloud/seed/index.ts';
import type { CloudOptions } from '../../cloud/service.ts';
import { PASSWORD, signInCookie, startTestCloud } from '../../cloud/test-cloud.ts';
import { createCloudCall } from '../../main/cloud/call/index.ts';
import type { WorkspaceApi } from '../../main/context/working-folder/index.ts';

/** The cloud service with its example, and the person who looks after Harbor Bakery there. */
export async function openExampleWebsite(options: Partial<CloudOptions> = {}) {
  /** Told of every request; what it answers is the way in which the request fails. */
  const faults: { next?: ((method: string, path: string) => Fault | undefined) | undefined } = {};
  const gitFolder = mkdtempSync(join(tmpdir(), 'repositories-'));
  const cloud = await startTestCloud({
    ...options,
    gitFolder,
    fault: (method, path) => faults.next?.(method, path),
  });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const cookie = await signInCookie(cloud.origin, EXAMPLE_ACCOUNT);
  const call = createCloudCall({
    apiOrigin: cloud.origin,
    cookie: () => cookie,
    startBrowserBridge: async () => ({ ready: false }),
  });
  const api: WorkspaceApi = (path, method, body) => call(path, method, body);
  const { user } = (await api('/api/me')) as { user: { id: string } };
  const website = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  return {
    cloud,
    cookie,
    gitFolder,
    faults,
    api,
    userId: user.id,
    orgId: website.workspace_id,
    siteId: website.id,
  };
}
export type ExampleWebsite = Awaited<ReturnType<typeof openExampleWebsite>>;
