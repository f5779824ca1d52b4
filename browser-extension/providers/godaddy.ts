import type { ProviderTab } from '../provider-tab.ts';
import type { Provider } from './index.ts';
import { pageByPage } from './page-by-page.ts';

const ACCOUNT = 'https://account.godaddy.com';
const CPANEL = 'https://*.secureserver.net:2083/*';

/** cPanel's own interface, asked in the session of the page. */
async function ask(
  tab: ProviderTab,
  path: string,
  fields: Record<string, string>,
): Promise<Record<string, unknown>> {
  const answer = await tab.act('ask', CPANEL, `${path}?${new URLSearchParams(fields)}`);
  return Object(answer);
}

const uapi = (tab: ProviderTab, name: string, fields: Record<string, string> = {}) =>
  ask(tab, `execute/${name}`, fields);
/** Keys are imported by an older interface, which still has no successor. */
const ssh = (tab: ProviderTab, name: string, fields: Record<string, string>) =>
  ask(tab, 'json-api/cpanel', {
    cpanel_jsonapi_apiversion: '2',
    cpanel_jsonapi_module: 'SSH',
    cpanel_jsonapi_func: name,
    ...fields,
  });

/** The account in which exactly this website lies, and its folder there. */
async function inspect(tab: ProviderTab, target: string) {
  // cPanel lists no "www." of its own.
  const domain = target.replace(/^www\./, '');
  const { data } = await uapi(tab, 'DomainInfo/single_domain_data', { domain });
  const { documentroot: sitePath, user: username, domain: found } = Object(data);
  if (found !== domain || !sitePath || !username) throw new Error('There is no such website.');
  return { server: { hostname: await tab.host(), username, port: 22 }, sitePath };
}

/** What each call answers is told by its result; a key of the same name stays as it is. */
async function install(tab: ProviderTab, grant: unknown) {
  const { keyName: name, publicKey: key } = Object(grant) as Record<string, string>;
  if (!name || !key) throw new Error('There is no key.');
  const isDone = (answer: Record<string, unknown>) =>
    Object(Object(answer.cpanelresult).event).result === 1;
  const listed = await ssh(tab, 'listkeys', { pub: '1' });
  const keys = Object(listed.cpanelresult).data;
  const isThere = Array.isArray(keys) && keys.some((known) => Object(known).name === name);
  if (!isThere && !isDone(await ssh(tab, 'importkey', { name, key })))
    throw new Error('The key was not imported.');
  if (!isDone(await ssh(tab, 'authkey', { key: name, action: 'authorize' })))
    throw new Error('The key was not authorized.');
}

/** A conversation’s agent finds its way through the account; cPanel itself is asked by its interface. */
export const goDaddy: Provider = {
  start: `${ACCOUNT}/products`,
  pages: [`${ACCOUNT}/*`, 'https://host.godaddy.com/*', CPANEL],
  comesBack: true,
  operations: {
    ...pageByPage,
    'cpanel-inspect': (tab, { target }) => inspect(tab, String(target)),
    async 'cpanel-install'(tab, { target, grant }) {
      await inspect(tab, String(target));
      await install(tab, grant);
      return inspect(tab, String(target));
    },
  },
};
