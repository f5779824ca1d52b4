import { expect, test } from 'vitest';
import { type Earlier, judge, type Repair } from './found-again.ts';

const day = (number: number) => new Date(Date.UTC(2030, 2, number));
const LOOK = day(10);

/** Each is called by its id. */
const earlier = (id: string, title: string, more: Partial<Earlier> = {}): Earlier => ({
  id,
  title,
  about: null,
  status: 'needs_approval',
  priority: 'normal',
  returned: null,
  created_at: day(1),
  declined_at: null,
  is_begun: false,
  is_outweighed: false,
  ...more,
});
const declined = (id: string, title: string, more: Partial<Earlier> = {}) =>
  earlier(id, title, { status: 'declined', declined_at: day(2), ...more });
const done = (id: string, title: string, at = day(3)): Repair => ({
  id,
  title,
  about: null,
  created_at: day(1),
  at,
});

const LIKE_A = { returned: { why: 'like', at: '', like: { id: 'a', title: '' } } } as const;

const INTRUDER = 'Remove the unknown administrator';
const FORMS = 'Update Simple Forms to 1.6';
const SET = 'Update Simple Forms to 1.6 and Picture Gallery to 3.1';

type Case = {
  title: string;
  repeats?: string;
  isUrgent?: boolean;
  before: (Earlier | Repair)[];
  /** By which Action it is known; or what it is like, replaces and was mended by, where it is a new one. */
  is: { known: string } | { like?: string; replaces?: string; mended?: string };
};

