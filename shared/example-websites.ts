interface ExampleWebsite {
  name: string;
  host: string;
  hosting: 'Studio server' | 'Client SiteGround';
  wordpress: string;
  studied?: true;
  /** The host name of the website that this one is the staging copy of. */
  stagingOf?: string;
}

/** The websites of the example workspace. The example server has a folder for each. */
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
];

/** Where a website's files lie in the home of its server's account. */
export const exampleSitePath = (home: string, host: string) => `${home}/${host}/public_html`;
