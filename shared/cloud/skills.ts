import { z } from 'zod';
import { selection } from '../runs/index.ts';
import { chat } from './chats.ts';
import { id, request, time } from './request.ts';
import { scheduleObstacle, skillSchedule } from './schedules.ts';
import { websiteWishes } from './written.ts';

/** What a skill or agent can be set to, by name; the skill's own are its defaults. */
export const skillParameters = z.record(z.string(), z.json());
export type SkillParameters = z.infer<typeof skillParameters>;

const version = z.int32().positive();
const revision = z.int32().nonnegative();
export const SUGGESTED_CADENCES = ['daily', 'weekly', 'monthly'] as const;
const suggestedCadence = z.enum(SUGGESTED_CADENCES);
/** Texts by their paths beside "SKILL.md". */
const files = z.record(z.string(), z.string());

/** What one version of a skill says. */
const content = {
  version,
  instructions: z.string(),
  files,
  defaults: skillParameters,
  capabilities: z.array(z.string()),
  suggested_cadence: suggestedCadence.optional(),
};

export const workflowSkill = z.object({
  id,
  name: z.string(),
  description: z.string(),
  ...content,
  /** Offered for new attachments and schedules. */
  active: z.boolean(),
  /** The website whose own it is. */
  site_id: id.nullable(),
  catalog_key: z.string().nullable(),
  package_version: z.string().nullable(),
  author_id: z.string().nullable(),
});
export type WorkflowSkill = z.infer<typeof workflowSkill>;

const catalogSkill = z.object({
  key: z.string(),
  name: z.string(),
  description: z.string(),
  version: z.union([z.string(), z.number()]),
  category: z.string(),
  instructions: z.string(),
});
export type CatalogSkill = z.infer<typeof catalogSkill>;

const skillRelease = z.object({
  version,
  created_at: time,
  snapshot: z.object({ ...content, change_note: z.string() }),
});
export type SkillRelease = z.infer<typeof skillRelease>;

/** A website with its settings for a skill, which has none there while the revision is 0. */
const siteSkillBinding = z.object({
  id,
  name: z.string(),
  revision,
  skill_version: version.optional(),
  /** What its schedules run, where the skill has a folder on GitHub. */
  synced_version: version.optional(),
  enabled: z.boolean().optional(),
  parameters: skillParameters.optional(),
  extra_context: z.string().optional(),
  auto_accept: z.boolean().optional(),
  cadence: skillSchedule.shape.cadence.optional(),
  interval_hours: z.int().nullable().optional(),
  schedule_status: z.string().optional(),
  /** Why the schedule does not run. */
  schedule_error: z.string().nullable().optional(),
  obstacle: scheduleObstacle.nullable().optional(),
  next_due: time.nullable().optional(),
  timezone: z.string().optional(),
  selection: selection.nullable().optional(),
  /** What a run finds is carried out on the live website without a person's approval. */
  runs_live: z.boolean().optional(),
  /** A run there has not ended yet. */
  under_way: z.boolean().optional(),
  /** The person may not work on this website. */
  only_seen: z.boolean().optional(),
});
export type SiteSkillBinding = z.infer<typeof siteSkillBinding>;

const skillPage = z.object({
  skill: workflowSkill,
  /** The newest first. */
  releases: z.array(skillRelease),
  sites: z.array(siteSkillBinding),
  recentTasks: z.array(
    z.object({
      id,
      title: z.string(),
      status: z.string(),
      created_at: time,
      error: z.string().nullable(),
    }),
  ),
  canManage: z.boolean(),
});
export type SkillPageView = z.infer<typeof skillPage>;

/** Which version of a skill a website uses, and whether it does. */
const skillBinding = z.object({
  site_id: id,
  skill_id: id,
  enabled: z.boolean(),
  skill_version: version,
  revision: version,
});

const skillInspection = z.object({
  orgId: id,
  siteId: id.nullable(),
  skills: z.array(
    workflowSkill
      .pick({ id: true, name: true, instructions: true, version: true, site_id: true })
      .extend({
        category: z.string().optional(),
        /** What it says can't be given to an agent. */
        contentValid: z.boolean(),
      }),
  ),
  bindings: z.array(skillBinding),
  canManage: z.boolean(),
  canBrowseLibrary: z.boolean(),
  manageReason: z.string().optional(),
});
export type SkillInspection = z.infer<typeof skillInspection>;

const skillSave = {
  name: z.string().max(200, 'A name takes at most 200 characters.'),
  description: z.string().max(4000, 'The description takes at most 4,000 characters.'),
  instructions: z.string(),
  /** People write both as JSON, so the service says in words what is wrong with them. */
  defaults: z.json(),
  files: z.json(),
  changeNote: z.string().max(1000, 'What changed takes at most 1,000 characters.'),
  suggestedCadence,
  siteId: id.nullable(),
};

