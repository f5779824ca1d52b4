// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import type { Hosting } from '../../shared/cloud/index.ts';
import { lastSuccess } from './last-success.ts';
import { RunStore } from './run-store.ts';

// A RunStore reads its ended runs from sessionStorage as it is made, so entries left by one test
// would show up in the next.
beforeEach(() => sessionStorage.clear());

// The first time heard for a run is only the baseline: 10:00 twice changes nothing, 10:05
// overtakes the failure. The second RunStore plays the reload, as it shares nothing with the first
// but sessionStorage.
test('a failure is over once the hosting was connected later, and one that was read stays so after a reload', () => {
  const runs = new RunStore();
  const failed = { runId: 'failed', status: 'failed' } as const;
  runs.observe(failed, '2026-05-01T10:00:00.000Z');
  runs.observe(failed, '2026-05-01T10:00:00.000Z');
  expect([...runs.getState().overtaken]).toEqual([]);
  runs.observe(failed, '2026-05-01T10:05:00.000Z');
  runs.dismiss('read');
  const { overtaken, dismissed } = new RunStore().getState();
  expect([[...overtaken], [...dismissed]]).toEqual([['failed'], ['read']]);
});

const run = { hostingId: 'hosting', purpose: 'hosting', runId: 'run' } as const;
const server = (host: string, verifiedAt?: string) => ({
  hostname: `ssh.${host}`,
  username: 'u1',
  port: 18_765,
  publicKey: 'key',
  ...(verifiedAt && { verifiedAt }),
});
const siteGround = (quayside?: string, orchard?: string) => ({
  sitegroundAccess: {
    servers: { one: server('quayside.example', quayside), two: server('orchard.example', orchard) },
  },
});
/**
 * The host key stays verified in both cases, so only the lost connectedAt can end the run.
 */
const admTools = (connectedAt?: string) => ({
  api: { ...(connectedAt && { connectedAt }), websites: [], services: [] },
  admHostKeys: { one: server('adm.example', '2026-05-01') },
});

// Each row lists the connections seen in turn. In the second, 05-03 merely raises the baseline of
// a completed run. Then quayside loses its time while orchard gets 05-04, which would raise the
// baseline again if it counted, so the expected end proves that only the target's server does.
test.each<[string, Partial<HostingConnectorState>, object[], boolean]>([
  [
    'stays while another server refuses',
    { targetDomain: 'quayside.example' },
    [siteGround('2026-05-01', '2026-05-02'), siteGround('2026-05-01')],
    false,
  ],
  [
    'is over once its own server refuses',
    { targetDomain: 'quayside.example' },
    [siteGround('2026-05-01'), siteGround('2026-05-03'), siteGround(undefined, '2026-05-04')],
    true,
  ],
  ['is over once the account refuses', {}, [admTools('2026-05-01'), admTools()], true],
  ['stays where it has connected no server', {}, [siteGround(), siteGround()], false],
])('what is told of a connection %s', (_, more, seen, isOver) => {
  const runs = new RunStore();
  const state = { ...run, status: 'complete', ...more } as const;
  for (const connection of seen) {
    const hosting = [{ id: 'hosting', connection } as Hosting];
    runs.observe(state, lastSuccess(state, { hosting, sites: [] }));
  }
  expect(runs.getState().overtaken.has('run')).toBe(isOver);
});

test('each question of a run is answered once', async () => {
  const hostingConnector = vi.fn(async () => null);
  Object.assign(window, { trellane: { hostingConnector } });
  const runs = new RunStore();
  const state = { ...run, orgId: 'o', step: 0, completed: [], message: '' };
  for (const choices of [['connect', 'keep'], ['quayside.example']]) {
    runs.accept({ ...state, status: 'waiting', choices });
    const [domain = ''] = choices;
    // Both calls start before either is answered. The first marks the run as chosen before it
    // awaits, so the second returns without asking.
    await Promise.all([runs.choose('run', domain), runs.choose('run', domain)]);
    expect(hostingConnector).toHaveBeenLastCalledWith({ action: 'select', runId: 'run', domain });
    // A state without choices lifts that mark; otherwise the second question could not be
    // answered.
    runs.accept({ ...state, status: 'running', choices: undefined });
  }
  expect(hostingConnector).toHaveBeenCalledTimes(2);
});
