import { z } from 'zod';

// All that the service knows of ADM Tools' own interface.

const INTERFACE = 'https://adm.tools/action/';
const LIMIT = 15_000;

/** Why ADM Tools did not do what it was asked, for the person. */
export class AdmToolsProblem extends Error {
  /** The token itself is of no use any more. */
  readonly refusesToken: boolean;

  constructor(sentence: string, refusesToken = false) {
    super(sentence);
    this.refusesToken = refusesToken;
  }
}

/** A person has to allow a new password first. */
export class NewPasswordNeeded extends AdmToolsProblem {
  constructor() {
    super(
      'Another workspace works on this server by the account’s SSH password. Allow a new password to go on: that workspace then has to connect anew.',
    );
  }
}

/** ADM Tools was asked for a change, and never said whether it was made. */
export class UnclearChange extends Error {
  constructor() {
    super('ADM Tools did not say whether the change was made. Look there before you repeat it.');
  }
}

const UNREACHED = 'Trellane could not reach ADM Tools. Try again later.';
const REFUSED_CHANGE =
  'ADM Tools refused this change. Check the values, and what is there already.';
const problems: Record<number, string> = {
  401: 'ADM Tools did not accept this API token (HTTP 401). Copy the active token from API → Access data and try again.',
  403: "ADM Tools denied access (HTTP 403). Check account permissions and whether its API IP restrictions allow the Trellane server. Requests come from Trellane's server, not your laptop.",
  429: 'ADM Tools has reached its request limit. Try again later.',
};

const account = z.object({
  id: z.coerce.string(),
  name: z.string().default(''),
  ssh: z
    .object({ host: z.string().min(1), port: z.coerce.number().int(), login: z.string().min(1) })
    .nullish(),
});
const website = z.object({
  id: z.coerce.string(),
  account_id: z.coerce.string(),
  host: z.string(),
  path: z.string().nullish(),
});
const zone = z.object({ id: z.coerce.string(), name: z.string() });
const dnsRecord = z.object({
  id: z.coerce.string(),
  /** Within its zone, which itself is "@". */
  name: z.string(),
  type: z.string(),
  value: z.string(),
});
export type AdmAccount = z.infer<typeof account>;
export type AdmWebsite = z.infer<typeof website>;

const succeeded = z.object({ result: z.literal(true), response: z.unknown().optional() });
const rejected = z.object({ result: z.literal(false) });
const list = <Item extends z.ZodType>(item: Item) => z.object({ list: z.array(item) });

/** What the account of a token has, and what can be changed in it. */
export const admToolsApi = (token: string) => ({
  accounts: async () =>
    (await call(token, 'hosting/account/list/', {}, list(account), discovering)).list,
  websites: async () =>
    (await call(token, 'hosting/site/list/', {}, list(website), discovering)).list,
  setPassword: (accountId: string, password: string) =>
    call(
      token,
      'hosting/account/ssh/password/',
      { account_id: accountId, password },
      z.unknown(),
      connecting,
    ),
  addWebsite: async (accountId: string, host: string) =>
    (
      await change(
        token,
        'hosting/site/add/',
        { account_id: accountId, host },
        z.object({ id: z.coerce.string() }),
      )
    ).id,
  zones: async () => (await call(token, 'dns/list/', {}, list(zone), discovering)).list,
  records: async (zoneId: string) =>
    (await call(token, 'dns/record/list/', { domain_id: zoneId }, list(dnsRecord), discovering))
      .list,
  addRecord: (zoneId: string, record: { name: string; type: string; value: string }) =>
    change(token, 'dns/record/add/', { domain_id: zoneId, ...record }, z.unknown()),
  deleteRecord: (recordId: string) =>
    change(token, 'dns/record/delete/', { record_id: recordId }, z.unknown()),
});

export type AdmToolsApi = ReturnType<typeof admToolsApi>;

const discovering = (status: number) =>
  `ADM Tools rejected Trellane's discovery request (HTTP ${status}). The connector request needs checking; this does not establish that your token is invalid.`;
const connecting = (status: number) =>
  `ADM Tools could not complete the website connection (HTTP ${status}).`;

async function call<Answer extends z.ZodType>(
  token: string,
  action: string,
  fields: Record<string, string>,
  schema: Answer,
  refused: (status: number) => string,
): Promise<z.output<Answer>> {
  const response = await send(token, action, fields);
  if (!response || response.status >= 500) throw new AdmToolsProblem(UNREACHED);
  const { status } = response;
  if (!response.ok) throw new AdmToolsProblem(problems[status] ?? refused(status), status === 401);
  const answer = succeeded.safeParse(await response.json().catch(() => undefined));
  const content = schema.safeParse(answer.data?.response);
  if (!answer.success || !content.success) throw new AdmToolsProblem(refused(status));
  return content.data;
}

/** Once it was sent, only a plain answer tells whether something has changed. */
async function change<Answer extends z.ZodType>(
  token: string,
  action: string,
  fields: Record<string, string>,
  schema: Answer,
): Promise<z.output<Answer>> {
  const response = await send(token, action, fields);
  if (!response || response.status >= 500) throw new UnclearChange();
  const { status } = response;
  const answer = await response.json().catch(() => undefined);
  if (!response.ok || rejected.safeParse(answer).success)
    throw new AdmToolsProblem(problems[status] ?? REFUSED_CHANGE, status === 401);
  const success = succeeded.safeParse(answer);
  const content = schema.safeParse(success.data?.response);
  if (!success.success || !content.success) throw new UnclearChange();
  return content.data;
}

const send = (token: string, action: string, fields: Record<string, string>) =>
  fetch(INTERFACE + action, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: new URLSearchParams(fields),
    // The token is for nobody else.
    redirect: 'error',
    signal: AbortSignal.timeout(LIMIT),
  }).catch(() => undefined);
