/** The hostings of the example workspace. Each is a server of its own, by the name of its host. */
export const EXAMPLE_HOSTINGS = [
  { name: 'Studio server', provider: 'manual', hostname: 'server1.studio.example' },
  { name: 'Client SiteGround', provider: 'siteground', hostname: 'gb12.hosting.example' },
  // Its account holds one website alone, which may therefore have a login of its own.
  { name: 'Orchard VPS', provider: 'hetzner', hostname: 'vps.orchardlane.example' },
] as const;

/** A host that nobody has connected yet; it takes a password and no key. */
export const PASSWORD_HOST = 'cheap.hosting.example';

interface ExampleWebsite {
  name: string;
  host: string;
  hosting: (typeof EXAMPLE_HOSTINGS)[number]['name'];
  wordpress: string;
  studied?: true;
  /** The host name of the website that this one is the staging copy of. */
  stagingOf?: string;
  /** In the folder of its host; most lie in "public_html". */
  folder?: string;
}

/** The websites of the example workspace. */
export const EXAMPLE_WEBSITES: readonly ExampleWebsite[] = [
  {
    name: 'Harbor Bakery',
    host: 'harborbakery.example',
    hosting: 'Studio server',
    wordpress: '6.9.1',
    studied: true,
  },
  {
    name: 'North Trail Outfitters',
    host: 'northtrail.example',
    hosting: 'Studio server',
    wordpress: '6.8.3',
  },
  {
    name: 'Pinewood Dental',
    host: 'pinewooddental.example',
    hosting: 'Client SiteGround',
    wordpress: '6.9.1',
    studied: true,
  },
  {
    name: 'Pinewood Dental staging',
    host: 'staging.pinewooddental.example',
    hosting: 'Client SiteGround',
    wordpress: '6.9.1',
    stagingOf: 'pinewooddental.example',
  },
  {
    name: 'Orchard Lane',
    host: 'orchardlane.example',
    hosting: 'Orchard VPS',
    wordpress: '6.9.1',
  },
  {
    name: 'Bakery staging',
    host: 'staging.harborbakery.example',
    hosting: 'Studio server',
    wordpress: '6.9.1',
    stagingOf: 'harborbakery.example',
  },
];

/** On the first server, too, but no workspace knows of them yet. */
const UNKNOWN_WEBSITES: readonly ExampleWebsite[] = [
  {
    name: 'Lantern Books',
    host: 'lanternbooks.example',
    hosting: 'Studio server',
    wordpress: '6.9.1',
  },
  {
    name: 'Quiet Garden',
    host: 'quietgarden.example',
    hosting: 'Studio server',
    wordpress: '6.8.3',
    folder: `it's "new"; not old`,
  },
];

/** All that the example servers have a folder for. */
export const SERVED_WEBSITES = [...EXAMPLE_WEBSITES, ...UNKNOWN_WEBSITES];

/** The one that is a real WordPress where that can be had. */
export const REAL_WEBSITE = 'harborbakery.example';

/** Where a website's files lie in the home of its server's account. */
export const exampleSitePath = (home: string, host: string) =>
  `${home}/${host}/${SERVED_WEBSITES.find((site) => site.host === host)?.folder ?? 'public_html'}`;
