import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { signedIn } from '../test-session.ts';
import { createWebsiteAccesses } from './access/index.ts';
import { openConversationAccess } from './of-conversation.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const folder = mkdtempSync(join(tmpdir(), 'person-'));

/** A cloud that grants the access to this website so many seconds later, and a reply that asks for it. */
function reply({ seconds = 0, website = 'bakery', writes = true }) {
  const requests: string[] = [];
  const stop = new AbortController();
  const { session } = signedIn(async (path, method) => {
    requests.push(`${method} ${path.replace('/api/workspaces/org/', '')}`);
    if (!path.endsWith('/chats/chat/project-runs')) return {};
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    const connection = { sshAvailable: true };
    const context = { website: { id: website, connection }, websiteWritesAvailable: writes };
    return { id: 'run', tools: [], context };
  });
  const access = openConversationAccess({
    accesses: createWebsiteAccesses({
      session: () => session,
      personalFolder: () => folder,
      startRelay: () => Promise.reject(new Error('There is no server.')),
    }),
    person: session,
    orgId: 'org',
    chat: { id: 'chat', site_id: 'bakery' },
    incidentId: 'message',
    startId: 'start',
    signal: stop.signal,
    lost() {},
    onCommand() {},
    async askPerson() {},
  });
  access.catch(() => {});
  return { access, requests, stop };
}

const ASKED = 'POST chats/chat/project-runs';
const GIVEN_BACK = 'DELETE project-runs/run';

test('an access that comes too late is not waited for, and given back', async () => {
  const { access, requests } = reply({ seconds: 8 });
  await vi.advanceTimersByTimeAsync(5000);
  expect(await access).toBeUndefined();
  expect(requests).toEqual([ASKED]);
  await vi.advanceTimersByTimeAsync(3000);
  expect(requests).toEqual([ASKED, GIVEN_BACK]);
});

test('so is one that comes after a Stop, and one to another website', async () => {
  const stopped = reply({ seconds: 2 });
  stopped.stop.abort();
  await expect(stopped.access).rejects.toThrow('aborted');
  const other = reply({ website: 'dentist' });
  await vi.advanceTimersByTimeAsync(2000);
  expect(await other.access).toBeUndefined();
  for (const { requests } of [stopped, other]) expect(requests).toEqual([ASKED, GIVEN_BACK]);
});

test('the server is asked for only where the person may work on it; the access ends once', async () => {
  for (const writes of [true, false]) {
    const { access, requests } = reply({ writes });
    await vi.advanceTimersByTimeAsync(0);
    const opened = await access;
    expect(await opened?.connection()).toEqual(writes ? {} : undefined);
    if (writes) expect(await opened?.startSsh('/work')).toBe(false);
    opened?.close();
    opened?.close();
    const asked = writes ? ['POST project-runs/run/ssh', 'GET project-runs/run/surroundings'] : [];
    expect(requests).toEqual([ASKED, ...asked, GIVEN_BACK]);
  }
});
