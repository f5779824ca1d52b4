import { expect, test, vi } from 'vitest';
import { CloudRequestError } from '../../base/errors/index.ts';
import { signedIn } from '../../test-session.ts';
import { type CloudGateOptions, createCloudGate, type SupportOutbox } from './cloud-gate.ts';

const id = '11111111-1111-4111-8111-111111111111';
const org = `/api/workspaces/${id}`;

function start(outbox?: SupportOutbox) {
  const api = vi.fn<CloudGateOptions['api']>(async () => ({ id: 'new' }));
  const { account } = signedIn(api, 'u1');
  const options = {
    api,
    session: account.session,
    supportActor: () => account.session()?.userId,
    record: vi.fn(),
    verifyOwnerPreparation: vi.fn(async () => ({ prepared: true })),
    prepareWebsiteWorkspace: vi.fn<CloudGateOptions['prepareWebsiteWorkspace']>(async () => ''),
    clearProviderSessions: vi.fn(),
    conversationWhole: async () => {},
    outbox,
  };
  return { ...options, account, gate: createCloudGate(options) };
}

test('a message that waits for an earlier reply is not said by whoever signs in meanwhile', async () => {
  const { account, api, ...options } = start();
  const conversationWhole = async () => account.confirm('u2', 'cookie');
  const gate = createCloudGate({ ...options, api, conversationWhole });
  const request = { path: `${org}/chats/${id}/messages`, method: 'POST', body: {} };
  await expect(gate(request)).rejects.toThrow('account changed');
  expect(api).not.toHaveBeenCalled();
});

const conflict = new CloudRequestError('Changed.', 409, id, 2000, 'revision_conflict');
test.each([
  [
    `${org}/workflow/tasks/${id}`,
    conflict,
    {
      __trellaneApiError: {
        message: 'Changed.',
        status: 409,
        retryAfterMs: 2000,
        code: 'revision_conflict',
      },
    },
  ],
  ['/api/support', conflict, { supportError: true, status: 409, error: 'Changed.', reference: id }],
])('a refusal of POST %s is an answer', async (path, error, answer) => {
  const { gate, api, record } = start();
  api.mockRejectedValue(error);
  expect(await gate({ path, method: 'POST', body: {} })).toEqual(answer);
  expect(record).toHaveBeenCalledExactlyOnceWith('request-failed');
});

test('any other failure stays one, and what is not admitted leaves no trace', async () => {
  const { gate, api, record } = start();
  api.mockRejectedValue(new TypeError('fetch failed'));
  await expect(gate({ path: '/api/me' })).rejects.toThrow('fetch failed');
  expect(record).toHaveBeenCalledExactlyOnceWith('connection-failed');
  const body = 'x'.repeat(130_000);
  await expect(gate({ path: '/api/admin' })).rejects.toThrow('Unsupported cloud request.');
  await expect(gate({ path: org, method: 'POST', body })).rejects.toThrow('Request is too large');
  await expect(gate({ path: `${org}/chats/${id}/messages`, method: 'POST', body })).rejects.toThrow(
    'This message exceeds the chat upload limit.',
  );
  expect(record).toHaveBeenCalledOnce();
  expect(api).toHaveBeenCalledOnce();
});

test('a new website gets its working folder, for as long as the same person is signed in', async () => {
  const { gate, api, account, record, prepareWebsiteWorkspace } = start();
  const create = () => gate({ path: `${org}/sites`, method: 'POST', body: {} });
  prepareWebsiteWorkspace.mockRejectedValueOnce(new Error('The disk is full.'));
  expect(await create()).toEqual({ id: 'new' });
  await expect.poll(() => record).toHaveBeenCalledExactlyOnceWith('connection-failed');

  const [person, options] = prepareWebsiteWorkspace.mock.calls[0] ?? [];
  expect(person).toEqual({ userId: 'u1', orgId: id, chatId: 'new' });
  await options?.repositories.api('/api/a', 'POST', 1);
  expect(api.mock.lastCall?.slice(0, 3)).toEqual(['/api/a', 'POST', 1]);
  account.confirm('u2', 'another');
  await expect(options?.repositories.api('/api/a')).rejects.toThrow(
    'The signed-in account changed.',
  );

  account.leave();
  await create();
  account.confirm('u2', 'another');
  api.mockRejectedValueOnce(conflict);
  await create();
  expect(prepareWebsiteWorkspace).toHaveBeenCalledOnce();
});

test('a deleted conversation takes its AI sessions along, one that stays does not', async () => {
  const { gate, api, clearProviderSessions } = start();
  api.mockRejectedValueOnce(conflict);
  await gate({ path: `${org}/chats/${id}`, method: 'DELETE' });
  await gate({ path: `${org}/chats/${id}` });
  expect(clearProviderSessions).not.toHaveBeenCalled();
  await gate({ path: `${org}/chats/${id}`, method: 'DELETE' });
  expect(clearProviderSessions).toHaveBeenCalledExactlyOnceWith(id, id);
});

test("sends this computer's own proof of an owner preparation", async () => {
  const { gate, api, verifyOwnerPreparation } = start();
  const path = `${org}/owner-preparation`;
  const ask = (body: unknown) => gate({ path, method: 'POST', body });
  expect(await ask({ siteId: id })).toEqual({ prepared: true });
  expect(verifyOwnerPreparation).toHaveBeenCalledWith(id, id, 'u1', expect.any(AbortSignal));
  await expect(ask({ siteId: id, databaseSha256: 'f' })).rejects.toThrow('databaseSha256');
  expect(api).not.toHaveBeenCalled();
});

test('support messages go through the queue while it can be kept secret', async () => {
  let usable = true;
  const outbox: SupportOutbox = {
    usable: () => usable,
    accepts: ({ path }) => path === '/api/support',
    submit: vi.fn(async () => ({ status: 'pending' })),
    status: async () => [{ id }],
    refused: async () => ({}),
  };
  const { gate, api, account } = start(outbox);
  const submit = () => gate({ path: '/api/support', method: 'POST', body: { requestId: id } });
  const list = () => gate({ path: '/api/support/local-submissions' });
  expect(await submit()).toEqual({ status: 'pending' });
  expect(await list()).toEqual({ submissions: [{ id }] });
  vi.mocked(outbox.submit).mockImplementationOnce(async () => {
    account.confirm('u2', 'another');
  });
  await expect(submit()).rejects.toThrow('The account changed while submitting the report.');
  expect(api).not.toHaveBeenCalled();

  usable = false;
  expect(await list()).toEqual({ submissions: [] });
  expect(await submit()).toEqual({ id: 'new' });
});
