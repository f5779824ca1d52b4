import { z } from 'zod';
import {
  actionRequests,
  type DeliveryMode,
  deliveryMode,
  editsWorkspace,
  gitHubRequests,
  reading,
  websiteSourceRequests,
  workspaceRequests,
} from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';
import { CloneRefusal } from './problems.ts';

/** What the cloud says of a website at this moment, as far as a clone depends on it. */
export interface CloneSource {
  /** Changes with the website's address, server or access, and where it becomes a staging website. */
  binding: string;
  environment: z.output<typeof environment>;
  problem: 'hosting-access' | null;
  website: { id: string; name: string; url: string; kind: string; platform: string | null };
  hosting: { id: string; name: string; provider: string };
  repository: { fullName: string; branch: string | null } | null;
  github: { connected: boolean; login: string | null };
  workflow: {
    mode: DeliveryMode;
    revision: number;
    stagingSiteId: string | null;
    /** Its address. */
    staging: string | null;
  };
  role: string;
}

const environment = z.enum(['unclassified', 'production', 'staging']).catch('unclassified');
const text = z.string().nullish();
const revision = z.number().nullish();
const workspace = reading(
  workspaceRequests.snapshot,
  z.object({
    shared: z.boolean().nullish(),
    role: text,
    sites: z.array(
      z.object({
        id: z.string(),
        name: text,
        url: text,
        status: text,
        hosting_id: text,
        kind: text,
        platform: text,
      }),
    ),
    hosting: z.array(z.object({ id: z.string(), name: text, provider: text })),
    site_environments: z.array(
      z.object({ site_id: z.string(), environment: text, revision, server_id: text }),
    ),
    website_grants: z.array(
      z.object({ site_id: z.string(), state: text, revision, enforcement: text, server_id: text }),
    ),
  }),
);
const settings = reading(
  actionRequests.list,
  z.object({
    settings: z.array(
      z.object({
        site_id: z.string(),
        delivery: z.object({ mode: deliveryMode, stagingSiteId: text }).nullish(),
        delivery_revision: revision,
      }),
    ),
  }),
);

/** Whether a clone that was begun with this binding shows the website as it is connected now. */
export const isOf = (
  { binding }: { binding: string },
  source: Pick<CloneSource, 'binding'>,
): boolean => binding === source.binding;

export async function describeCloneSource(
  api: CloudCall,
  actorId: string,
  orgId: string,
  siteId: string,
): Promise<CloneSource> {
  const place = { org: orgId, site: siteId };
  const snapshot = await ask(api, workspace, { org: orgId });
  const site = snapshot.sites.find(({ id }) => id === siteId);
  const hosting = snapshot.hosting.find(({ id }) => id === site?.hosting_id);
  if (!site?.url || !site.name || !hosting) throw new CloneRefusal('hosting-access');
  const ofSite = ({ site_id }: { site_id: string }) => site_id === siteId;
  const kept = snapshot.site_environments.find(ofSite);
  const grant = snapshot.website_grants.find(ofSite);
  const [source, work, github] = await Promise.all([
    ask(api, websiteSourceRequests.binding, place),
    ask(api, settings, { org: orgId, query: { only: 'settings', siteId } }),
    ask(api, gitHubRequests.connection, { org: orgId }).catch(() => undefined),
  ]);
  const setting = work.settings.find(ofSite);
  const staging = snapshot.sites.find(({ id }) => id === setting?.delivery?.stagingSiteId);
  const isUsable = !grant || grant.state === 'active' || grant.state === 'rotating';
  const mayClone = editsWorkspace(snapshot) && site.status === 'verified';
  const kind = environment.parse(kept?.environment);
  // Whoever chooses a workflow marks the website as live, which changes nothing about it.
  const mark = kind === 'staging' ? 'staging' : 'production';
  const connectedAs = {
    actorId,
    orgId,
    siteId,
    url: site.url,
    hostingId: hosting.id,
    environment: mark,
    serverId: kept?.server_id ?? grant?.server_id ?? null,
    grantRevision: grant?.revision ?? null,
    enforcement: grant?.enforcement ?? null,
  };
  return {
    binding: hashOf(JSON.stringify(connectedAs)),
    environment: kind,
    problem: mayClone && isUsable ? null : 'hosting-access',
    website: {
      id: site.id,
      name: site.name,
      url: site.url,
      kind: site.kind || 'wordpress',
      platform: site.platform || null,
    },
    hosting: {
      id: hosting.id,
      name: hosting.name || 'Hosting',
      provider: hosting.provider || 'unknown',
    },
    repository: source.repository
      ? { fullName: source.repository, branch: source.branch || null }
      : null,
    github: { connected: github?.connected === true, login: github?.login || null },
    workflow: {
      mode: setting?.delivery?.mode || 'production',
      revision: setting?.delivery_revision ?? 0,
      stagingSiteId: staging?.id ?? null,
      staging: staging?.url ?? null,
    },
    role: snapshot.role ?? '',
  };
}
