import { z } from 'zod';
import { chat } from './chats.ts';
import { hosting } from './hostings.ts';
import { id, separate, time } from './request.ts';
import { workspaceRole } from './roles.ts';
import { website } from './websites.ts';

const revision = z.int32().min(0);

/** All that a person may see of a workspace, in the order in which it is shown. */
export const workspaceSnapshot = z.object({
  role: workspaceRole,
  /** Seen only through websites or hostings that are shared with the person. */
  shared: z.boolean(),
  sites: separate(z.array(website)),
  hosting: separate(z.array(hosting)),
  hosting_servers: z.array(
    z.object({
      id,
      hosting_id: id,
      name: z.string(),
      status: z.string(),
      verified_at: time.nullable(),
      url: z.string().nullable(),
      provider_account_id: z.string().nullable(),
      /** The hosting's built-in server. */
      legacy: z.boolean(),
    }),
  ),
  /** The workspace has websites, and the person may see none of them yet. */
  awaits_access: z.boolean().optional(),
  site_environments: z.array(
    z.object({
      site_id: id,
      hosting_id: id,
      server_id: id,
      environment: z.enum(['unclassified', 'production', 'staging']),
      revision,
      site_path: z.string().nullable(),
      /** What agents and skills find there is carried out on the live website without a word. */
      runs_live: z.boolean().optional(),
      /** What people order there is, too: no staging website comes before it. */
      orders_live: z.boolean().optional(),
    }),
  ),
  /** A website without a row stands on its own verification. */
  website_grants: z.array(
    z.object({
      site_id: id,
      state: z.enum(['active', 'rotating', 'revocation-pending', 'revoked']),
      enforcement: z.string(),
      revision,
      server_id: id.nullable(),
    }),
  ),
  website_keys: z.array(
    z.object({
      site_id: id,
      /** "verified", "checking", "not-isolated", "none" where that keeps the reader out, or a word for a failure. */
      state: z.string(),
      reaches: z.string().optional(),
      reason: z.string().optional(),
      checked_at: time.optional(),
      /** The reader has this website alone, and nothing runs on its server for them until the key works. */
      keepsOut: z.boolean().optional(),
    }),
  ),
  /** Providers whose hostings offer a key for a single website. */
  website_key_providers: z.array(z.string()),
  /** The person's own. */
  chats: z.array(chat),
  members: separate(
    z.array(
      z.object({
        user_id: z.string(),
        email: z.string(),
        role: workspaceRole,
        /** Nobody has opened a website to them yet. */
        awaits_access: z.boolean().optional(),
      }),
    ),
  ),
  invites: separate(
    z.array(
      z.object({
        id,
        email: z.string(),
        role: workspaceRole,
        expires_at: time,
        /** "sent", "failed", "pending", or another word while the service sends no mail. */
        delivery: z.string(),
      }),
    ),
  ),
  skills: z.array(
    z.object({
      id,
      name: z.string(),
      version: z.number().int(),
      active: z.boolean(),
      kind: z.enum(['review', 'execution']),
      site_id: id.nullable(),
      description: z.string(),
    }),
  ),
  skill_catalog: separate(
    z.array(
      z.object({
        key: z.string(),
        name: z.string(),
        version: z.string(),
        kind: z.enum(['review', 'execution']),
        category: z.string(),
        description: z.string(),
      }),
    ),
  ),
  site_skills: z.array(
    z.object({
      site_id: id,
      skill_id: id,
      enabled: z.boolean(),
      revision,
      skill_version: z.number().int(),
    }),
  ),
  schedules: z.array(
    z.object({
      id,
      name: z.string(),
      skill_id: id.nullable(),
      site_id: id.nullable(),
      status: z.string(),
      cadence: z.string(),
      timezone: z.string(),
      next_due: time.nullable(),
    }),
  ),
  schedule_sites: z.array(z.object({ schedule_id: id, site_id: id })),
  /** Websites handed over to the person, whose repository they still have to reach. */
  handoff_sites: z.array(
    z.object({
      siteId: id,
      connectionReady: z.boolean(),
      repository: z.string(),
      state: z.string(),
    }),
  ),
  /** Only in a workspace that was prepared for a client. */
  client_onboarding: z
    .object({
      unclaimed: z.boolean(),
      reviewed: z.boolean(),
      invited: z.boolean(),
      ownerEmail: z.string(),
      supportUntil: time.optional(),
      activity: z.array(
        z.object({ id, created_at: time, action: z.string(), target_id: z.string().nullable() }),
      ),
    })
    .optional(),
});
export type WorkspaceSnapshot = z.infer<typeof workspaceSnapshot>;
