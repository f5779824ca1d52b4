import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  type BrowserBridge,
  carriedExtension,
  createBrowserBridge,
} from '../main/browser-bridge/index.ts';
import { createCloudCall } from '../main/cloud/call/index.ts';
import { connectorsWith } from '../main/hostings/guided-connections/index.ts';
import type { HostingConnectorState } from '../shared/bridge/index.ts';
import { hostingRequests } from '../shared/cloud/index.ts';
import type { HostingProvider } from '../shared/hosting-providers.ts';
import { placeBrowser } from './support/browser.ts';
import { signIn, startProvidersForCloud } from './support/hosting-providers.ts';
import { hasSshServer, startServedWebsites } from './support/website-server.ts';

const browser = placeBrowser();
let world: Awaited<ReturnType<typeof startServedWebsites>>;
let providers: Awaited<ReturnType<typeof startProvidersForCloud>>;
let bridge: BrowserBridge;
beforeAll(async () => {
  if (!hasSshServer) return;
  world = await startServedWebsites();
  providers = await startProvidersForCloud(world.server.programs);
  bridge = createBrowserBridge({
    packaged: false,
    executable: process.execPath,
    hostScript: join(import.meta.dirname, '../resources/browser-bridge/host.mjs'),
    extension: carriedExtension(world.cloud.origin),
    home: browser.home,
    browserFolder: browser.folder,
  });
  await bridge.start();
  await startBrowser();
  await browser.popup.getByRole('button', { name: 'Enable browser connection' }).click();
});
afterAll(async () => {
  // Without an SSH server the setup returns early and leaves bridge, providers and world
  // undefined, hence the optional calls. The browser is placed at load, so it is removed in either
  // case.
  bridge?.close();
  await browser.remove();
  await providers?.close();
  await world?.close();
});

/**
 * Reads world and providers only when called, so it must not run before the setup has filled them.
 * The test calls it again after killing the browser.
 */
const startBrowser = () => browser.start(world.cloud.origin, providers.browserSwitches);

async function add(provider: HostingProvider) {
  const org = world.site.workspace_id;
  const body = { name: provider, provider };
  const { id: hosting } = await world.person.ask(hostingRequests.create, { org, body });
  return { org, hosting };
}

/** What an AI answers that goes along with everything. */
const ai = {
  // The prompt has to be JSON with admittedActions. The first of them is reported as a finished
  // turn before startTurn resolves, so the returned function has nothing left to cancel.
  startTurn: async ({ prompt, onEvent }: { prompt: string; onEvent: (event: object) => void }) => {
    const [action] = JSON.parse(prompt).admittedActions;
    onEvent({ type: 'done', text: JSON.stringify({ action }), canceled: false });
    return () => {};
  },
  status: async () => ({ connected: true, models: [{ id: 'model' }] }),
};

/** Runs the guided connection of a hosting, as the app does. */
function connect(
  place: { org: string; hosting: string },
  provider: HostingProvider,
  targetDomain?: string,
) {
  const states: HostingConnectorState[] = [];
  const stopping = new AbortController();
  const { cookie } = world.person;
  // Not awaited here, so that the test can act while the run goes on.
  const ended = connectorsWith(ai as never)[provider]?.({
    input: {
      runId: randomUUID(),
      orgId: place.org,
      hostingId: place.hosting,
      selection: { provider: 'codex', model: 'model' },
      ...(targetDomain && { targetDomain }),
    },
    cwd: browser.home,
    api: createCloudCall({
      apiOrigin: world.cloud.origin,
      cookie: () => cookie,
      startBrowserBridge: () => bridge.start(),
    }),
    signal: stopping.signal,
    browserBridge: bridge,
    emit: (state) => states.push(state),
    select: async ([first = '']) => first,
  });
  return {
    states,
    stop: () => stopping.abort(new Error('Stopped')),
    /** The last word of the run. */
    async outcome() {
      await ended;
      return states.at(-1);
    },
    // Looks at the newest state alone, so wait for messages at which the run stays a while.
    until: (message: string) => expect.poll(() => states.at(-1)?.message).toContain(message),
  };
}

test.skipIf(!hasSshServer)(
  'whatever interrupts a connection is told in a sentence, and the next one finishes with the same key',
  async () => {
    const place = await add('siteground');
    const closed = connect(place, 'siteground');
    await closed.until('Sign in to SiteGround.');
    await (await browser.tabAt(/login\.siteground/)).close();
    expect(await closed.outcome()).toMatchObject({
      status: 'failed',
      message: expect.stringContaining('Return to Trellane and retry.'),
    });

    const killed = connect(place, 'siteground');
    await killed.until('Sign in to SiteGround.');
    await signIn(await browser.tabAt(/login\.siteground/));
    await killed.until('Installing Trellane’s server access key');
    // SIGKILL leaves the browser no time to say goodbye. The run ends as stopped here, whereas the
    // closed tab above made it fail.
    process.kill(browser.browserProcess(), 'SIGKILL');
    expect(await killed.outcome()).toMatchObject({
      status: 'stopped',
      message: expect.stringContaining('prepared access remain available for retry'),
    });

    await startBrowser();
    // The restarted browser could otherwise still be signed in, and the sign-in message awaited
    // next might not come.
    providers.siteGround.signIn.endSessions();
    const finished = connect(place, 'siteground');
    await finished.until('Sign in to SiteGround.');
    await signIn(await browser.tabAt(/login\.siteground/));
    expect(await finished.outcome()).toMatchObject({
      status: 'complete',
      message: expect.stringContaining('Server access for pebbleyard.example is established.'),
    });
    // Counted after all three runs, so a retry that added a further key would make the list
    // longer.
    expect(providers.siteGround.keysOf('pebbleyard.example')).toHaveLength(2);
  },
  300_000,
);
