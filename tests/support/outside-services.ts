import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { freePort } from '../../stand-ins/free-port.ts';
import { startOutsideServices } from '../../stand-ins/services/index.ts';
import { names } from './names.ts';

const RETURN_PAGE = '/connector-sign-in';

/** The outside services, with what a cloud in the test's own process needs to know them, and people who sign in. */
export async function startServicesForCloud() {
  const port = await freePort();
  const folder = mkdtempSync(join(tmpdir(), 'services-'));
  const services = await startOutsideServices({
    folder,
    returnsTo: `http://localhost:${port}${RETURN_PAGE}`,
  });
  Object.assign(names, services.names);
  // Programs that the test starts find the services by these.
  process.env.TRELLANE_EXAMPLE_NAMES = join(folder, 'names.json');
  process.env.NODE_EXTRA_CA_CERTS = services.authority;
  writeFileSync(process.env.TRELLANE_EXAMPLE_NAMES, JSON.stringify(services.names));
  // Node reads further authorities only when it starts.
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  return { ...services, options: { port, outsideClients: services.clients }, comeBack, signIn };
}

/** Follows the link of a sign-in, chooses on the service's page, and answers the page to which that leads. */
async function comeBack(link: string, choice: string) {
  // Each time like somebody who is not signed in there yet.
  const cookies = new Map<string, string>();
  async function visit(address: string, request: RequestInit = {}) {
    const cookie = [...cookies].map((pair) => pair.join('=')).join('; ');
    const answer = await fetch(address, { ...request, headers: { cookie }, redirect: 'manual' });
    for (const set of answer.headers.getSetCookie()) {
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(set) ?? [];
      cookies.set(name, value);
    }
    const next = answer.headers.get('location');
    if (next) return visit(new URL(next, address).href);
    return { address, page: await answer.text() };
  }
  const { address, page } = await visit(link);
  const [, account] = new RegExp(`value="(\\d*)">${choice}`).exec(page) ?? [];
  if (account === undefined) throw new Error(`There is no "${choice}" on this page: ${page}`);
  return visit(address, { method: 'POST', body: new URLSearchParams({ account }) });
}

/** The same for whoever says yes where the cloud asks. Its last page says the same to whoever sends that again. */
async function signIn(link: string, choice: string): Promise<string> {
  const { address, page } = await comeBack(link, choice);
  const [, key = ''] = /name="key" value="([^"]+)"/.exec(page) ?? [];
  const sayYes = async () => {
    const answer = await fetch(address, { method: 'POST', body: new URLSearchParams({ key }) });
    return answer.text();
  };
  const end = key ? await sayYes() : page;
  const again = key ? await sayYes() : end;
  if (again !== end) throw new Error(`Sent again, this page says: ${again}`);
  return /<title>(.*)<\/title>/.exec(end)?.[1] ?? end;
}
