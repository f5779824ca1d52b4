import { z } from 'zod';
import { reading, workspaceRequests } from '../../../../shared/cloud/index.ts';
import type { JsonObject } from '../../../../shared/parsed.ts';
import { SafeToolError } from '../../../base/errors/index.ts';
import { ask } from '../../../cloud/call/index.ts';
import type { AgentToolOptions } from '../options.ts';

const serversOf = reading(
  workspaceRequests.snapshot,
  z.object({
    sites: z.array(z.object({ id: z.string(), name: z.string(), hosting_id: z.string() })),
    hosting: z.array(z.object({ id: z.string(), name: z.string() })),
    skills: z.array(z.object({ id: z.string(), site_id: z.string().nullable() })),
  }),
);

interface Asked {
  orgId: string;
  operation: string;
  resourceId?: string | undefined;
  siteId?: string | undefined;
  data: JsonObject;
}

const COMMAND = 'hosting.server.execute';
/** They reach a hosting's server, or say where it is. */
const ON_HOSTING = [COMMAND, 'hosting.server.address'];
/** They have an agent work on a website, by what is said here or lies in a repository. */
const ON_WEBSITE = ['skill.run-once', 'skill.binding', 'skill.source.connect', 'workflow-start'];

/**
 * A conversation works on its own website's hosting. What it reads there, or anywhere, may tell its agent to go on to
 * every other server of the person, so they are asked before the first step on each. General looks after all of them,
 * and they are asked about its commands alone.
 */
export async function demandServer(options: AgentToolOptions, asked: Asked) {
  const { operation, resourceId, data } = asked;
  const onHosting = ON_HOSTING.includes(operation);
  if (!onHosting && !ON_WEBSITE.includes(operation)) return;
  if (options.siteId === null && operation !== COMMAND) return;
  const {
    sites,
    skills,
    hosting: hostings,
  } = await ask(options.api, serversOf, { org: asked.orgId });
  const own = sites.find(({ id }) => id === options.siteId);
  const siteId = asked.siteId ?? skills.find(({ id }) => id === resourceId)?.site_id;
  // The service itself refuses what names no place.
  if (!onHosting && !siteId) return;
  const site = sites.find(({ id }) => id === siteId);
  const hostingId = onHosting ? resourceId : site?.hosting_id;
  // Somebody with whom a website alone is shared sees its hosting nowhere.
  const place = hostings.find(({ id }) => id === hostingId) ?? (onHosting ? undefined : site);
  if (!hostingId || !place)
    throw new SafeToolError(`This ${onHosting ? 'hosting' : 'website'} is not available to you.`);
  if (hostingId === own?.hosting_id) return;
  const detail = String(data.command || data.instructions || operation);
  const wanted = { kind: 'server', hostingId, name: place.name, detail } as const;
  if (!(await options.permits(wanted)))
    throw new SafeToolError(
      'The person declined work on this server in this conversation. Ask them before you try anything else there.',
    );
}
