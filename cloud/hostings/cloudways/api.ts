/*
 * Reads applications from Cloudways with one bearer token and reduces them to the shared record
 * shape. Each method goes through read, which sends one GET, throws CloudwaysProblem when no good
 * response comes, and parses the body with the given schema. Callers decide by the problem's
 * status what a failure means.
 */
import { z } from 'zod';
import { type CloudwaysApplication, MOST_APPLICATIONS } from '../../../shared/cloud/index.ts';

// All that the service knows of Cloudways' own interface. It reads, and changes nothing.

const INTERFACE = 'https://api.cloudways.com/api/v2/';
/**
 * Milliseconds, so a request is given up after 20 seconds.
 */
const LIMIT = 20_000;

/**
 * Ids may arrive as numbers or strings; 7 becomes "7", so that later comparisons are between
 * strings.
 */
const number = z.union([z.int(), z.string()]).transform(String);
const application = z.object({
  id: number,
  server_id: number,
  label: z.string().default(''),
  server_label: z.string().default(''),
  server_fqdn: z.string().nullish(),
  cname: z.string().nullish(),
  application: z.string().default(''),
  sys_user: z.string().nullish(),
});
type Found = z.infer<typeof application>;

/** What Cloudways did not answer, by the number that it gave instead; 0 when it could not be reached. */
export class CloudwaysProblem extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`Cloudways did not answer (${status || 'no connection'}).`);
    this.status = status;
  }
}

async function read<Answer extends z.ZodType>(
  token: string,
  path: string,
  schema: Answer,
  query: Record<string, string> = {},
): Promise<z.output<Answer>> {
  // A failed connection, a redirect and a timeout before the response all end as undefined here,
  // and so as status 0.
  const response = await fetch(`${INTERFACE}${path}?${new URLSearchParams(query)}`, {
    headers: { Authorization: `Bearer ${token}` },
    // The token is for nobody else.
    redirect: 'error',
    signal: AbortSignal.timeout(LIMIT),
  }).catch(() => undefined);
  if (!response?.ok) throw new CloudwaysProblem(response?.status ?? 0);
  return schema.parse(await response.json()) as z.output<Answer>;
}

export const cloudwaysApi = (token: string) => ({
  async applications(): Promise<CloudwaysApplication[]> {
    const { apps } = await read(token, 'apps/flexible', z.object({ apps: z.array(application) }));
    // Filtering comes before the cut, so other kinds of applications do not use up places in the
    // list.
    return apps.filter(isWordPress).slice(0, MOST_APPLICATIONS).map(recordOf);
  },
  async application({ id, serverId }: CloudwaysApplication) {
    const { app } = await read(
      token,
      `app/${encodeURIComponent(id)}`,
      z.object({ app: application }),
      { server_id: serverId },
    );
    // A missing login or server becomes an empty string, which callers test as "none".
    return { ...recordOf(app), login: app.sys_user ?? '', server: app.server_fqdn ?? '' };
  },
  async takesSsh({ id, serverId }: CloudwaysApplication): Promise<boolean> {
    const { allowed } = await read(
      token,
      'app/getAppSshPerms',
      z.object({ allowed: z.boolean() }),
      { app_id: id, server_id: serverId },
    );
    return allowed;
  },
});

const isWordPress = ({ application: kind }: Found) => /wordpress|woocommerce/i.test(kind);

/**
 * Long texts are cut, not refused. Without a cname the hostname key is absent, which lets callers
 * fall back to the label.
 */
const recordOf = ({ id, server_id, label, server_label, cname }: Found): CloudwaysApplication => ({
  id,
  serverId: server_id,
  label: label.slice(0, 200),
  serverLabel: server_label.slice(0, 200),
  ...(cname && { hostname: cname.slice(0, 253) }),
});
