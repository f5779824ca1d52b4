// @vitest-environment jsdom
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { CreateWebsiteRepository } from './create-repository.tsx';

/**
 * The mock factories below are lifted above the imports, so what they refer to has to be lifted
 * with them.
 */
const ask = vi.hoisted(() => vi.fn());
vi.mock('../../cloud/index.ts', () => ({ ask }));
// The operation hook stays the real one, so the failure text and the busy state behave as they do
// in the app. Only the draft and the workspace are replaced.
vi.mock('../../window/index.ts', async () => ({
  ...(await vi.importActual('../../window/use-operation.ts')),
  useDraft(_thing: string, initial: () => object) {
    const [fields, setFields] = useState(initial);
    return { fields, edit: setFields, saved() {} };
  },
  useWorkspace: () => ({ data: { sites: [{ id: 's', url: 'https://www.bakery.example/' }] } }),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a repository that Trellane can’t reach is given access, or up for another name', async () => {
  document.body.innerHTML = '<div id="root"></div>';
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const tells = { onCreated: vi.fn(), onRefused: vi.fn() };
  const props = { orgId: 'o', siteId: 's', login: 'studio', replaces: null, ...tells };
  await act(async () => root.render(<CreateWebsiteRepository {...props} />));
  const field = document.querySelector('input') as HTMLInputElement;
  const button = document.querySelector('button') as HTMLButtonElement;
  const type = (text: string) =>
    act(async () => {
      // React notes each value that is set on the element itself, and would then see no change in
      // the event. The setter of the prototype goes past that note, so onChange runs.
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
  const press = () => act(async () => button.click());

  expect(field.value).toBe('studio/bakery.example');
  await type('studio/theme');
  // Made but not bound: the form keeps the name, and the next press checks access instead of
  // creating again.
  ask.mockResolvedValueOnce({ bound: false, repository: 'studio/theme' });
  await press();
  expect(button.textContent).toBe('Check repository access');
  const installUrl = 'https://github.com/apps/app/installations/new';
  // The list lacks the repository, so no bind request follows and one answer is enough for this
  // press.
  ask.mockResolvedValueOnce({ repositories: [], installUrl });
  await press();
  expect(document.querySelector('a')?.href).toContain('/installations/new');

  await type('studio/other');
  expect(button.textContent).toBe('Create private repository');
  expect(document.querySelector('a, [role=status]')).toBeNull();
  ask.mockRejectedValueOnce(new Error('This website has the repository june/bakery.'));
  await press();
  expect(document.body.textContent).toContain('june/bakery');
  // A refusal is reported to the parent once, while the form stays usable for the next press.
  expect(props.onRefused).toHaveBeenCalledOnce();
  ask.mockResolvedValueOnce({ bound: true, repository: 'studio/other' });
  await press();
  expect(props.onCreated).toHaveBeenCalledWith('studio/other');
  await act(() => root.unmount());
});
