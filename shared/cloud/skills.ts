import { z } from 'zod';
import { id, request } from './request.ts';

/** What a skill or agent can be set to, by name; the skill's own are its defaults. */
export const skillParameters = z.record(z.string(), z.json());
export type SkillParameters = z.infer<typeof skillParameters>;

/** Which version of a skill a website uses, and whether it does. */
const skillBinding = z.object({
  site_id: id,
  skill_id: id,
  enabled: z.boolean(),
  skill_version: z.int().positive(),
  revision: z.int().positive(),
});

export const skillRequests = {
  ofWebsite: request('GET', '/api/workspaces/{org}/sites/{site}/skills', {
    answer: z.object({ orgId: id, siteId: id, bindings: z.array(skillBinding) }),
  }),
};
