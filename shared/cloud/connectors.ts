/*
 * Describes the accounts at outside services that a person or a workspace connects, and what a
 * website uses of them. A workspace account comes from a sign-in attempt; a website is then bound
 * to an account and one of its resources, or keeps a list of Figma references. The schemas check
 * what the requests at the end send and answer, and the exported types are derived from them.
 * Accounts, bindings and references carry a revision, which a change to one of them sends along.
 */
import { z } from 'zod';
import { id, request, separate, time } from './request.ts';
import { writtenNotes } from './written.ts';

/** "reconnect": the outside service has ended its access, and a person has to sign in there again. */
const accountStatus = z.enum(['connected', 'reconnect']);

const connectorAccount = z.object({
  id,
  label: z.string(),
  status: accountStatus,
  connectedAt: time,
  revision: z.int(),
});
export type ConnectorAccount = z.output<typeof connectorAccount>;

const accountCatalogue = z.object({
  canManage: z.boolean(),
  connectors: separate(
    z.array(
      z.object({
        provider: z.string(),
        /** Accounts can be connected now. */
        available: z.boolean(),
        accounts: z.array(connectorAccount),
      }),
    ),
  ),
});
export type WorkspaceAccountCatalogue = z.output<typeof accountCatalogue>;

/**
 * The schema does not tie code or account to a status: "failed" without a code parses as well, so
 * a reader has to cope with either one missing.
 */
const authorizationAttempt = z.object({
  status: z.enum(['pending', 'connected', 'expired', 'cancelled', 'failed']),
  code: z.enum(['different_account', 'account_changed', 'manager_required']).optional(),
  account: z.object({ label: z.string() }).optional(),
});
export type AuthorizationAttempt = z.output<typeof authorizationAttempt>;

const personalConnectionStatus = z.object({
  provider: z.enum(['figma', 'hotjar']),
  status: z.enum(['connected', 'disconnected', 'reconnect', 'unavailable']),
  account: z.string().optional(),
  checkedAt: time.optional(),
});
export type PersonalConnectionStatus = z.output<typeof personalConnectionStatus>;

/** Where a person signs in to an outside service. */
const signInPage = z.object({ url: z.url() });

/**
 * Nothing here ties state to the nullable fields. "configured" with a null resourceId would parse,
 * so a reader that needs the resource has to look at the field itself.
 */
const connectorBinding = z.object({
  state: z.enum(['configured', 'needs-resource', 'detached']),
  accountId: z.string().nullable(),
  accountLabel: z.string().nullable(),
  resourceId: z.string().nullable(),
  resourceName: z.string().nullable(),
  notes: z.string(),
  revision: z.int().nonnegative(),
  attention: z.enum(['account', 'resource']).nullable(),
});

/**
 * The provider also fills {provider} in the addresses below. Its pattern takes 1 to 40 lowercase
 * letters and digits, begins with a letter, and lets single hyphens stand only between parts:
 * "a-b2" passes, "2a", "a--b" and "a-" fail.
 */
