import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Caller } from '../../cloud/test-cloud.ts';
import { hostingRequests } from '../../shared/cloud/index.ts';
import { browserSwitches } from '../../stand-ins/browser-switches.ts';
import { CUSTOMER, startHostingProviders } from '../../stand-ins/hosting-providers/index.ts';
import { names } from './names.ts';

/** The hosting providers, as a cloud in the test's own process finds them, and the person's browser. */
export async function startProvidersForCloud(programs: string) {
  const folder = mkdtempSync(join(tmpdir(), 'providers-'));
  const providers = await startHostingProviders({ folder, programs });
  Object.assign(names, providers.names, providers.servers.names);
  // Node reads further authorities only when it starts.
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  return {
    ...providers,
    folder,
    browserSwitches: browserSwitches(providers),

    /** Has the service let into a server by its key, which a person has placed on the pages of their host. */
    async placeKey(
      person: Caller,
      place: { org: string; hosting: string },
      server: { hostname: string; username: string; port: number },
    ) {
      const access = async () =>
        (await person.ask(hostingRequests.connectionContext, place)).connection.ssh;
      const body = { server, method: 'trellane-key' as const };
      await person.ask(hostingRequests.saveAccess, { ...place, body });
      providers.servers.addKey(server.username, (await access())?.publicKey ?? '');
      await person.ask(hostingRequests.readIdentity, place);
      const fingerprint = (await access())?.pendingFingerprint ?? '';
      await person.ask(hostingRequests.verifyServer, {
        ...place,
        body: { fingerprint, trustServer: true },
      });
    },
  };
}

/** As the customer whom every provider knows. */
export async function signIn(tab: Page) {
  await tab.getByLabel('Email').fill(CUSTOMER.email);
  await tab.getByLabel('Password').fill(CUSTOMER.password);
  await tab.getByRole('button', { name: 'Sign in' }).click();
}
