import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { browserSwitches } from '../../stand-ins/browser-switches.ts';
import { startHostingProviders } from '../../stand-ins/hosting-providers/index.ts';
import { leadNames, type Names } from '../../stand-ins/website-server/index.ts';

const names: Names = {};
leadNames(() => names);

/** The hosting providers, as a cloud in the test's own process finds them, and the person's browser. */
export async function startProvidersForCloud(programs: string) {
  const folder = mkdtempSync(join(tmpdir(), 'providers-'));
  const providers = await startHostingProviders({ folder, programs });
  Object.assign(names, providers.names, providers.servers.names);
  // Node reads further authorities only when it starts.
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  return { ...providers, folder, browserSwitches: browserSwitches(providers) };
}
