/*
 * Checks the plain functions behind the setup's conversations: reading a saved list, adding to it,
 * choosing from it for a place, and accepting what an agent suggests. The lists are built by hand,
 * without storage or a rendered page. Their order matters, as a later entry can win over an
 * earlier one.
 */
import { expect, test } from 'vitest';
import {
  readSetupChats,
  type SetupChat,
  setupChatsFor,
  setupChatsToMove,
  withSetupChat,
} from './setup-chats.ts';
import { acceptedSuggestion } from './suggestions.ts';

/**
 * By default a conversation of the website step on one hosting with no website yet, so a test
 * names only what differs.
 */
const chat = (chatId: string, changes: Partial<SetupChat> = {}): SetupChat => ({
  step: 'website',
  chatId,
  hostingId: 'host',
  siteId: '',
  ...changes,
});
const idsOf = (chats: readonly SetupChat[]) => chats.map(({ chatId }) => chatId);

test('only what can be read of a saved list is taken, and its last forty', () => {
  // Of 45 entries the last 40 are kept, which are those from index 5 to 44.
  const many = Array.from({ length: 45 }, (_, index) => chat(`${index}`, { siteId: `${index}` }));
  expect(idsOf(readSetupChats(JSON.stringify(many)))).toEqual(idsOf(many.slice(5)));
  const { siteId: _, ...half } = chat('half');
  // Only the last entry is whole: it is taken without its extra field, while the others lack a
  // field, have an empty id or name an unknown step.
  const broken = [null, 7, half, chat(''), { ...chat('a'), step: 'ai' }, { ...chat('b'), more: 1 }];
  expect(readSetupChats(JSON.stringify(broken))).toEqual([chat('b')]);
  for (const text of [null, '', '{', '{}', 'null']) expect(readSetupChats(text)).toEqual([]);
});

test('a step has one conversation in each place, and a conversation one step', () => {
  const list = [chat('a'), chat('b', { step: 'study' })];
  // Identity, not just equality: the same list lets a state setter see that nothing has changed.
  expect(withSetupChat(list, chat('a'))).toBe(list);
  expect(withSetupChat(list, chat('c'))).toEqual([list[1], chat('c')]);
  // The conversation leaves the website step and also pushes out the one that the study step had,
  // so one entry remains of two.
  expect(withSetupChat(list, chat('a', { step: 'study' }))).toEqual([chat('a', { step: 'study' })]);
});

test('a website’s own conversations go before those without a website', () => {
  const own = chat('own', { siteId: 'site' });
  const list = [
    chat('study', { step: 'study' }),
    own,
    chat('later'),
    chat('other', { siteId: 'another' }),
    chat('elsewhere', { hostingId: 'another' }),
    chat('gone', { step: 'copy' }),
  ];
  const exists = (chatId: string) => chatId !== 'gone';
  const scope = { hostingId: 'host', siteId: 'site' };
  // The website's own conversation wins although another without a website comes later in the
  // list. The result follows the order of the steps, not of the list.
  expect(idsOf(setupChatsFor(list, scope, exists))).toEqual(['own', 'study']);
  expect(idsOf(setupChatsFor(list, { ...scope, siteId: '' }, exists))).toEqual(['later', 'study']);
  expect(setupChatsFor(list, { hostingId: '', siteId: '' }, exists)).toEqual([]);
  // Whether a conversation still exists isn't asked here, so the one that was left out above is
  // among these.
  expect(idsOf(setupChatsToMove(list, scope, ({ step }) => step !== 'study'))).toEqual([
    'later',
    'gone',
  ]);
});

test('an agent proposes something for its own step and for what is being set up', () => {
  const scope = { hostingId: 'host', siteId: 'site' };
  const listed = [chat('w'), chat('h', { step: 'hosting' }), chat('f', { step: 'workflow' })];
  const server = { hostname: 'server.example', username: 'studio', port: 22 };
  const hosting = { step: 'hosting', hostingId: 'host', server };
  const workflow = { step: 'workflow', siteId: 'site', workflow: 'staging' };
  const accepted = (chatId: string, value: unknown) =>
    acceptedSuggestion(listed, scope, chatId, value);
  // The extra field is gone from what is accepted.
  expect(accepted('h', { ...hosting, more: 1 })).toEqual(hosting);
  expect(accepted('f', workflow)).toEqual(workflow);
  expect(accepted('f', { ...workflow, workflow: undefined, repository: 'a/b' })).toBeDefined();
  expect(accepted('w', { step: 'website', hostingId: 'host', website: 'two words' })).toBeDefined();
  // Each value fails for one reason, such as another step's conversation, another hosting, or a
  // port that is not a whole number from 1 to 65535.
  for (const [chatId, value] of [
    ['f', hosting],
    ['h', { ...hosting, hostingId: 'another' }],
    ...[0, 65_536, 22.5].map((port) => ['h', { ...hosting, server: { ...server, port } }] as const),
    ['h', { ...hosting, server: { ...server, hostname: 'a b' } }],
    ['f', { ...workflow, workflow: 'custom' }],
    ['f', { ...workflow, repository: 'a/b/c' }],
    ['f', { step: 'workflow', siteId: 'site' }],
    ['w', { step: 'website', hostingId: 'host', website: 'evil\u202etxt' }],
    ['w', null],
  ] as const)
    expect(accepted(chatId, value), JSON.stringify(value)).toBeUndefined();
});
