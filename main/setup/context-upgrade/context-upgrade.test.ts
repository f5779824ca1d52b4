/*
 * Checks the rules for reading and proposing in the upgrade tools, and the state an upgrade leaves
 * behind after a failure and a refusal. The proposal tests build fresh tools over one fixed plan
 * and drive them through group.call, the entry a provider's tool calls arrive at, then look at
 * proposal() for what was kept. The last test runs the start function against a failing service
 * and an occupied run table.
 */
import { expect, test } from 'vitest';
import { createState } from '../../base/state.ts';
import { signedIn } from '../../test-session.ts';
import { createContextUpgrades } from './index.ts';
import { type UpgradePlan, upgradeTools } from './tools.ts';

/**
 * At 40,000 characters this takes three reads, at 0, 16,000 and 32,000, so reading order and a
 * partial read can be tested.
 */
const long = 'x'.repeat(40_000);
/**
 * a.md is both a target and an existing document, new.md is a target that does not exist yet, and
 * own.md exists without being a target.
 */
const plan = {
  target: {
    documents: [
      { path: 'a.md', content: 'Template A' },
      { path: 'new.md', content: 'Template of the new one' },
    ],
  },
  documents: [
    { path: 'a.md', content: long },
    { path: 'own.md', content: 'Ours' },
  ],
} as unknown as UpgradePlan;

function started() {
  const { group, proposal } = upgradeTools(plan, new AbortController().signal);
  const read = (path: string, offset: number) =>
    group.call('context_read', { path, offset }) as Promise<{ nextOffset: number | null }>;
  return {
    read,
    proposal,
    async readAll() {
      for (const offset of [0, 16_000, 32_000]) await read('a.md', offset);
      await read('own.md', 0);
    },
    propose: (changes: object[], reviews: object[]) =>
      group.call('context_propose', { summary: 's', reviews, changes }) as Promise<object>,
  };
}

const review = (path: string, decision: 'keep' | 'update', source = 'a.md') => ({
  path,
  decision,
  reason: 'r',
  sources: [source],
});
const change = (path: string, content = 'Ours', source = 'a.md') => ({
  path,
  content,
  sources: [source],
});
/**
 * The one pairing of decisions these targets allow beside a change of new.md: keep needs an
 * existing document, so new.md has to be an update.
 */
const good = [review('a.md', 'keep'), review('new.md', 'update')];

test('a document counts as read only once it was read in its order, to the end', async () => {
  const { read, propose, proposal } = started();
  await read('own.md', 0);
  // Returns text, but leaves the mark at 0 because the beginning was not read yet. The proposal
  // below is therefore still refused after the read at 0, with the mark at 16,000 of 40,000.
  await read('a.md', 16_000);
  expect((await read('a.md', 0)).nextOffset).toBe(16_000);
  expect(await propose([change('new.md')], good)).toMatchObject({ path: 'a.md' });
  expect((await read('a.md', 16_000)).nextOffset).toBe(32_000);
  expect((await read('a.md', 32_000)).nextOffset).toBeNull();
  expect(await propose([change('new.md')], good)).toMatchObject({ prepared: true });
  expect(proposal()?.changes).toHaveLength(1);
  // A second proposal throws, where a refused one comes back as an answer the agent can act on.
  await expect(propose([], good)).rejects.toThrow('already submitted');
});

// Each row passes the checks that come before the one it names. NEW.md is stopped as an unknown
// path, since paths are matched exactly before any case folding.
test.each([
  ['one target twice', [change('new.md')], [good[0], good[0]], 'exactly one'],
  ['a target without a review', [change('new.md')], [good[1]], 'exactly one'],
  ['an update without a change', [], good, 'one matching change'],
  ['two changes of one file', [change('new.md'), change('NEW.md')], good, 'may address only'],
  ['a change that was to be kept', [change('a.md'), change('new.md')], good, 'one matching change'],
  ['a path of nobody', [change('other.md')], good, 'may address only'],
  ['a source that does not exist', [change('new.md', 'Ours', 'x.md')], good, 'Read the complete'],
  ['the template itself', [change('new.md', 'Template of the new one')], good, 'not verbatim'],
  ['an addition that is too long', [change('new.md', 'y'.repeat(100_000))], good, 'must fit'],
  ['a broken field', [{ path: 'new.md' }], good, 'Invalid proposal'],
])('a proposal with %s is refused, and may be corrected', async (_, changes, reviews, sentence) => {
  const { readAll, propose, proposal } = started();
  await readAll();
  expect(await propose(changes, reviews as object[])).toMatchObject({
    error: expect.stringContaining(sentence),
  });
  expect(proposal()).toBeUndefined();
  // The same tools accept a good proposal afterwards, so a refusal must leave neither a stored
  // proposal nor lost reading marks.
  expect(await propose([change('new.md')], good)).toMatchObject({ prepared: true });
});

test('an upgrade that is refused is not told with the reason of the one before', async () => {
  const state = createState();
  const { account } = signedIn(async () => {
    throw new Error('The service is away.');
  });
  const upgrades = createContextUpgrades({
    ...{ state, session: account.session, questions: { remember() {} } },
  } as never);
  const siteId = crypto.randomUUID();
  const selection = { provider: 'codex', model: 'one' };
  const start = () =>
    upgrades.start({ runId: crypto.randomUUID(), orgId: siteId, siteId, selection }, () => {});
  await expect(start()).rejects.toThrow();
  expect(upgrades.stateOf({ siteId }).kind).toBe('failed');
  // An entry that is neither the connector's nor a polling run blocks the next start before any
  // work begins.
  state.runs.set('a reply', { cancel() {}, settled: Promise.resolve() });
  await expect(start()).rejects.toThrow('Finish or stop the current response first.');
  // The old failure is cleared before the refusal is thrown, and a refusal records no failure of
  // its own.
  expect(upgrades.stateOf({ siteId }).kind).toBe('none');
});
