/*
 * Gives agents a fixed set of ADM Tools operations on websites and DNS records. TOOLS pairs a zod
 * schema with a function for each operation. admTools turns that table into descriptions with JSON
 * Schema, while runAdmTool looks an entry up by name, opens the account through withAccount and
 * hands the function parsed arguments. The functions rely on the schemas having lowered domain and
 * host names. Their own refusals are AdmToolsProblems, thrown before a change is sent.
 */
import { z } from 'zod';
import type { Services } from '../../http/route.ts';
import { readAccount, withAccount } from './account.ts';
import { type AdmToolsApi, AdmToolsProblem } from './api.ts';

/**
 * "shop" and "a" pass, "shop-" and "a.b" do not. Upper case passes too, so the subdomain tool
 * lowers it before use.
 */
const label = z
  .string()
  .max(63)
  .regex(/^[a-z0-9_]([a-z0-9_-]*[a-z0-9_])?$/i, 'Enter one part of a name, without dots.');
/**
 * Needs at least one dot and refuses a closing one. zoneOf and within compare with this value as
 * it stands, so they depend on the lowering.
 */
const domain = z
  .string()
  .max(253)
  .regex(
    /^([a-z0-9_]([a-z0-9_-]*[a-z0-9_])?\.)+[a-z0-9-]{2,63}$/i,
    'Enter a domain as list_dns_zones shows it.',
  )
  .toLowerCase();
/**
 * Adding and deleting take this same shape, so a listed record can be passed back to delete it.
 * Unknown keys are refused rather than dropped.
 */
const record = z.strictObject({
  domain,
  /** Within the domain, or whole. "@" is the domain itself. */
  name: z
    .string()
    .max(253)
    .regex(/^(@|[a-z0-9_*]([a-z0-9_.-]*[a-z0-9_])?)$/i, 'Enter a record’s name, or "@".')
    .toLowerCase(),
  type: z.enum(['A', 'AAAA', 'CNAME', 'MX', 'TXT', 'NS', 'SRV', 'CAA', 'ALIAS']),
  value: z
    .string()
    .min(1)
    .max(4096)
    .regex(/^[^\p{Cc}]*$/u, 'Enter the value in one line.'),
});
type DnsRecord = z.output<typeof record>;

interface Account {
  services: Services;
  hostingId: string;
  api: AdmToolsApi;
}

interface HostingTool<Input extends z.ZodType = z.ZodType> {
  description: string;
  /** It waits for a person. */
  changes: boolean;
  input: Input;
  use(account: Account, input: z.output<Input>): Promise<object>;
}

/**
 * Checks each definition against its own input type, then erases that type so that different tools
 * fit into one table. The cast holds because runAdmTool parses with the input of the very tool
 * whose use it calls.
 */
const tool = <Input extends z.ZodType>(definition: HostingTool<Input>) =>
  definition as unknown as HostingTool;

