import type { IpcMain } from 'electron';
import { expect, test, vi } from 'vitest';
import { type RequestHandlers, registerRequests, type StudyHandlers } from './requests.ts';
import { type BridgeEvent, checkSender, trustedRendererLocation } from './sender-check.ts';

const page = 'trellane-window://app/index.html';

test.each([
  [page, undefined, true],
  [`${page}#/workspaces`, undefined, true],
  [`${page}?x=1`, undefined, false],
  ['trellane-window://other/index.html', undefined, false],
  ['', undefined, false],
  ['http://localhost:5173/any/path', 'http://localhost:5173/', true],
  ['http://localhost:5174/', 'http://localhost:5173/', false],
  [page, 'http://localhost:5173/', false],
  [page, 'no address', false],
])('page address %s with development page %s: %s', (address, development, trusted) => {
  expect(trustedRendererLocation(address, page, development)).toBe(trusted);
});

test('only the top frame of the main window is heard', () => {
  const top = { url: page };
  const contents = { mainFrame: top };
  const check = (sender: unknown, senderFrame: unknown, window: unknown = contents) =>
    checkSender({ sender, senderFrame } as BridgeEvent, {
      contents: () => window as never,
      ownPage: page,
      developmentPage: () => undefined,
    });
  expect(() => check(contents, top)).not.toThrow();
  expect(() => check(contents, { url: page })).toThrow('Untrusted IPC sender');
  expect(() => check({ mainFrame: top }, top)).toThrow('Untrusted IPC sender');
  expect(() => check(contents, null)).toThrow('Untrusted IPC sender');
  expect(() => check(contents, top, null)).toThrow('Untrusted IPC sender');
  top.url = 'https://elsewhere.example/';
  expect(() => check(contents, top)).toThrow('Untrusted renderer location');
});

test('a request passes the sender check, then its guard, then its schema', async () => {
  const registered = new Map<string, (event: unknown, argument: unknown) => Promise<unknown>>();
  const ipcMain = { handle: (name: string, serve: never) => registered.set(name, serve) };
  const trusted = vi.fn();
  const guard = vi.fn();
  const serve = vi.fn(() => null);
  const others = { get: (rows: Record<string, unknown>, name: string) => rows[name] ?? vi.fn() };
  registerRequests(
    ipcMain as unknown as IpcMain,
    trusted,
    new Proxy({ cancel: { guard, serve } }, others) as unknown as RequestHandlers,
    new Proxy({}, others) as unknown as StudyHandlers,
  );
  const cancel = registered.get('trellane:cancel');
  const copyKey = registered.get('trellane:copy-public-key');
  if (!cancel || !copyKey) throw new Error('The channels are missing.');

  await expect(cancel({}, 'no id')).rejects.toThrow('This request is not valid.');
  expect(serve).not.toHaveBeenCalled();
  guard.mockImplementationOnce(() => {
    throw new Error('Sign-out is in progress.');
  });
  await expect(cancel({}, 'no id')).rejects.toThrow('Sign-out is in progress.');
  trusted.mockImplementationOnce(() => {
    throw new Error('Untrusted IPC sender');
  });
  await expect(cancel({}, 'no id')).rejects.toThrow('Untrusted IPC sender');
  await expect(cancel({}, '6f9a1f0e-3b52-4b0e-9a51-2d8f5a9f0c11')).resolves.toBeNull();

  const key = `ssh-ed25519 ${'A'.repeat(68)}`;
  await expect(copyKey({}, `${key} ann@desk`)).resolves.toBeUndefined();
  for (const wrong of [`ssh-rsa ${'A'.repeat(68)}`, `${key} a\nssh-rsa`, `${key} a\tb`])
    await expect(copyKey({}, wrong)).rejects.toThrow();
});
