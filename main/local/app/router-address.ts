import { isIP } from 'node:net';

/** Whether the Local app's router can serve a website under this name. */
export const isLocalRouterHostname = (name: string): boolean =>
  name.length <= 253 &&
  !isIP(name) &&
  name.split('.').every((label) => /^(?!-)[a-z0-9-]{1,63}(?<!-)$/i.test(label));

/** Whether an address is that of a website behind the Local app's router. */
export const isLocalRouterUrl = (url: URL): boolean =>
  isLocalRouterHostname(url.hostname) && url.href === `http://${url.hostname}/`;
