/*
 * These cases pin the console's addresses as plain text: where an arriving person ends up, how a
 * page's address is built, and what is left of it in another workspace. They go through strings
 * and URL parts alone, so no window has to be set up.
 */
import { expect, test } from 'vitest';
import { accountDestination, addressInWorkspace, sectionAddress } from './address.ts';

const ORIGIN = 'https://cloud.example';
const token = 'a'.repeat(64);

// A section matches only by its exact path. `/websites/` therefore becomes `/account`, and its
// query goes too, as it was meant for another page.
test.each([
  ['/?workspace=w1', '/account'],
  ['/websites?workspace=w1#top', '/websites?workspace=w1'],
  ['/websites/?workspace=w1', '/account'],
  ['/site-schedules', '/account'],
  ['/sign-in?signup=0', '/account'],
  ['/sign-in#invite=', '/account'],
  [`/sign-in#invite=${token}`, `/sign-in#invite=${token}`],
  ['/sign-in?joined', '/sign-in?joined'],
  ['/onboarding?client_id=x', '/onboarding?client_id=x'],
])('a signed-in person who comes to %s stands at %s', (from, to) => {
  expect(accountDestination(new URL(from, ORIGIN))).toBe(to);
});

test('an address holds its workspace first, and loses with it what belonged to the workspace', () => {
  const settings = sectionAddress('website-settings', 'w1', { site: 's1', section: undefined });
  expect(settings).toBe('/website-settings?workspace=w1&site=s1');
  // `site=s1` is dropped and the path falls back to the list.
  expect(addressInWorkspace(ORIGIN + settings, 'w2')).toBe('/websites?workspace=w2');
  expect(sectionAddress('contact', '')).toBe('/contact');
});

test('a page that only the app has leads to the overview, not to an address without a page', () => {
  expect(sectionAddress('actions', 'w1')).toBe('/account?workspace=w1');
  expect(sectionAddress('actions', 'w1', { section: 'a1' })).toBe('/account?workspace=w1');
});