test.each<[string, Case]>([
  [
    'what was declined, in other words',
    {
      title: 'Bring the form plugin to 1.6',
      repeats: 'a',
      before: [declined('a', FORMS)],
      is: { known: 'a' },
    },
  ],
  [
    'a newer version of what was declined',
    { title: 'Update Simple Forms to 1.7', repeats: 'a', before: [declined('a', FORMS)], is: {} },
  ],
  [
    'a version, where the update was declined as such',
    {
      title: FORMS,
      repeats: 'a',
      before: [declined('a', 'Update Simple Forms')],
      is: { like: 'a' },
    },
  ],
  [
    'the same version again, in other words, while that waits',
    {
      title: 'Bring the form plugin to 1.6',
      repeats: 'a',
      before: [declined('a', 'Update Simple Forms'), earlier('b', FORMS, LIKE_A)],
      is: { known: 'b' },
    },
  ],
  [
    'another part of a declined set, while the first one waits',
    {
      title: 'Update Picture Gallery to 3.1',
      repeats: 'a',
      before: [declined('a', SET), earlier('b', FORMS, LIKE_A)],
      is: { like: 'a' },
    },
  ],
  [
    'the next version, while nobody has approved the one before',
    {
      title: 'Update Simple Forms to 1.7',
      repeats: 'b',
      before: [declined('a', 'Update Simple Forms'), earlier('b', FORMS, LIKE_A)],
      is: { like: 'a', replaces: 'b' },
    },
  ],
  [
    'the next version, once people have approved one',
    {
      title: 'Update Simple Forms to 1.7',
      repeats: 'b',
      before: [declined('a', 'Update Simple Forms', { is_outweighed: true }), done('b', FORMS)],
      is: {},
    },
  ],
  [
    'a set with what was declined',
    { title: SET, repeats: '', before: [declined('a', FORMS)], is: { like: 'a' } },
  ],
  [
    'a set with what was put off',
    {
      title: SET,
      repeats: '',
      before: [earlier('a', FORMS, { status: 'backlog' })],
      is: { like: 'a' },
    },
  ],
  [
    'a set in which another plugin has the version that was declined',
    {
      title: 'Update Tiny Shop to 1.6 and Picture Gallery to 3.1',
      repeats: '',
      before: [declined('a', FORMS)],
      is: {},
    },
  ],
  [
    'a set with what was declined, in other words',
    {
      title: 'Bring Picture Gallery to 3.1 and the form plugin to 1.6',
      repeats: '',
      before: [declined('a', FORMS)],
      is: { like: 'a' },
    },
  ],
  [
    'a part of a declined set',
    { title: FORMS, repeats: 'a', before: [declined('a', SET)], is: { like: 'a' } },
  ],
  [
    'a part of an open set',
    { title: FORMS, repeats: 'a', before: [earlier('a', SET)], is: { known: 'a' } },
  ],
  [
    'a newer part of an open set',
    {
      title: 'Update Simple Forms to 1.7',
      repeats: 'a',
      isUrgent: true,
      before: [earlier('a', SET)],
      is: {},
    },
  ],
  [
    'a set with an open update',
    { title: SET, repeats: 'a', before: [earlier('a', FORMS)], is: {} },
  ],
  [
    'another plugin’s same version',
    { title: 'Update Tiny Shop to 1.6', repeats: '', before: [declined('a', FORMS)], is: {} },
  ],
  [
    'an update that nobody names as the same',
    {
      title: 'Update Simple Forms from 1.5 to 1.6',
      repeats: '',
      isUrgent: true,
      before: [earlier('a', FORMS)],
      is: { known: 'a' },
    },
  ],
  [
    'another intruder, after a known account was kept',
    {
      title: INTRUDER,
      repeats: '',
      isUrgent: true,
      before: [declined('a', INTRUDER, { priority: 'urgent' })],
      is: { like: 'a' },
    },
  ],
  [
    'the account that was kept, while another one waits',
    {
      title: INTRUDER,
      repeats: 'a',
      isUrgent: true,
      before: [declined('a', INTRUDER), earlier('b', INTRUDER, LIKE_A)],
      is: { known: 'a' },
    },
  ],
  [
    'another intruder, while one waits',
    { title: INTRUDER, repeats: '', isUrgent: true, before: [earlier('a', INTRUDER)], is: {} },
  ],
  [
    'the account that was kept',
    {
      title: 'An unknown account',
      repeats: 'a',
      isUrgent: true,
      before: [declined('a', INTRUDER)],
      is: { known: 'a' },
    },
  ],
  [
    'the same intruder, found by two looks at once',
    {
      title: INTRUDER,
      repeats: '',
      isUrgent: true,
      before: [earlier('a', INTRUDER, { created_at: day(11) })],
      is: { known: 'a' },
    },
  ],
  [
    'an intruder who is back, where his second Action was declined',
    {
      title: INTRUDER,
      repeats: 'a',
      isUrgent: true,
      before: [done('a', INTRUDER), declined('b', 'An unknown account')],
      is: { mended: 'a' },
    },
  ],
  [
    'something harmless, called alike and open',
    {
      title: 'Mend a link',
      repeats: '',
      before: [earlier('a', 'Mend a link')],
      is: { known: 'a' },
    },
  ],
  [
    'something harmless, called alike and declined',
    {
      title: 'Mend a link',
      repeats: '',
      before: [declined('a', 'Mend a link')],
      is: { like: 'a' },
    },
  ],
  [
    'the same from an app that names nothing',
    { title: 'Mend a link', before: [declined('a', 'Mend a link')], is: { known: 'a' } },
  ],
  [
    'what was done after it was declined',
    {
      title: 'Mend a link',
      repeats: 'b',
      before: [declined('a', 'Mend a link'), done('b', 'Mend a link')],
      is: { mended: 'b' },
    },
  ],
])('%s', (_, { title, repeats, isUrgent, before, is }) => {
  const judged = judge(
    { title, repeats, priority: isUrgent ? 'urgent' : 'normal' },
    {
      earlier: before.filter((one) => 'status' in one),
      repairs: before.filter((one) => 'at' in one),
      look: LOOK,
    },
  );
  const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join();
  expect(
    judged.known
      ? { known: ids(judged.known) }
      : {
          ...(judged.like && { like: judged.like.id }),
          ...(judged.outdated.length && { replaces: ids(judged.outdated) }),
          ...(judged.mended.length && { mended: ids(judged.mended) }),
        },
  ).toEqual(is);
});
