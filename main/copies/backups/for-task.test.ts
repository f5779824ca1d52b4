import { expect, test } from 'vitest';
import type { SiteCopyView } from '../../../shared/bridge/index.ts';
import { EXPORT_CUT_OFF } from '../../../shared/cloud/index.ts';
import { certificateNotTrusted, notReached } from '../../../shared/errors/index.ts';
import { verifyForTask } from './for-task.ts';

const saved = { capturedAt: '2030-05-01T08:00:00Z', workingDirectory: '', backupDirectory: '/one' };
const ready = { ready: true, saved };
const running = { job: { state: 'running' }, ready: false };
const interrupted = (fault: string) => ({ job: { state: 'interrupted' }, ready: false, fault });

/** Looks at a backup that stands like this, one time after the other. Answers what was asked for. */
async function backUp(...stands: (object | Error)[]) {
  const asked: string[] = [];
  const backups = {
    async handle(request: unknown) {
      asked.push(Object(request).action);
      const stand = stands.shift();
      if (stand instanceof Error) throw stand;
      return stand as SiteCopyView;
    },
    async abandon(attempt: string) {
      asked.push(`abandon ${attempt}`);
    },
  };
  const { signal } = new AbortController();
  const task = { orgId: 'org', siteId: 'bakery', attempt: 'first', signal };
  const ended = verifyForTask(backups, { ...task, pollInterval: 1, onProgress: async () => {} });
  return { asked, failure: await ended.then(() => undefined, String) };
}

test('a backup goes on after the service was away', async () => {
  const away = new TypeError('fetch failed');
  const cutOff = [
    interrupted(notReached),
    away,
    interrupted(EXPORT_CUT_OFF),
    new TypeError(certificateNotTrusted),
    interrupted(certificateNotTrusted),
  ];
  const { asked, failure } = await backUp(away, running, away, ...cutOff, running, ready);
  expect(failure).toBeUndefined();
  expect(asked).toEqual([
    ...['start', 'start', 'status', 'status'],
    ...['resume', 'resume', 'resume', 'resume', 'resume', 'status'],
  ]);
});

test('a backup that can’t be made ends with its reason', async () => {
  const { asked, failure } = await backUp(running, interrupted('The disk is full.'));
  expect(asked).toEqual(['start', 'status', 'abandon first']);
  expect(failure).toBe('Error: The disk is full.');
});
