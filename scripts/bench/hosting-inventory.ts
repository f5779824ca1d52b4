/*
 * Times the making of a hosting's inventory in memory, with 1,000 websites and with 100, and gives
 * the ratio. No cloud or window takes part.
 */
import { hostingInventory } from '../../renderer/hostings/inventory.ts';
import type { Hosting, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { ratioOf } from '../measuring.ts';

const RUNS = 100;

/** The list of a hosting's websites is made anew whenever the window draws it. */
export async function measure() {
  // With ten times the websites, work that grows in step gives about 10, and work that compares
  // each with each about 100. The limit lets the first pass and stops the second.
  return [
    {
      name: 'the inventory of a hosting with 1,000 websites found and added, to one with 100',
      ratio: await ratioOf(drawing(1000), drawing(100), RUNS),
      limit: 15,
    },
  ];
}

/**
 * The workspace is made once, outside the time, and each run gets the same objects.
 */
function drawing(count: number) {
  const [hosting, data] = workspaceWith(count);
  return () => {
    const start = performance.now();
    hostingInventory(hosting, data);
    return performance.now() - start;
  };
}

function workspaceWith(count: number) {
  const numbers = Array.from({ length: count }, (_, number) => number);
  const hosting = {
    id: 'h',
    name: 'Server',
    provider: 'manual',
    status: 'verified',
    connection: {
      ssh: { fingerprint: 'x', verifiedAt: 'now' },
      customDiscovery: {
        current: { sourceRevision: 'r' },
        lastSuccess: {
          sourceRevision: 'r',
          websites: numbers.map((number) => ({
            id: `c${number}`,
            serverId: 'h',
            hostname: `site-${number}.example`,
            url: `https://site-${number}.example`,
            aliases: [`site-${number}.example`],
            sitePath: `/srv/${number}`,
          })),
        },
      },
    },
  } as unknown as Hosting;
  // Website 7 has the address and path of found website 7, so each one found also has its added
  // one.
  const sites = numbers.map((number) => ({
    id: `s${number}`,
    hosting_id: 'h',
    name: `Website ${number}`,
    url: `https://site-${number}.example`,
    connection: { sitePath: `/srv/${number}` },
  }));
  const data = { sites, hosting_servers: [], site_environments: [] };
  // The casts hide absent fields from the type checker: if the inventory comes to read another
  // one, it has to be added here.
  return [hosting, data as unknown as WorkspaceSnapshot] as const;
}
