// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { FailedRounds, useFailedRounds } from './failed-rounds.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const schedule = (title: string, changes: object) => ({
  id: title,
  title,
  site_name: 'Bakery',
  status: 'active',
  disabled: null,
  last_error: null,
  last_run: null,
  failure: null,
  ...changes,
});
const failure = (id: string) => ({ failure: { id, error: 'No server let it in.' } });
const value = {
  schedules: [schedule('Updates', failure('listed')), schedule('Links', {})],
  own: [
    schedule('Security', failure('round')),
    schedule('Switched off', { ...failure('off'), status: 'paused' }),
    schedule('Not read', { last_error: 'Its instructions were changed.' }),
    schedule('Asks', { last_error: 'Left out.', last_run: { status: 'waiting_for_user' } }),
  ],
};
vi.mock('../window/index.ts', () => ({ useNavigation: () => ({ navigate() {} }) }));
vi.mock('../cloud/index.ts', () => ({ asActionsChange: {}, useRemote: () => ({ value }) }));

const listed = [{ id: 'listed', status: 'in_progress' as const }];
function Tabs() {
  const failedIn = useFailedRounds('o', undefined, listed);
  return (['all', 'impossible', 'queued'] as const).map((tab) => (
    <section key={tab}>
      <FailedRounds rounds={failedIn(tab)} />
    </section>
  ));
}

test('what repeats and has failed stands among the Actions once, with its reason', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  await act(async () => root.render(<Tabs />));
  const rows = [...place.querySelectorAll('section')].map((tab) =>
    [...tab.querySelectorAll('.action-title')].map(({ textContent }) => textContent),
  );
  expect(rows).toEqual([['Security', 'Not read'], ['Updates', 'Security', 'Not read'], []]);
  expect(place.textContent).toContain('No server let it in.');
  await act(() => root.unmount());
});
