import {
  type AuthorizationServer,
  type ClientAuth,
  ClientSecretBasic,
  ClientSecretPost,
} from 'oauth4webapi';
import { z } from 'zod';
import type { ConnectorResource } from '../../shared/cloud/index.ts';
import { CONTENTSQUARE, FIGMA, GOOGLE_ACCOUNTS } from '../../shared/outside-origins.ts';

/** By what an outside service knows ours. */
export interface OutsideClient {
  id: string;
  secret: string;
}
/** Without its client an outside service offers no connection. */
export type OutsideClients = Partial<Record<'figma' | 'google' | 'contentsquare', OutsideClient>>;

/** Reads an address in the name of an account, and answers its JSON. */
export type ReadOutside = (address: string) => Promise<unknown>;

interface OutsideService {
  client: keyof OutsideClients;
  /** How it wants our secret. */
  proof: (secret: string) => ClientAuth;
  server: AuthorizationServer;
  /** Where an access is renewed, when that is not where it was given. */
  renewal?: string;
  scope: string;
  parameters: Record<string, string>;
  /**
   * An address that every access opens, where the service says the same of an ended access and of a single thing that
   * is closed to the account.
   */
  openToAll?: string;
  /** Who has signed in, where the sign-in itself doesn't say it. */
  whoAmI?: (read: ReadOutside) => Promise<{ subject: string; label: string }>;
  /** What a website chooses one of; a service without it keeps references instead. */
  resources?: (read: ReadOutside) => AsyncIterable<ConnectorResource>;
}

const google = (scope: string): Omit<OutsideService, 'resources'> => ({
  client: 'google',
  proof: ClientSecretPost,
  server: {
    issuer: GOOGLE_ACCOUNTS,
    authorization_endpoint: `${GOOGLE_ACCOUNTS}/o/oauth2/v2/auth`,
    token_endpoint: 'https://oauth2.googleapis.com/token',
  },
  scope: `openid email https://www.googleapis.com/auth/${scope}`,
  // Google gives lasting access only when it is asked for, and the person is asked each time.
  parameters: { access_type: 'offline', prompt: 'select_account consent' },
});

const FIGMA_PERSON = 'https://api.figma.com/v1/me';

/** The services whose accounts a workspace shares, in the order in which a website shows them. */
export const SHARED_SERVICES: Readonly<Record<string, OutsideService>> = {
  figma: {
    client: 'figma',
    proof: ClientSecretBasic,
    server: {
      issuer: FIGMA,
      authorization_endpoint: `${FIGMA}/oauth`,
      token_endpoint: 'https://api.figma.com/v1/oauth/token',
    },
    renewal: 'https://api.figma.com/v1/oauth/refresh',
    scope: 'current_user:read file_content:read file_metadata:read',
    parameters: {},
    openToAll: FIGMA_PERSON,
    async whoAmI(read) {
      const { id, email } = figmaPerson.parse(await read(FIGMA_PERSON));
      return { subject: id, label: email };
    },
  },
  'google-analytics': { ...google('analytics.readonly'), resources: analyticsProperties },
  'google-search-console': { ...google('webmasters.readonly'), resources: searchProperties },
};

/** All of them. Each person connects their own Contentsquare. */
const OUTSIDE_SERVICES: Readonly<Record<string, OutsideService>> = {
  ...SHARED_SERVICES,
  hotjar: {
    client: 'contentsquare',
    proof: ClientSecretPost,
    server: {
      issuer: CONTENTSQUARE,
      authorization_endpoint: `${CONTENTSQUARE}/authorize`,
      token_endpoint: `${CONTENTSQUARE}/token`,
    },
    scope: 'openid email mcp',
    parameters: {},
  },
};

const figmaPerson = z.object({ id: z.string().min(1), email: z.string().min(1) });

const accountSummaries = z.object({
  accountSummaries: z
    .array(
      z.object({
        displayName: z.string().default(''),
        propertySummaries: z
          .array(z.object({ property: z.string(), displayName: z.string().default('') }))
          .default([]),
      }),
    )
    .default([]),
  nextPageToken: z.string().optional(),
});

async function* analyticsProperties(read: ReadOutside): AsyncIterable<ConnectorResource> {
  const address = new URL('https://analyticsadmin.googleapis.com/v1beta/accountSummaries');
  address.searchParams.set('pageSize', '200');
  for (;;) {
    const page = accountSummaries.parse(await read(address.href));
    for (const account of page.accountSummaries)
      for (const { property, displayName } of account.propertySummaries) {
        const id = property.replace(/^properties\//, '');
        yield { id, name: displayName || id, detail: { account: account.displayName } };
      }
    if (!page.nextPageToken) return;
    address.searchParams.set('pageToken', page.nextPageToken);
  }
}

const searchSites = z.object({
  siteEntry: z.array(z.object({ siteUrl: z.string(), permissionLevel: z.string() })).default([]),
});

async function* searchProperties(read: ReadOutside): AsyncIterable<ConnectorResource> {
  const { siteEntry } = searchSites.parse(
    await read('https://www.googleapis.com/webmasters/v3/sites'),
  );
  // Its figures are shown to nobody who has not proved that the website is theirs.
  for (const { siteUrl, permissionLevel } of siteEntry)
    if (permissionLevel !== 'siteUnverifiedUser')
      yield { id: siteUrl, name: siteUrl.replace(/^sc-domain:/, '') };
}

/** The service with what we sign in to it as; nothing while it cannot be connected. */
export function connectable(clients: OutsideClients, provider: string) {
  const outside = OUTSIDE_SERVICES[provider];
  const own = outside && clients[outside.client];
  return own && { ...outside, own: { client_id: own.id }, proof: outside.proof(own.secret) };
}
