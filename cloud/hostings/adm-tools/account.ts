import type {
  admToolsRequests,
  HostingConnection,
  InputOf,
  StepOutcome,
} from '../../../shared/cloud/index.ts';
import { type Database, transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { questionAboutAccount } from '../account-question.ts';
import { forgetProviderToken, providerToken, saveProviderToken } from '../provider-token.ts';
import { changeConnection } from '../saved-connection.ts';
import { type AdmToolsApi, AdmToolsProblem, admToolsApi } from './api.ts';

type Account = NonNullable<HostingConnection['api']>;
type Inventory = Pick<Account, 'services' | 'websites'>;

/**
 * Reads an account with the token, which proves it, and keeps both. For another account than one would expect it keeps
 * nothing, and answers what a person has to be asked first.
 */
export async function connectAccount(
  services: Services,
  hostingId: string,
  { token, isMeant = false }: InputOf<typeof admToolsRequests.saveToken>['body'],
): Promise<string | undefined> {
  const { database } = services;
  const inventory = await inventoryOf(admToolsApi(token)).catch((error) => {
    if (error instanceof AdmToolsProblem) throw new Refusal(409, error.message);
    throw error;
  });
  const question = isMeant ? undefined : await questionAbout(database, hostingId, inventory);
  if (question) return question;
  await transaction(database, async (open) => {
    await changeAccount(open, hostingId, () => ({
      connectedAt: new Date().toISOString(),
      websiteDiscoverySupported: true,
      ...inventory,
    }));
    await saveProviderToken({ ...services, database: open }, hostingId, token);
  });
  return;
}

/** An account is known by its hosting accounts, which are nobody else's. */
const questionAbout = (database: Database, hostingId: string, { services }: Inventory) =>
  questionAboutAccount(database, hostingId, {
    provider: 'adm-tools',
    has: services.map(({ id }) => id),
    listedIn: ({ api }) => api?.services.map(({ id }) => id) ?? [],
    name: services.map(({ id, name }) => name || id).join(', '),
  });

/** Reads the account anew. What was found before stays when that fails. */
export async function refreshAccount(services: Services, hostingId: string): Promise<StepOutcome> {
  const problem = await refreshed(services, hostingId);
  return problem ? { ok: false, error: problem.message } : { ok: true };
}

/** The same as a test of the token: one that ADM Tools refuses is forgotten, and no other. */
export async function recheckAccount(services: Services, hostingId: string): Promise<StepOutcome> {
  const problem = await refreshed(services, hostingId);
  if (!problem) return { ok: true };
  if (problem.refusesToken)
    await transaction(services.database, (open) =>
      changeAccount(open, hostingId, async (account) => {
        // Another token may have connected it meanwhile.
        if (!account?.connectedAt) await forgetProviderToken({ database: open }, hostingId);
        return account;
      }),
    );
  return { ok: false, error: problem.message };
}

async function refreshed(
  services: Services,
  hostingId: string,
): Promise<AdmToolsProblem | undefined> {
  try {
    await withAccount(services, hostingId, (api) => readAccount(services, hostingId, api));
    return;
  } catch (error) {
    if (error instanceof AdmToolsProblem) return error;
    throw error;
  }
}

/** Keeps what the account has by now, and answers it. */
export async function readAccount(
  { database }: Services,
  hostingId: string,
  api: AdmToolsApi,
): Promise<Inventory> {
  const inventory = await inventoryOf(api);
  await transaction(database, (open) =>
    changeAccount(open, hostingId, (account) => account && { ...account, ...inventory }),
  );
  return inventory;
}

/**
 * Asks the account with the saved token. It counts as connected as long as ADM Tools takes that, and what was found
 * there stays.
 */
export async function withAccount<Answer>(
  services: Services,
  hostingId: string,
  work: (api: AdmToolsApi) => Promise<Answer>,
): Promise<Answer> {
  const saved = await providerToken(services, hostingId);
  if (!saved) throw new AdmToolsProblem('Connect this hosting’s ADM Tools account first.');
  const { token } = saved;
  const prove = (connectedAt: string | undefined) =>
    transaction(services.database, (open) =>
      changeAccount(open, hostingId, async (account) => {
        const latest = await providerToken({ ...services, database: open }, hostingId);
        return account && latest?.token === token ? { ...account, connectedAt } : account;
      }),
    );
  try {
    const answer = await work(admToolsApi(token));
    await prove(new Date().toISOString());
    return answer;
  } catch (error) {
    if (error instanceof AdmToolsProblem && error.refusesToken) await prove(undefined);
    throw error;
  }
}

/** The host names of what the saved token opens; none without a token that ADM Tools takes. */
export async function websitesOfAccount(services: Services, hostingId: string): Promise<string[]> {
  if (!(await providerToken(services, hostingId))) return [];
  try {
    const websites = await withAccount(services, hostingId, (api) => api.websites());
    return websites.map(({ host }) => host);
  } catch (error) {
    if (!(error instanceof AdmToolsProblem)) throw error;
    if (error.refusesToken) return [];
    throw new Refusal(409, error.message);
  }
}

const changeAccount = (
  open: Database,
  hostingId: string,
  change: (saved: Account | undefined) => Account | undefined | Promise<Account | undefined>,
) =>
  changeConnection(open, hostingId, async (connection) => ({
    ...connection,
    api: await change(connection.api),
  }));

async function inventoryOf(api: AdmToolsApi): Promise<Inventory> {
  const [accounts, websites] = await Promise.all([api.accounts(), api.websites()]);
  return {
    services: accounts.map(({ id, name }) => ({ id, name })),
    websites: websites.map(({ id, account_id, host }) => ({
      id,
      accountId: account_id,
      hostname: host,
      url: `https://${host}/`,
    })),
  };
}
