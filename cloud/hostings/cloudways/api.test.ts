/*
 * Checks with a stubbed fetch that a list of 1001 applications is shortened to what the shared
 * answer schema accepts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cloudwaysRequests } from '../../../shared/cloud/index.ts';
import { cloudwaysApi } from './api.ts';

afterEach(() => void vi.unstubAllGlobals());

test('an account with more applications than can be listed still lists the first', async () => {
  const apps = Array.from({ length: 1001 }, (_, index) => ({
    id: index + 1,
    server_id: 7,
    application: 'wordpress',
  }));
  vi.stubGlobal('fetch', async () => Response.json({ apps }));
  const applications = await cloudwaysApi('token').applications();
  const { answer } = cloudwaysRequests.applications;
  expect(answer.safeParse({ applications })).toMatchObject({ success: true });
  // The numeric ids 1 and 7 come back as strings, and the order of the list is kept.
  expect(applications[0]).toMatchObject({ id: '1', serverId: '7' });
});
