import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { browserSwitches } from '../../stand-ins/browser-switches.ts';
import { freePort } from '../../stand-ins/free-port.ts';
import { startOutsideServices } from '../../stand-ins/services/index.ts';
import { leadNames, type Names } from '../../stand-ins/website-server/index.ts';

const names: Names = {};
leadNames(() => names);

/** The outside services, with what a cloud in the test's own process needs to know them, and a browser that finds them. */
export async function startServicesForCloud() {
  const port = await freePort();
  const folder = mkdtempSync(join(tmpdir(), 'services-'));
  const services = await startOutsideServices({
    folder,
    returnsTo: `http://localhost:${port}/connector-sign-in`,
  });
  Object.assign(names, services.names);
  // Programs that the test starts find the services by these.
  process.env.TRELLANE_EXAMPLE_NAMES = join(folder, 'names.json');
  process.env.NODE_EXTRA_CA_CERTS = services.authority;
  writeFileSync(process.env.TRELLANE_EXAMPLE_NAMES, JSON.stringify(services.names));
  // Node reads further authorities only when it starts.
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  const browser = await chromium.launch({
    executablePath: process.env.TRELLANE_CHROMIUM,
    args: browserSwitches(services),
  });
  return {
    ...services,
    options: { port, outsideClients: services.clients },

    /** Follows the link of a sign-in, chooses on the service's page, and answers what the last page says. */
    async signIn(url: string, choice: string, returnsTo = /connector-sign-in/) {
      // Each time like somebody who is not signed in there yet.
      const context = await browser.newContext();
      const page = await context.newPage();
      await page.goto(url);
      await page.getByRole('button', { name: choice }).click();
      await page.waitForURL(returnsTo);
      const title = await page.title();
      await context.close();
      return title;
    },
    async close() {
      await browser.close();
      await services.close();
    },
  };
}
