import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCodex, isolatedCodexConfig } from '../main/ai/providers/index.ts';
import { ServiceMcp } from '../main/connectors/index.ts';
import { signedIn } from '../main/test-session.ts';
import type { ServiceConnectorStatus } from '../shared/bridge/index.ts';
import { EXAMPLE_DESIGN, SERVICE_ACCOUNTS } from '../stand-ins/services/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startServicesForCloud } from './support/outside-services.ts';

let services: Awaited<ReturnType<typeof startServicesForCloud>>;
beforeAll(async () => {
  services = await startServicesForCloud();
});
afterAll(() => services?.close());

const orgId = '0b6f5c1e-7a56-4c55-9f64-0d5f3f0a9c11';
const [robin] = SERVICE_ACCOUNTS;

test('a person signs in to Figma through Codex, reads a design, and signs out for good', async () => {
  const tools = placeAiTools();
  const codex = createCodex(tools.parts);
  const opened: string[] = [];
  const begin = () =>
    new ServiceMcp({
      session: signedIn().account.session,
      authorize: async () => {},
      open: () => codex.openCodex({ cwd: join(tools.folder, 'work') }),
      isolation: isolatedCodexConfig,
      openBrowser: async (address) => void opened.push(address),
      logout: codex.forgetToolServer,
    });
  let figma = begin();
  const ask = (action: string, more = {}) =>
    figma.handle({ orgId, provider: 'figma', action, ...more }) as Promise<ServiceConnectorStatus>;
  const signIn = async (choice: string) => {
    expect(await ask('connect')).toEqual({ provider: 'figma', status: 'connecting' });
    await services.signIn(opened.at(-1) ?? '', choice);
    while ((await ask('status')).status === 'connecting') await pause(50);
    return (await ask('status')).status;
  };

  expect((await ask('status')).status).toBe('disconnected');
  expect(await signIn('Cancel')).toBe('disconnected');
  expect(await signIn(robin.name)).toBe('connected');
  tools.crash();
  await expect
    .poll(() => ask('status').catch(() => undefined))
    .toMatchObject({ status: 'connected' });
  // What Codex keeps outlives the app.
  figma.clear();
  figma = begin();
  expect(await ask('tools')).toHaveLength(5);
  const place = { fileKey: EXAMPLE_DESIGN.key, nodeId: '12:34' };
  expect(await ask('read', { tool: 'get_metadata', arguments: place })).toMatchObject({
    content: [{ type: 'text', text: expect.stringContaining('Fresh bread from six') }],
  });
  await expect(ask('read', { tool: 'create_new_file', arguments: {} })).rejects.toThrow(
    'not allowed',
  );

  expect((await ask('disconnect')).status).toBe('disconnected');
  figma = begin();
  expect((await ask('status')).status).toBe('disconnected');
  figma.clear();
});
