import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WebsiteSourceStatus } from '../../../shared/bridge/index.ts';
import type { Delivery, DeliveryMode } from '../../../shared/cloud/index.ts';
import { SafeToolError, SourceUnfit, WorkflowSetupEnded } from '../../base/errors/index.ts';
import type { LocalDiscovery } from '../../local/app/index.ts';
import { signedIn } from '../../test-session.ts';
import { createOnboardingFolders } from './index.ts';

const website = { id: '10000000-0000-4000-8000-000000000000', url: 'https://bakery.example' };

/** A person whose website has its files in the usual folder. */
function computer() {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'folders-')));
  const usual = join(home, 'usual');
  mkdirSync(usual);
  writeFileSync(join(usual, 'style.css'), '');
  mkdirSync(join(home, 'mine'));
  const state = {
    bound: usual,
    picked: undefined as string | undefined,
    route: { mode: 'local-first', stagingSiteId: null, instructions: 'Ask me.' } as Delivery,
    /** The WordPress that the route uses. */
    installation: undefined as string | undefined,
    inLocal: [] as { id: string; path: string }[],
    setups: [] as { operationId: string; revision: number; target: Delivery }[],
    refusal: undefined as Error | undefined,
    ended: undefined as string | undefined,
    /** Where another person of this computer works. */
    others: '',
    downloads: 0,
    noDownload: undefined as Error | undefined,
  };
  const status = () => ({ bound: true, path: state.bound }) as WebsiteSourceStatus;
  const { account } = signedIn(async () => ({
    settings: [
      {
        site_id: website.id,
        execute: true,
        revision: 4,
        delivery: state.route,
        delivery_revision: 2,
      },
    ],
    tasks: [],
  }));
  const get = async () => {
    state.downloads++;
    if (state.noDownload) throw state.noDownload;
    return status();
  };
  const handle = createOnboardingFolders({
    root: join(home, 'choices'),
    session: account.session,
    choose: async () => state.picked,
    installations: {
      folder: async () => state.installation,
      discover: async () => ({ candidates: state.inLocal }) as unknown as LocalDiscovery,
      async setUp(request) {
        state.setups.push(request);
        if (state.refusal) throw state.refusal;
        if (state.ended === request.operationId) throw new WorkflowSetupEnded('It has ended.');
      },
    },
    sources: {
      destination: async () => state.bound,
      get,
      getToMove: get,
      isOthers: async (_site, folder) => folder === state.others,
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
    account,
    ask: (action: 'choose' | 'prepare' | 'status', mode: DeliveryMode = 'production') =>
      handle(action, 'org', website, mode, { provider: 'codex', model: 'small' }),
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

  // An update has put newer files beside the former ones.
  state.bound = join(home, 'mine/website-source');
  mkdirSync(state.bound);
  expect(await ask('status')).toEqual({ path: state.bound, local: false, pending: false });
  // Another repository was chosen since, whose files lie in the usual folder.
  state.bound = usual;
  writeFileSync(join(usual, 'index.php'), '');
  expect(await ask('status')).toEqual({ path: moved, local: false, pending: true });
  expect(await ask('prepare')).toEqual({ path: `${moved}-2`, local: false, pending: false });
  expect(readdirSync(`${moved}-2`)).toEqual(['index.php', 'style.css']);
});

test('two people who choose one folder have a copy each, whatever both say', async () => {
  const { home, usual, state, ask } = computer();
  state.picked = join(home, 'mine');
  state.others = join(home, 'mine/brightfen-source-10000000');
  cpSync(usual, state.others, { recursive: true });
  await ask('choose');
  expect(await ask('prepare')).toMatchObject({ path: `${state.others}-2`, pending: false });
});

test('a folder that the files can’t be put into is given up with the reason, and nothing else waits for it', async () => {
  const { home, usual, state, ask } = computer();
  const [mine, moved] = [join(home, 'mine'), join(home, 'mine/brightfen-source-10000000')];
  state.picked = mine;
  await ask('choose');
  // A lost connection comes back, and the choice holds.
  state.noDownload = new SafeToolError('The download was interrupted.');
  await expect(ask('prepare')).rejects.toThrow('interrupted');
  expect(await ask('status')).toMatchObject({ path: mine, pending: true });

  const stays = (refusal: string) => ({ path: usual, local: false, pending: false, refusal });
  state.noDownload = new SourceUnfit('The repository holds more than 10,000 files and folders.');
  expect(await ask('prepare')).toEqual(stays(state.noDownload.message));
  // From now on it is as if none had been chosen.
  await ask('prepare');

  state.noDownload = undefined;
  symlinkSync('style.css', join(usual, 'site.css'));
  await ask('choose');
  const refused = stays(expect.stringContaining(`The file is ${join(usual, 'site.css')}.`));
  expect(await ask('prepare')).toEqual(refused);
  expect([await ask('prepare'), await ask('status')]).toEqual([refused, refused]);
  expect(readdirSync(mine)).toEqual([]);

  rmSync(join(usual, 'site.css'));
  // The reason goes once it is mended; the files stay until the person chooses anew.
  const mended = { path: usual, local: false, pending: false };
  expect([await ask('prepare'), await ask('status')]).toEqual([mended, mended]);
  expect(readdirSync(mine)).toEqual([]);
  await ask('choose');
  expect(await ask('prepare')).toEqual({ path: moved, local: false, pending: false });
});

test('a chosen folder whose disk is missing is named before anything is fetched', async () => {
  const { home, usual, state, ask } = computer();
  state.picked = join(home, 'mine');
  await ask('choose');
  await ask('prepare');
  const { bound, downloads } = state;
  renameSync(join(home, 'mine'), join(home, 'unplugged'));
  state.bound = usual;
  await expect(ask('prepare')).rejects.toThrow(`The chosen folder ${join(home, 'mine')} is not`);
  expect([state.bound, state.downloads]).toEqual([usual, downloads]);
  renameSync(join(home, 'unplugged'), join(home, 'mine'));
  state.bound = bound;
  expect(await ask('prepare')).toEqual({ path: bound, local: false, pending: false });
});

test('folders that lead elsewhere, or into the files themselves, are refused', async () => {
  const { home, usual, state, account, ask } = computer();
  symlinkSync(join(home, 'mine'), join(home, 'link'));
  state.picked = join(home, 'link');
  await expect(ask('choose')).rejects.toThrow('without linked parent directories');
  state.picked = usual;
  await ask('choose');
  state.bound = home;
  await expect(ask('prepare')).rejects.toThrow('outside the existing website source');
  account.leave();
  await expect(ask('status')).rejects.toThrow('Sign in');
});

test('another installation in Local is checked by the route’s setup before anything else is prepared', async () => {
  const { home, state, ask: askFor } = computer();
  const ask = (action: Parameters<typeof askFor>[0]) => askFor(action, 'local-first');
  const sites = ['old', 'new'].map((id) => ({ id, path: join(home, id) }));
  for (const { path } of sites)
    for (const way of ['app/public', 'app/trellane-prepared'])
      mkdirSync(join(path, way), { recursive: true });
  state.inLocal = sites;
  const current = join(home, 'old/app/trellane-prepared');

  // Without such a route on this computer there is no folder yet, which only a choice needs.
  expect([await ask('status'), await ask('prepare')]).toEqual([undefined, undefined]);
  await expect(ask('choose')).rejects.toThrow('Finish the Local workflow setup before');
  state.installation = current;
  state.picked = join(home, 'mine');
  await expect(ask('choose')).rejects.toThrow('Choose an existing Local WordPress installation');
  state.picked = join(home, 'old');
  expect(await ask('choose')).toEqual({ path: current, local: true, pending: false });
  await ask('prepare');
  expect(state.setups).toEqual([]);

  state.picked = join(home, 'new');
  const chosen = { path: join(home, 'new/app/public'), local: true, pending: true };
  expect(await ask('choose')).toEqual(chosen);
  state.refusal = new Error('Another workflow change is being prepared.');
  await expect(ask('prepare')).rejects.toThrow(state.refusal.message);
  state.refusal = undefined;
  await expect(ask('prepare')).rejects.toThrow('is being verified in Workflow');
  const [first, again] = state.setups;
  expect(again).toEqual(first);
  // It was canceled, or has ended.
  state.ended = first?.operationId;
  await expect(ask('prepare')).rejects.toThrow('is being verified in Workflow');
  expect(state.setups).toHaveLength(4);
  expect(state.setups.at(-1)?.operationId).not.toBe(first?.operationId);
  expect(first).toMatchObject({
    revision: 4,
    target: {
      instructions: expect.stringMatching(/^Ask me\.\nUse the existing Local installation new,/),
    },
  });

  // The setup has put it into force, and the person chooses the former one again.
  state.route = first?.target ?? state.route;
  for (const way of ['app/public', 'app/trellane-prepared']) {
    state.installation = join(home, 'new', way);
    expect(await ask('status')).toEqual({ path: state.installation, local: true, pending: false });
  }
  state.picked = current;
  await ask('choose');
  await expect(ask('prepare')).rejects.toThrow('is being verified in Workflow');
  expect(state.setups.at(-1)?.target.instructions).toBe(
    first?.target.instructions.replace('installation new', 'installation old'),
  );
});
