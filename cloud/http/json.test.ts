import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { json } from './json.ts';

const list = (length: number) => Array.from({ length }, (_, number) => ({ number, name: 'Ї"' }));

test.each([
  ['short lists', { at: new Date(0), none: undefined, items: list(3) }],
  ['a long list first', { items: list(1000), empty: [], after: null }],
  ['long lists side by side', { none: undefined, role: 'owner', one: list(151), other: list(300) }],
])('an answer with %s arrives whole', async (_, answer) => {
  const app = new Hono().get('/', (context) => json(context, answer));
  const response = await app.request('/');
  expect(response.headers.get('content-type')).toContain('application/json');
  expect(await response.text()).toBe(JSON.stringify(answer));
});
