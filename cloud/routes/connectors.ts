import type { CloudRequest, connectorRequests } from '../../shared/cloud/index.ts';
import {
  accountCatalogue,
  accountToChooseFrom,
  addReference,
  beginSignIn,
  cancelAttempt,
  cancelOwn,
  checkOwnFigma,
  connectOwn,
  contentsquareTools,
  disconnectAccount,
  disconnectOwn,
  ownConnection,
  readAttempt,
  readContentsquare,
  referencePage,
  refreshResources,
  removeReference,
  resourcesOf,
  saveConnectorSettings,
  saveReferenceNotes,
  websiteConnectors,
  websitesOfAccount,
} from '../connectors/index.ts';
import type { Answering, Routes, Services } from '../http/route.ts';
import { type Access, inWorkspace } from '../rights/index.ts';

/** What a member does with a connection that is theirs alone. */
const own = <Row extends CloudRequest>(
  answer: (
    services: Services,
    person: { userId: string; access: Access },
  ) => ReturnType<Answering<Row, object>>,
) =>
  inWorkspace<Row>('belong', ({ access, user, ...services }) =>
    answer(services, { userId: user.id, access }),
  );

export const connectorRoutes: Routes<typeof connectorRequests> = {
  personalFigma: own((services, person) => ownConnection(services, person, 'figma')),
  connectFigma: own((services, person) => connectOwn(services, person, 'figma')),
  checkFigma: own(checkOwnFigma),
  disconnectFigma: own(async ({ database }, person) => {
    await disconnectOwn(database, person, 'figma');
    return {};
  }),

  personalContentsquare: own((services, person) => ownConnection(services, person, 'hotjar')),
  connectContentsquare: own((services, person) => connectOwn(services, person, 'hotjar')),
  cancelContentsquare: own(async ({ database }, person) => {
    await cancelOwn(database, person, 'hotjar');
    return {};
  }),
  disconnectContentsquare: own(async ({ database }, person) => {
    await disconnectOwn(database, person, 'hotjar');
    return {};
  }),
  contentsquareTools: own(contentsquareTools),
  readContentsquare: inWorkspace('belong', ({ access, user, body, ...services }) =>
    readContentsquare(services, { userId: user.id, access }, body),
  ),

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
  websitesOfAccount: inWorkspace('connect', ({ database, access, parts }) =>
    websitesOfAccount(database, access, parts.account),
  ),
  disconnect: inWorkspace('connect', async ({ database, parts, body }) => {
    await disconnectAccount(database, parts.org, {
      accountId: parts.account,
      revision: body.revision,
    });
    return {};
  }),

  ofWebsite: inWorkspace('see', ({ parts, access, ...services }) =>
    websiteConnectors(services, access, parts.site),
  ),
  resources: inWorkspace('see', async ({ access, parts, ...services }) =>
    resourcesOf(services, await accountToChooseFrom(services.database, access, parts)),
  ),
  refreshResources: inWorkspace('see', async ({ access, parts, ...services }) =>
    refreshResources(services, await accountToChooseFrom(services.database, access, parts)),
  ),
  saveSettings: inWorkspace('see', ({ access, user, parts, body, ...services }) =>
    saveConnectorSettings(services, access, {
      siteId: parts.site,
      provider: parts.provider,
      userId: user.id,
      change: body,
    }),
  ),

  references: inWorkspace('see', ({ access, parts, ...services }) =>
    referencePage(services, access, { siteId: parts.site }),
  ),
  referencesAfter: inWorkspace('see', ({ access, parts, ...services }) =>
    referencePage(services, access, { siteId: parts.site, after: parts.reference }),
  ),
  addReference: inWorkspace('see', ({ access, parts, body, ...services }) =>
    addReference(services, access, { siteId: parts.site, link: body.link }),
  ),
  saveReferenceNotes: inWorkspace('see', ({ database, access, user, parts, body }) =>
    saveReferenceNotes(database, access, {
      siteId: parts.site,
      id: parts.reference,
      userId: user.id,
      change: body,
    }),
  ),
  removeReference: inWorkspace('see', async ({ database, access, parts }) => {
    await removeReference(database, access, { siteId: parts.site, id: parts.reference });
    return {};
  }),
};
