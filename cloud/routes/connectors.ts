import type { connectorRequests } from '../../shared/cloud/index.ts';
import {
  accountCatalogue,
  accountOf,
  beginSignIn,
  cancelAttempt,
  disconnectAccount,
  readAttempt,
  refreshResources,
  resourcesOf,
  saveConnectorSettings,
  websiteConnectors,
  websitesOfAccount,
} from '../connectors/index.ts';
import type { Routes } from '../http/route.ts';
import { inWorkspace } from '../rights/index.ts';

export const connectorRoutes: Routes<typeof connectorRequests> = {
  personalFigma: inWorkspace('belong', async () => ({ provider: 'figma', status: 'unavailable' })),
  personalContentsquare: inWorkspace('belong', async () => ({
    provider: 'hotjar',
    status: 'unavailable',
  })),

  accounts: inWorkspace('see', ({ access, ...services }) => accountCatalogue(services, access)),
  signIn: inWorkspace('connect', ({ access, user, parts, body, ...services }) =>
    beginSignIn(
      services,
      { userId: user.id, access },
      { provider: parts.provider, accountId: body.accountId },
    ),
  ),
  attempt: inWorkspace('belong', ({ database, user, parts }) =>
    readAttempt(database, { id: parts.attempt, userId: user.id }),
  ),
  cancelSignIn: inWorkspace('belong', async ({ database, user, parts }) => {
    await cancelAttempt(database, { id: parts.attempt, userId: user.id });
    return {};
  }),
  websitesOfAccount: inWorkspace('connect', async ({ database, access, parts }) => ({
    websites: await websitesOfAccount(database, access, parts.account),
  })),
  disconnect: inWorkspace('connect', async ({ database, parts, body }) => {
    await disconnectAccount(database, parts.org, {
      accountId: parts.account,
      revision: body.revision,
    });
    return {};
  }),

  ofWebsite: inWorkspace('see', ({ database, parts, access }) =>
    websiteConnectors(database, access, parts.site),
  ),
  resources: inWorkspace('work', async ({ parts, ...services }) =>
    resourcesOf(
      services,
      await accountOf(services.database, parts.org, {
        accountId: parts.account,
        provider: parts.provider,
      }),
    ),
  ),
  refreshResources: inWorkspace('work', async ({ parts, ...services }) =>
    refreshResources(
      services,
      await accountOf(services.database, parts.org, {
        accountId: parts.account,
        provider: parts.provider,
      }),
    ),
  ),
  saveSettings: inWorkspace('see', ({ database, access, user, parts, body }) =>
    saveConnectorSettings(database, access, {
      siteId: parts.site,
      provider: parts.provider,
      userId: user.id,
      change: body,
    }),
  ),
};
