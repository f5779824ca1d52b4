import { join } from 'node:path';

/** Where the browser bridge keeps what it needs, in the person's home folder. */
export const bridgeRoot = (home: string, packaged: boolean) =>
  join(
    home,
    'Library/Application Support',
    packaged ? 'Brightfen Browser Bridge' : 'Brightfen Browser Bridge Dev',
  );

export const chromeFolder = (home: string) =>
  join(home, 'Library/Application Support/Google/Chrome');
