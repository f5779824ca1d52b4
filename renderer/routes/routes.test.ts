import { expect, test } from 'vitest';
import { type Route, readRoute, routeElsewhere, routeUrl } from './index.ts';

const hosting = '0000000a-000b-000c-000d-00000000000e';
const task = '0A1B2C3D-0000-4000-8000-00000000000F';
const read = (address: string, desktop = true) =>
  readRoute(new URL(address, 'https://cloud.example/'), desktop);

test.each<[address: string, route: Route, clean?: string]>([
  ['', { page: 'chat' }, '#/'],
  ['#', { page: 'chat' }, '#/'],
  ['#/', { page: 'chat' }],
  ['#/Websites', { page: 'chat' }, '#/'],
  ['#/websites/', { page: 'chat' }, '#/'],
  ['#/automations', { page: 'schedules' }, '#/schedules'],
  ['#/website-settings?section=publishing', { page: 'website-settings', section: 'publishing' }],
  ['#/website-settings?section=history', { page: 'website-settings' }, '#/website-settings'],
  ['#/website-settings?x=1?section=overview', { page: 'website-settings' }, '#/website-settings'],
  [
    `#/hosting-connection?hosting=${hosting}&section=manual`,
    { page: 'hosting-connection', hostingId: hosting, section: 'manual' },
  ],
  [
    `#/hosting-connection?hosting=${hosting}&section=other`,
    { page: 'hosting-connection', hostingId: hosting },
    `#/hosting-connection?hosting=${hosting}`,
  ],
  [
    '#/hosting-connection?section=manual',
    { page: 'hosting-connection', section: 'manual' },
    '#/hosting-connection',
  ],
  [`#/actions?section=${task}`, { page: 'actions', section: task }],
  [`#/auto-run?section=${task}`, { page: 'auto-run' }, '#/auto-run'],
  ['#/connectors?section=figma', { page: 'connectors', section: 'figma' }],
  ['#/connectors?section=f', { page: 'connectors' }, '#/connectors'],
  ['#/connectors?section=Figma', { page: 'connectors' }, '#/connectors'],
  [`#/connectors?section=${'f'.repeat(41)}`, { page: 'connectors' }, '#/connectors'],
])('the address %s', (address, route, clean = address) => {
  expect(read(address)).toEqual(route);
  expect(routeUrl(route, true)).toBe(clean);
});

test.each<[Route, Route['page']]>([
  [{ page: 'actions', section: task }, 'actions'],
  [{ page: 'site-actions', section: task }, 'actions'],
  [{ page: 'site-agents' }, 'agents'],
  [{ page: 'hosting-connection', hostingId: hosting }, 'hostings'],
  [{ page: 'website-settings', section: 'publishing' }, 'chat'],
  [{ page: 'team' }, 'team'],
])('in another workspace %j is the page %s', (route, page) => {
  expect(routeElsewhere(route)).toEqual({ page });
});

test('the web build keeps the route in path and query, beside other parameters', () => {
  expect(read('/website-settings?section=sharing&workspace=w1', false)).toEqual({
    page: 'website-settings',
    section: 'sharing',
  });
  expect(routeUrl({ page: 'team' }, false)).toBe('/team');
  expect(routeUrl({ page: 'chat', section: 'overview' }, false)).toBe('/');
});
