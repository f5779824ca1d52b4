import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WebsiteSourceStatus } from '../../shared/bridge/index.ts';
import { createOnboardingFolders } from './index.ts';

const website = { id: '10000000-0000-4000-8000-000000000000', url: 'https://bakery.example' };

/** A person whose website has its files in the usual folder. */
function computer() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'folders-')));
  const usual = join(home, 'usual');
  mkdirSync(usual);
  writeFileSync(join(usual, 'style.css'), '');
  mkdirSync(join(home, 'mine'));
  const state = { person: 'robin', bound: usual, picked: undefined as string | undefined };
  const status = () => ({ bound: true, path: state.bound }) as WebsiteSourceStatus;
  const handle = createOnboardingFolders({
    root: join(home, 'choices'),
    actor: () => state.person,
    choose: async () => state.picked,
    sources: {
      destination: async () => state.bound,
      get: async () => status(),
      async rebind(_site, folder, _signal, beforeCommit) {
        await beforeCommit();
        state.bound = folder;
        return status();
      },
    },
  });
  return {
    home,
    usual,
    state,
    ask: (action: 'choose' | 'prepare' | 'status', mode: 'production' | 'staging' = 'production') =>
      handle(action, 'org', website, mode),
  };
}

test('a chosen folder gets the website’s files when they are prepared, and the former one keeps them', async () => {
  const { home, usual, state, ask } = computer();
  const before = { path: usual, local: false, pending: false };
  expect(await ask('status')).toEqual(before);
  expect(await ask('choose')).toEqual(before);
  state.picked = join(home, 'mine');
  expect(await ask('choose')).toMatchObject({ path: state.picked, pending: true });
  expect(await ask('status', 'staging')).toEqual(before);
  await ask('prepare');
  const moved = join(home, 'mine/brightfen-source-10000000');
  expect(await ask('status')).toEqual({ path: moved, local: false, pending: false });
  expect([readdirSync(moved), readdirSync(usual)]).toEqual([['style.css'], ['style.css']]);
  expect(readdirSync(join(home, 'mine'))).toEqual(['brightfen-source-10000000']);
  expect(await ask('choose')).toMatchObject({ pending: true });
  await ask('prepare');
  expect(await ask('status')).toEqual({ path: moved, local: false, pending: false });
});

test('folders that lead elsewhere, or into the files themselves, are refused', async () => {
  const { home, usual, state, ask } = computer();
  symlinkSync(join(home, 'mine'), join(home, 'link'));
  state.picked = join(home, 'link');
  await expect(ask('choose')).rejects.toThrow('without linked parent directories');
  state.picked = usual;
  await ask('choose');
  state.bound = home;
  await expect(ask('prepare')).rejects.toThrow('outside the existing website source');
  state.person = '';
  await expect(ask('status')).rejects.toThrow('Sign in');
});
