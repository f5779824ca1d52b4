/*
 * Checks the rules behind the setup without rendering anything: which step is shown, which saved
 * session is accepted, which website is chosen and which steps are missing. The functions get
 * plain objects, cast to the full types where only a few fields matter. Tables hold the cases that
 * differ in their input alone.
 */
import { expect, test } from 'vitest';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { progressOf, type WebsiteProgress } from './progress.ts';
import { readSession, withWebsite } from './session.ts';
import {
  hiddenSteps,
  type Progress,
  type ShownStep,
  STEPS,
  type Step,
  shownPlace,
} from './steps.ts';

/** All steps are done, but those. */
const without = (...missing: ShownStep[]) =>
  Object.fromEntries(STEPS.map((step) => [step, !missing.includes(step)])) as Progress;

// The columns are the name, the step asked for, the progress, whether it is still being checked,
// and the step shown. In the third row 'workflow' is asked for while ai is missing, so it is not
// reachable and the first incomplete step, 'ai', is shown.
test.each<[string, ShownStep, Progress, boolean, ShownStep]>([
  ['a step that can be done', 'hosting', without('hosting', 'workflow'), false, 'hosting'],
  ['one that is done', 'github', without('workflow'), false, 'github'],
  ['the first one missing before it', 'workflow', without('ai', 'workflow'), false, 'ai'],
  ['the next step instead of a hidden one', 'staging', without('workflow'), false, 'workflow'],
  ['what is missing instead of the end', 'ready', without('website'), false, 'website'],
  ['the end', 'ready', without(), false, 'ready'],
  ['any step while it is not known yet', 'workflow', without('ai', 'github'), true, 'workflow'],
])('Get started shows %s', (_, asked, progress, isChecking, shown) => {
  expect(shownPlace(asked, progress, hiddenSteps('production'), isChecking)).toBe(shown);
});

test('only a person’s own session of the workspace is gone on with', () => {
  // siteId and addsHosting are left out on purpose, so that reading has to fill them in.
  const saved = { schema: 1, actorId: 'a', workspaceId: 'w', step: 'staging', hostingId: 'h' };
  const empty = { ...saved, step: 'ai', hostingId: '', siteId: '', addsHosting: false };
  const read = (value: unknown) => readSession(JSON.stringify(value), 'a', 'w');
  // An unknown field is dropped and the missing ones get their empty values.
  expect(read({ ...saved, more: 1 })).toEqual({ ...saved, siteId: '', addsHosting: false });
  // 'ready' is no member of STEPS and 7 is no string, so both fall back while the session itself
  // is still accepted.
  expect(read({ ...saved, step: 'ready', hostingId: 7 })).toEqual(empty);
  // One differing field is enough to refuse the whole session.
  for (const other of [{ schema: 2 }, { actorId: 'b' }, { workspaceId: 'x' }])
    expect(read({ ...saved, ...other })).toEqual(empty);
  // Nothing saved, broken JSON, and valid JSON that is no object.
  for (const text of [null, '{', '7']) expect(readSession(text, 'a', 'w')).toEqual(empty);
});

test('the website that the person looks at goes before the saved one, and that before the first', () => {
  const hosting = [{ id: 'h' }] as WorkspaceSnapshot['hosting'];
  // The hosting of 'three' is not in the list, so that website can't be taken.
  const sites = ['one', 'two', 'three'].map((id) => ({
    id,
    hosting_id: id === 'three' ? 'gone' : 'h',
  })) as WorkspaceSnapshot['sites'];
  const session = readSession(null, 'a', 'w');
  const chosen = (siteId: string, selected?: string) =>
    withWebsite({ ...session, siteId }, { sites, hosting }, selected).siteId;
  expect(chosen('two', 'one')).toBe('one');
  expect(chosen('two')).toBe('two');
  expect(chosen('')).toBe('one');
  // A saved id counts as begun, so a website that is gone is not replaced by the first one.
  expect(chosen('removed')).toBe('removed');
  // 'three' is found but its hosting is not, so the session comes back unchanged.
  expect(chosen('', 'three')).toBe('');
  // Another hosting is being connected, for a website that is still to be chosen.
  const another = { ...session, step: 'hosting', addsHosting: true } as const;
  // The step 'hosting' is past the accounts, which also counts as begun and keeps 'one' from being
  // taken.
  expect(withWebsite(another, { sites, hosting }, undefined)).toEqual(another);
  expect(withWebsite(another, { sites, hosting }, 'one')).toMatchObject({ addsHosting: false });
});

/**
 * Everything is done here, so each row below names only what it takes away.
 */
const WHOLE: WebsiteProgress = {
  siteId: 's',
  route: { mode: 'staging', stagingSiteId: 't', selected: true } as WebsiteProgress['route'],
  hasRepository: true,
  isRouteReady: true,
  isStagingReady: true,
  isStudied: true,
  isCopied: true,
};
const direct = { ...WHOLE.route, mode: 'production', stagingSiteId: null } as const;

// The missing steps have to be listed in the order of STEPS. An undefined website stays undefined
// and is not filled up from WHOLE.
test.each<[string, Partial<WebsiteProgress> | undefined, boolean, Step[]]>([
  ['everything', {}, true, []],
  ['a route over staging without its website', { isStagingReady: false }, true, ['staging']],
  ['a route over staging that is not ready', { isRouteReady: false }, true, []],
  ['a direct route that is not ready', { route: direct, isRouteReady: false }, true, ['workflow']],
  ['no repository', { hasRepository: false }, true, ['workflow', 'staging']],
  ['no GitHub account', {}, false, ['github', 'workflow', 'staging']],
  [
    'a website of which nothing is known',
    undefined,
    true,
    ['workflow', 'staging', 'copy', 'study'],
  ],
])('with %s, what is missing is known', (_, website, hasGitHub, missing) => {
  const { progress } = progressOf({
    step: 'staging',
    isAiConnected: true,
    hasGitHub,
    isHostingReady: true,
    isWebsiteReady: true,
    website: website && { ...WHOLE, ...website },
  });
  expect(STEPS.filter((step) => !progress[step])).toEqual(missing);
});
