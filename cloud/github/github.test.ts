import { afterAll, beforeAll, expect, test } from 'vitest';
import { accountRequests } from '../../shared/cloud/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
}, 30_000);
afterAll(() => cloud.close());

test('the page behind “Connect” connects the account of the person who opened it, once', async () => {
  const person = await cloud.person('ana@example.com');
  const connection = () => person.ask(accountRequests.gitHubConnection, {});
  expect(await connection()).toEqual({ connected: false, login: '' });

  const { url } = await person.ask(accountRequests.connectGitHub, {});
  expect(await (await fetch(url)).text()).toContain('<b>ana@example.com</b>');
  const allow = (login: string) =>
    fetch(url, {
      method: 'POST',
      body: new URLSearchParams({ login, state: new URL(url).searchParams.get('state') ?? '' }),
    });
  expect((await allow('"><script>')).status).toBe(400);
  expect(await connection()).toEqual({ connected: false, login: '' });
  expect((await allow('ana-codes')).status).toBe(200);
  expect(await connection()).toEqual({ connected: true, login: 'ana-codes' });
  expect((await allow('somebody-else')).status).toBe(404);
  expect((await fetch(url)).status).toBe(404);
});
