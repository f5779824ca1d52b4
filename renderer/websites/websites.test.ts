// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Website, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { loadTexts } from '../../shared/texts/index.ts';
import { applyLanguage, ownedCopy } from '../language/index.ts';
import {
  healthBadgeVariant,
  healthSummary,
  hostingLabel,
  websiteChatNote,
  websiteHealth,
  websiteKeyStatus,
  websitePlatform,
} from './index.ts';

type Grant = WorkspaceSnapshot['website_grants'][number];
const HOUR = 3_600_000;
const now = Date.now();
const site = (fields: Partial<Website> = {}) =>
  ({
    status: 'verified',
    name: 'Bakery',
    verification: {},
    last_check_error: null,
    ...fields,
  }) as Website;
const checked = (ago: number) => ({ last_check_at: new Date(now - ago).toISOString() });
const grant = (state: Grant['state']) => ({ state }) as Grant;

test.each<[string, Partial<Website>, Grant['state'] | undefined, string, string]>([
  ['23 hours ago', checked(23 * HOUR), undefined, 'Last check passed', 'secondary'],
  ['exactly a day ago', checked(24 * HOUR), 'rotating', 'Last check passed', 'secondary'],
  ['longer ago', checked(24 * HOUR + 1), 'active', 'Last check passed, out of date', 'outline'],
  ['in the future', checked(-HOUR), undefined, 'Access saved', 'outline'],
  [
    'with an error',
    { ...checked(0), last_check_error: 'No.' },
    undefined,
    'Last check failed',
    'outline',
  ],
  ['before access went', checked(0), 'revocation-pending', 'Access removal in progress', 'outline'],
  [
    'before it was disabled',
    { ...checked(0), status: 'disabled' },
    'active',
    'Disabled',
    'outline',
  ],
  ['never', { status: 'pending' }, undefined, 'Connection incomplete', 'outline'],
])('a website checked %s', (_, fields, state, label, variant) => {
  const health = websiteHealth(site(fields), state && grant(state), now);
  expect([health.label, healthBadgeVariant(health)]).toEqual([label, variant]);
  if (!health.savedAccess) expect(healthSummary(health, site(fields).last_check_at)).toBe(label);
});

test('what the chat says below the message', () => {
  expect(websiteChatNote(site({ status: 'pending' }), undefined)).toMatch(
    /^Connection incomplete\./,
  );
  expect(websiteChatNote(site({ status: 'disabled' }), undefined)).toMatch(/^This website is dis/);
  expect(websiteChatNote(site(checked(0)), undefined)).toMatch(/^Saved access for Bakery\./);
  const key = { site_id: '', state: 'failed' };
  expect(websiteChatNote(site(), undefined, key)).toMatch(/^Saved access for Bakery\./);
  expect(websiteChatNote(site(), undefined, { ...key, keepsOut: true })).toMatch(
    /nothing runs there for you/,
  );
});

test.each(['none', 'verified', 'checking', 'not-isolated', 'failed'])(
  'a key that is %s is told in Ukrainian',
  async (state) => {
    await loadTexts('uk');
    applyLanguage('ann', 'uk');
    const { label, detail } = websiteKeyStatus({ site_id: '', state }, true);
    expect([label, detail].map(ownedCopy).join()).not.toMatch(/[a-z]/i);
    applyLanguage(null);
  },
);

test.each<[Partial<Website>, string]>([
  [{ verification: { wordpress: '6.9' } }, 'WordPress 6.9'],
  [{}, 'WordPress'],
  [{ kind: 'joomla', platform: 'Joomla', identified_by: 'ai' }, 'Joomla · identified by AI'],
  [
    { kind: 'x', identified_by: 'ai', identification_confidence: 'high' },
    'Platform not identified yet · identified by AI (high confidence)',
  ],
])('the platform of %j', (fields, expected) => {
  expect(websitePlatform(site(fields))).toBe(expected);
});

test.each([
  ['Site Ground', 'SiteGround'],
  ['Client server', 'Client server · SiteGround'],
])('the hosting %s', (name, expected) => {
  expect(hostingLabel({ name, provider: 'siteground' })).toBe(expected);
});
