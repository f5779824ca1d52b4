import type { LabelKey } from './texts/index.ts';

/** What sets one hosting provider apart from the others. What only one of them has stands in files of its own. */
interface HostingProviderRow {
  /** The brand beside a hosting. */
  name: string;
  /** People choose the provider that gives the family its name. The service tells the others by the account. */
  family: string;
  /**
   * - `token`: the person signs in, and the app takes a token from the pages of their account.
   * - `browser`: the app finds its way through the account with the person's AI.
   * - `conversation`: the agent of a conversation finds its own.
   * - `by-hand`: the person tells where the server is.
   *
   * The first three need the browser extension.
   */
  connects: 'token' | 'browser' | 'conversation' | 'by-hand';
  /**
   * - `account`: the provider's interface, which the token opens.
   * - `browser`: the pages of the account. What was found there is connected there, too, one website at a time.
   * - `exploration`: the person's AI, which looks at the server.
   * - `person`: nobody else. Websites are added by their address.
   */
  listsWebsites: 'account' | 'browser' | 'exploration' | 'person';
  /** What a person sees its connection go through. A run tells where it stands by the place in this list. */
  steps: readonly LabelKey[];
}

const goDaddy = {
  name: 'GoDaddy',
  family: 'godaddy',
  connects: 'conversation',
  listsWebsites: 'person',
  steps: [
    'connections.stepSignInGoDaddy',
    'connections.stepFindWebsite',
    'connections.stepSecureAccess',
    'connections.stepVerifyWordPress',
  ],
} as const;

/** In the order in which they are offered. */
export const hostingProviders = {
  siteground: {
    name: 'SiteGround',
    family: 'siteground',
    connects: 'browser',
    listsWebsites: 'browser',
    steps: [
      'connections.stepSignInSiteGround',
      'connections.stepDiscoverWebsites',
      'connections.stepCheckCollaborations',
      'connections.stepSaveInventory',
      'connections.stepChooseServer',
      'connections.stepInstallKey',
      'connections.stepTestServer',
    ],
  },
  godaddy: goDaddy,
  'godaddy-managed': goDaddy,
  'godaddy-cpanel': goDaddy,
  'adm-tools': {
    name: 'ADM Tools',
    family: 'adm-tools',
    connects: 'token',
    listsWebsites: 'account',
    steps: [],
  },
  cloudways: {
    name: 'Cloudways',
    family: 'cloudways',
    connects: 'token',
    listsWebsites: 'exploration',
    steps: [
      'connections.stepCloudwaysAuthorization',
      'connections.stepWordPressApplication',
      'connections.stepSshWordPress',
    ],
  },
  hetzner: {
    name: 'Hetzner VPS',
    family: 'hetzner',
    connects: 'by-hand',
    listsWebsites: 'exploration',
    steps: [],
  },
  manual: {
    name: 'Other hosting / advanced',
    family: 'manual',
    connects: 'by-hand',
    listsWebsites: 'exploration',
    steps: [],
  },
} as const satisfies Record<string, HostingProviderRow>;

type Rows = typeof hostingProviders;
export type HostingProvider = keyof Rows;
export type HostingFamily = Rows[HostingProvider]['family'];
/** The families that are connected in one of these ways. */
export type FamilyConnectedBy<Way extends HostingProviderRow['connects']> = Extract<
  Rows[HostingProvider],
  { connects: Way }
>['family'];

export const hostingProviderIds = Object.keys(hostingProviders) as HostingProvider[];

/** Those that people choose from. */
export const offeredProviders = hostingProviderIds.filter(
  (provider) => hostingProviders[provider].family === provider,
);

/** An app that is older than the service may not know a provider yet. It sees a server like any other. */
export const providerOf = (provider: HostingProvider): Rows[HostingProvider] =>
  hostingProviders[provider] ?? hostingProviders.manual;
