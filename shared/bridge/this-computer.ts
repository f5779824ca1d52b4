/** What the app can do on the computer that it runs on. The window offers nothing else there. */
export interface ThisComputer {
  system: 'macos' | 'windows' | 'linux';
  /** Our extension can be in the person's browser, and connect hostings there. */
  hasExtension: boolean;
  /** Copies of websites can be kept, proven and run. */
  keepsCopies: boolean;
  hasTerminals: boolean;
  runsAi: boolean;
  /** An AI tool can be kept from what the person has set up for it themselves. */
  isolatesAi: boolean;
}