const TOOLS: Readonly<Record<string, HostingTool>> = {
  list_websites: tool({
    description: 'The websites of the account, by the ids that site.create takes.',
    changes: false,
    input: z.strictObject({}),
    async use({ services, hostingId, api }) {
      const { websites } = await readAccount(services, hostingId, api);
      return {
        websites: websites.map(({ id: websiteId, accountId, hostname }) => ({
          websiteId,
          accountId,
          hostname,
        })),
      };
    },
  }),
  list_dns_zones: tool({
    description: 'The domains whose DNS records ADM Tools keeps.',
    changes: false,
    input: z.strictObject({}),
    // Zone ids are left out: the other tools take the domain, and zoneOf looks up the id again.
    use: async ({ api }) => ({ zones: (await api.zones()).map(({ name }) => ({ domain: name })) }),
  }),
  list_dns_records: tool({
    description: 'The DNS records of one domain.',
    changes: false,
    input: record.pick({ domain: true }),
    async use({ api }, { domain }) {
      const records = await api.records(await zoneOf(api, domain));
      return { records: records.map(({ name, type, value }) => ({ domain, name, type, value })) };
    },
  }),
  add_dns_record: tool({
    description:
      'Adds a DNS record to a domain. The name is that within the domain, "@" for the domain itself. A priority stands before the value, as in "10 mail.example.com".',
    changes: true,
    input: record,
    async use({ api }, { domain, name, type, value }) {
      // "mail" and "mail.example.com" both become "mail" for example.com. The answer repeats this
      // short form, not the one that was sent.
      const added = { name: within(domain, name), type, value };
      await api.addRecord(await zoneOf(api, domain), added);
      return { added: { domain, ...added } };
    },
  }),
  delete_dns_record: tool({
    description:
      'Deletes the one DNS record that has this domain, name, type and value, as list_dns_records shows them. When none or several do, nothing is deleted.',
    changes: true,
    input: record,
    async use({ api }, asked) {
      // Deleting needs ADM Tools' own record id, which the caller does not have, so the records
      // are read first and compared.
      const matching = (await api.records(await zoneOf(api, asked.domain))).filter((known) =>
        isSame(asked, known),
      );
      const [found, ...others] = matching;
      if (!found)
        throw new AdmToolsProblem('No DNS record is exactly like this one. Nothing was deleted.');
      if (others.length)
        throw new AdmToolsProblem('Several DNS records are like this one. Nothing was deleted.');
      await api.deleteRecord(found.id);
      const { name, type, value } = found;
      return { deleted: { domain: asked.domain, name, type, value } };
    },
  }),
  create_website_subdomain: tool({
    description:
      'Adds "label.parent" as a website of its own to the hosting account that has the website "parent". It gets an empty folder, and no DNS record.',
    changes: true,
    input: z.strictObject({ parent: domain, label: label.toLowerCase() }),
    async use({ api }, { parent, label }) {
      const hostname = `${label}.${parent}`;
      const websites = await api.websites();
      const named = (name: string) => websites.filter(({ host }) => bare(host) === bare(name));
      if (named(hostname).length)
        throw new AdmToolsProblem(`${hostname} is a website at ADM Tools already.`);
      const accounts = [...new Set(named(parent).map(({ account_id }) => account_id))];
      const [accountId, ...others] = accounts;
      if (!accountId || others.length)
        throw new AdmToolsProblem(`No single hosting account has the website ${parent}.`);
      return { websiteId: await api.addWebsite(accountId, hostname), accountId, hostname };
    },
  }),
};

/** For agents: what the connected account can be asked for. */
export const admTools = () =>
  Object.entries(TOOLS).map(([name, { description, changes, input }]) => ({
    name,
    description,
    operation: changes ? 'hosting.provider.request' : 'hosting.provider.call',
    arguments: z.toJSONSchema(input, { io: 'input' }),
  }));

/**
 * Looks at own keys only, so a name such as "constructor" gives undefined instead of something
 * inherited from Object.
 */
export const admTool = (name: string) => (Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined);

/** Runs one of them with the saved token. */
export async function runAdmTool(
  services: Services,
  {
    hostingId,
    tool: name,
    arguments: sent,
  }: { hostingId: string; tool: string; arguments: object },
): Promise<object> {
  const tool = admTool(name);
  if (!tool) throw new AdmToolsProblem('ADM Tools cannot be asked for this any more.');
  return withAccount(services, hostingId, (api) =>
    tool.use({ services, hostingId, api }, tool.input.parse(sent)),
  );
}

/**
 * Expects the domain in lower case already, since only the zone's name is lowered here.
 */
async function zoneOf(api: Account['api'], domain: string): Promise<string> {
  const zone = (await api.zones()).find(({ name }) => name.toLowerCase() === domain);
  if (!zone) throw new AdmToolsProblem(`ADM Tools does not keep the DNS records of ${domain}.`);
  return zone.id;
}

const bare = (host: string) => host.toLowerCase().replace(/^www\./, '');

function within(domain: string, name: string): string {
  if (name === domain) return '@';
  return name.endsWith(`.${domain}`) ? name.slice(0, -domain.length - 1) : name;
}

/**
 * Names are compared in their short form and without regard to case. Type and value have to be
 * equal to the letter, so a TXT value that differs in case is another record.
 */
const isSame = (asked: DnsRecord, known: Pick<DnsRecord, 'name' | 'value'> & { type: string }) =>
  within(asked.domain, asked.name) === within(asked.domain, known.name.toLowerCase()) &&
  asked.type === known.type &&
  asked.value === known.value;