const siteSkillSettings = z.strictObject({
  revision,
  enabled: z.boolean(),
  version,
  parameters: z.json(),
  extraContext: websiteWishes,
  autoAccept: z.boolean(),
  schedule: skillSchedule,
});
export type SiteSkillSettings = z.infer<typeof siteSkillSettings>;

/** As large as a skill may be, with room for what JSON adds. */
const MOST_BYTES = 4 * 1024 * 1024;
const saved = z.object({ id });

const TOO_LONG = 'This name is too long for a place on GitHub.';
const skillSourceLink = z.object({
  repository: z.string(),
  branch: z.string(),
  path: z.string(),
  revision,
  error: z.string().nullable(),
  synced_version: version.nullable(),
  checked_at: time.nullable(),
  head: z.string().nullable(),
  auto_sync: z.boolean(),
  /** Changed on both sides: a person has to choose one. */
  in_conflict: z.boolean(),
});
export type SkillSourceLink = z.infer<typeof skillSourceLink>;

export const skillRequests = {
  ofWorkspace: request('GET', '/api/workspaces/{org}/skills', { answer: skillInspection }),
  ofWebsite: request('GET', '/api/workspaces/{org}/sites/{site}/skills', {
    answer: skillInspection,
  }),
  /** Revision 0 attaches the skill to the website. */
  enable: request('PATCH', '/api/workspaces/{org}/sites/{site}/skills/{skill}', {
    body: z.strictObject({ enabled: z.boolean(), revision }),
  }),
  library: request('GET', '/api/workspaces/{org}/workflow/skills', {
    query: z.object({ siteId: id.optional() }),
    answer: z.object({
      skills: z.array(workflowSkill),
      catalog: z.array(catalogSkill),
      community: z.array(catalogSkill),
      canManage: z.boolean(),
    }),
  }),
  install: request('POST', '/api/workspaces/{org}/skill-catalog/{key}/install', { answer: saved }),
  setActive: request('PATCH', '/api/workspaces/{org}/workflow/skills/{skill}/active', {
    body: z.strictObject({ active: z.boolean() }),
  }),
  /** Opens a conversation in which an agent writes a skill. */
  draft: request('POST', '/api/workspaces/{org}/workflow/skill-drafts', { answer: chat }),
  page: request('GET', '/api/workspaces/{org}/workflow/skills/{skill}', { answer: skillPage }),
  pageOfWebsite: request('GET', '/api/workspaces/{org}/sites/{site}/workflow/skills/{skill}', {
    answer: skillPage,
  }),
  create: request('POST', '/api/workspaces/{org}/workflow/skills', {
    /** Sent again with the same id, it finds the skill that was made. */
    body: z.strictObject({ ...skillSave, requestId: id.optional() }),
    answer: saved,
    maxBytes: MOST_BYTES,
  }),
  publish: request('PUT', '/api/workspaces/{org}/workflow/skills/{skill}', {
    body: z.strictObject({ ...skillSave, expectedVersion: version }),
    answer: saved,
    maxBytes: MOST_BYTES,
  }),
  configure: request('PUT', '/api/workspaces/{org}/sites/{site}/workflow/skills/{skill}', {
    body: siteSkillSettings,
    answer: z.object({ revision }),
  }),
  /** Has one computer look at the website with the skill. */
  run: request('POST', '/api/workspaces/{org}/sites/{site}/workflow/skills/{skill}/run', {
    body: z.strictObject({
      deviceId: id,
      selection,
      requestId: id,
      /** What it proposes waits for the person, also where Actions run by themselves. */
      requireApproval: z.boolean().optional(),
    }),
    answer: saved,
  }),
  source: request('GET', '/api/workspaces/{org}/workflow/skills/{skill}/source', {
    answer: z.object({ source: skillSourceLink.nullable(), canManage: z.boolean() }),
  }),
  connectSource: request('POST', '/api/workspaces/{org}/workflow/skills/{skill}/source', {
    body: z.strictObject({
      revision,
      repository: z.string().max(200, TOO_LONG),
      branch: z.string().max(200, TOO_LONG),
      path: z.string().max(500, TOO_LONG),
      mode: z.enum(['publish', 'import']),
    }),
  }),
  syncSource: request('POST', '/api/workspaces/{org}/workflow/skills/{skill}/source/sync', {
    body: z.strictObject({
      revision,
      autoSync: z.boolean().optional(),
      /** The side whose text goes on, where both were changed. */
      keep: z.enum(['trellane', 'github']).optional(),
    }),
  }),
};
