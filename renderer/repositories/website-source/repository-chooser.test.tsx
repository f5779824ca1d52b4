// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { gitHubRequests, websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { RepositoryChooser } from './repository-chooser.tsx';

const useRemote = vi.hoisted(() => vi.fn());
// The request rows stay the real ones, because the answers below are looked up by them.
vi.mock('../../cloud/index.ts', async (original) => ({
  ...(await original<object>()),
  useRemote,
}));
vi.mock('../../github/index.tsx', () => ({
  useAccountConnections: () => ({ connection: { gitHub: 'https://github.example' } }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('the repository of the same name at GitHub can take the place of one that Trellane keeps', async () => {
  const name = 'studio/theme';
  // Each request row is a key, so the two calls of useRemote get different answers. The empty
  // login also leaves out the form for a new repository, which would need the workspace.
  const answers = new Map<unknown, object>([
    [gitHubRequests.repositories, { repositories: [{ id: '7', name, branch: 'main' }], login: '' }],
    [websiteSourceRequests.binding, { repository: name, branch: 'main', id: null }],
  ]);
  useRemote.mockImplementation((row) => ({ value: answers.get(row) }));
  document.body.innerHTML = '<div id="root"></div>';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const onUse = vi.fn();
  const others = { isBusy: false, error: '', onCreated: vi.fn(), onClose: vi.fn() };
  await act(async () =>
    root.render(
      <RepositoryChooser orgId="o" siteId="s" current={name} onUse={onUse} {...others} />,
    ),
  );
  const use = () =>
    [...document.querySelectorAll('button')].find(
      ({ textContent }) => textContent === 'Use this repository',
    );
  expect(document.body.textContent).toContain('One of the same name at GitHub is another one.');
  // The bound repository has no id, so it is compared by its name, and "studio/theme" is not the
  // id "7". Nothing is chosen yet, although the names are equal.
  expect(use()?.disabled).toBe(true);
  await act(async () => document.querySelector<HTMLInputElement>('input[type=radio]')?.click());
  await act(async () => use()?.click());
  // The same name twice: the first is the repository to use, the second the one it replaces.
  expect(onUse).toHaveBeenCalledWith(name, name);
  await act(() => root.unmount());
});