const siteConnectorEntry = z.object({
  provider: z.string().regex(/^(?=.{1,40}$)[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/),
  settings: z.enum(['single-resource', 'references']),
  binding: connectorBinding.nullable(),
  accounts: z.array(z.object({ id: z.string(), label: z.string(), status: accountStatus })),
  suggestedAccountId: z.string().optional(),
});
export type SiteConnectorEntry = z.output<typeof siteConnectorEntry>;

const verification = z.enum(['unverified', 'verified', 'unavailable']);

/**
 * Strict about the link: a design address with node-id as its only parameter, so "?node-id=12-34"
 * passes and "?node-id=12-34&t=1" fails. The same node is "12:34" in nodeId. One reference that
 * breaks a rule here costs the view its whole figmaReferences block, not just that entry.
 */
const rememberedReference = z.object({
  url: z
    .string()
    .max(512)
    .regex(/^https:\/\/www\.figma\.com\/design\/[A-Za-z0-9]+(?:\?node-id=[0-9]+-[0-9]+)?$/),
  nodeId: z
    .string()
    .regex(/^[0-9]{1,20}:[0-9]{1,20}$/)
    .nullable(),
  title: z.string().max(300).nullable(),
  notes: z.string().max(601),
  notesInDocument: z.boolean(),
  verification,
});

/** How a website's connectors stand. Read before every reply: one bad entry would hide them all from the agent. */
export const siteConnectorsView = z.object({
  canEdit: z.boolean(),
  disabled: z.boolean(),
  connectors: separate(z.array(siteConnectorEntry).max(50)),
  // A damaged block is dropped, and the rest still counts.
  figmaReferences: z
    .object({
      total: z.int().nonnegative(),
      more: z.boolean(),
      references: z.array(rememberedReference).max(200),
    })
    .optional()
    .catch(undefined),
});
/**
 * When figmaReferences is undefined, the block was either not sent or damaged, and the two look
 * alike. Neither means that the website has no references; that would be a total of 0.
 */
export type SiteConnectorsView = z.output<typeof siteConnectorsView>;

const figmaReference = z.object({
  id,
  url: z.string(),
  fileKey: z.string(),
  /** Null for a whole file. */
  nodeId: z.string().nullable(),
  title: z.string().nullable(),
  notes: z.string(),
  /** The website's documents speak of it, too. */
  notesInDocument: z.boolean(),
  verification,
  verifiedAt: time.nullable(),
  source: z.enum(['chat', 'added', 'document']),
  firstSeenAt: time,
  revision: z.int(),
});
export type FigmaReference = z.output<typeof figmaReference>;

/**
 * To read the whole list, begin with `references` and pass each `next` as {reference} to
 * `referencesAfter`, until it is null.
 */
const referencePage = z.object({
  items: z.array(figmaReference),
  /** The next page follows this one. */
  next: id.nullable(),
  total: z.int(),
  canEdit: z.boolean(),
  disabled: z.boolean(),
  /** The last message with Figma links, which may have held more than are kept. */
  capture: z.object({ found: z.int(), kept: z.int(), at: time }).optional(),
});
export type FigmaReferencePage = z.output<typeof referencePage>;

/**
 * The revision is that of the reference as the caller last read it. The save answers with the
 * whole reference, from which the next change can take its revision.
 */
const referenceNotes = z.object({
  revision: z.int(),
  requestId: id,
  notes: writtenNotes,
});
export type FigmaReferenceNotes = z.input<typeof referenceNotes>;

const connectorResource = z.object({
  id: z.string(),
  name: z.string(),
  detail: z.record(z.string(), z.string()).nullish(),
});
export type ConnectorResource = z.output<typeof connectorResource>;

/** What an account offers a website to choose from. */
const connectorResourceList = z.object({
  accountId: z.string(),
  items: z.array(connectorResource).max(5000),
  fetchedAt: time.nullable(),
  complete: z.boolean(),
  refreshing: z.boolean(),
  error: z.string().nullable(),
});
/**
 * Items can come together with an error, with refreshing set or with complete false, so a filled
 * list is not yet a current or a whole one.
 */
export type ConnectorResourceList = z.output<typeof connectorResourceList>;

/**
 * Holds all the settings, not a difference: accountId and resourceId must be sent even when they
 * are null, since leaving one out fails. Only detach may be missing, and then counts as false.
 */
const settingsChange = z.object({
  revision: z.int().nonnegative(),
  requestId: id,
  accountId: id.nullable(),
  resourceId: z.string().max(2048).nullable(),
  notes: writtenNotes,
  detach: z.boolean().default(false),
});
/**
 * Taken from the input side, so that a caller may leave out detach. The output type would demand
 * it, because the default has been filled in by then.
 */
export type ConnectorSettingsChange = z.input<typeof settingsChange>;

const WORKSPACE = '/api/workspaces/{org}';
/**
 * Without `as const` a template like this has the plain type string, and the names of its
 * placeholders, such as {org}, would be lost to the type checker.
 */
const OWN_FIGMA = `${WORKSPACE}/connectors/figma` as const;
/**
 * The address says "hotjar", as does the provider in personalConnectionStatus, while the names in
 * this code say Contentsquare.
 */
const OWN_CONTENTSQUARE = `${WORKSPACE}/connectors/hotjar` as const;
const WEBSITE = `${WORKSPACE}/sites/{site}/connectors` as const;
const REFERENCES = `${WEBSITE}/figma/references` as const;
const RESOURCES = `${WEBSITE}/{provider}/accounts/{account}/resources` as const;

/**
 * The two kinds of sign-in are followed differently. `signIn` answers an attemptId, which goes
 * into {attempt} to ask how it went or to cancel it. `connectFigma` and `connectContentsquare`
 * answer only a page to open, so their outcome shows in the status that `personalFigma` and
 * `personalContentsquare` read. `disconnect` needs the revision from the account catalogue.
 * `refreshResources` answers in the same form as `resources`, so its answer can take the place of
 * the older list.
 */
export const connectorRequests = {
  personalFigma: request('GET', OWN_FIGMA, { answer: personalConnectionStatus }),
  connectFigma: request('POST', `${OWN_FIGMA}/connect`, { answer: signInPage }),
  checkFigma: request('POST', `${OWN_FIGMA}/check`, { answer: personalConnectionStatus }),
  disconnectFigma: request('DELETE', OWN_FIGMA),

  personalContentsquare: request('GET', OWN_CONTENTSQUARE, { answer: personalConnectionStatus }),
  connectContentsquare: request('POST', `${OWN_CONTENTSQUARE}/connect`, { answer: signInPage }),
  cancelContentsquare: request('POST', `${OWN_CONTENTSQUARE}/cancel`),
  disconnectContentsquare: request('DELETE', OWN_CONTENTSQUARE),
  contentsquareTools: request('GET', `${OWN_CONTENTSQUARE}/tools`, {
    answer: z.object({ tools: z.array(z.looseObject({ name: z.string() })) }),
  }),
  readContentsquare: request('POST', `${OWN_CONTENTSQUARE}/read`, {
    body: z.object({ tool: z.string().max(100), arguments: z.record(z.string(), z.unknown()) }),
    answer: z.looseObject({}),
  }),

  accounts: request('GET', `${WORKSPACE}/connectors`, { answer: accountCatalogue }),
  signIn: request('POST', `${WORKSPACE}/connectors/{provider}/authorizations`, {
    body: z.object({ accountId: id.optional() }),
    answer: z.object({ attemptId: id, url: z.url() }),
  }),
  attempt: request('GET', `${WORKSPACE}/connectors/authorizations/{attempt}`, {
    answer: authorizationAttempt,
  }),
  cancelSignIn: request('DELETE', `${WORKSPACE}/connectors/authorizations/{attempt}`),
  websitesOfAccount: request('GET', `${WORKSPACE}/connector-accounts/{account}/websites`, {
    answer: z.object({
      websites: z.array(z.object({ id, name: z.string() })),
      /** How many more use it that the person can't see. */
      others: z.int(),
    }),
  }),
  disconnect: request('POST', `${WORKSPACE}/connector-accounts/{account}/disconnect`, {
    body: z.object({ revision: z.int() }),
  }),

  ofWebsite: request('GET', WEBSITE, { answer: siteConnectorsView }),
  resources: request('GET', RESOURCES, { answer: connectorResourceList }),
  refreshResources: request('POST', `${RESOURCES}/refresh`, { answer: connectorResourceList }),
  saveSettings: request('POST', `${WEBSITE}/{provider}/settings`, {
    body: settingsChange,
    answer: siteConnectorEntry,
  }),

  references: request('GET', REFERENCES, { answer: referencePage }),
  referencesAfter: request('GET', `${REFERENCES}/after/{reference}`, { answer: referencePage }),
  addReference: request('POST', REFERENCES, {
    body: z.object({ link: z.string().max(2048, 'This link is too long.') }),
    answer: z.object({ result: z.enum(['added', 'restored', 'existing']) }),
  }),
  saveReferenceNotes: request('POST', `${REFERENCES}/{reference}/notes`, {
    body: referenceNotes,
    answer: figmaReference,
  }),
  removeReference: request('DELETE', `${REFERENCES}/{reference}`),
};
