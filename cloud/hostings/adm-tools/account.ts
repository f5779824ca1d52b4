import type { HostingConnection, StepOutcome } from '../../../shared/cloud/index.ts';
import { transaction } from '../../database/index.ts';
import { Refusal } from '../../http/refusal.ts';
import type { Services } from '../../http/route.ts';
import { forgetProviderToken, providerToken, saveProviderToken } from '../provider-token.ts';
import { changeConnection } from '../saved-connection.ts';
import { AdmToolsProblem, admToolsApi } from './api.ts';

type Inventory = Pick<NonNullable<HostingConnection['api']>, 'services' | 'websites'>;

/** Reads an account with the token, which proves it, and keeps both. */
export async function connectAccount(services: Services, hostingId: string, token: string) {
  const { database } = services;
  const inventory = await inventoryOf(token).catch((error) => {
    if (error instanceof AdmToolsProblem) throw new Refusal(409, error.message);
    throw error;
  });
  await transaction(database, async (open) => {
    await saveProviderToken({ ...services, database: open }, hostingId, token);
    await changeConnection(open, hostingId, (connection) => ({
      ...connection,
      api: {
        connectedAt: new Date().toISOString(),
        websiteDiscoverySupported: true,
        ...inventory,
      },
    }));
  });
}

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
    await transaction(services.database, async (open) => {
      await forgetProviderToken({ database: open }, hostingId);
      await changeConnection(open, hostingId, ({ api: _, ...connection }) => connection);
    });
  return { ok: false, error: problem.message };
}

async function refreshed(
  services: Services,
  hostingId: string,
): Promise<AdmToolsProblem | undefined> {
  try {
    await readAccount(services, hostingId);
    return;
  } catch (error) {
    if (error instanceof AdmToolsProblem) return error;
    throw error;
  }
}

/** Keeps what the account has by now, and answers it. */
export async function readAccount(services: Services, hostingId: string): Promise<Inventory> {
  const inventory = await inventoryOf(await tokenOf(services, hostingId));
  await transaction(services.database, (open) =>
    changeConnection(open, hostingId, (connection) => ({
      ...connection,
      ...(connection.api && { api: { ...connection.api, ...inventory } }),
    })),
  );
  return inventory;
}

export async function tokenOf(services: Services, hostingId: string): Promise<string> {
  const saved = await providerToken(services, hostingId);
  if (!saved) throw new AdmToolsProblem('Connect this hosting’s ADM Tools account first.');
  return saved.token;
}

async function inventoryOf(token: string): Promise<Inventory> {
  const api = admToolsApi(token);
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
