import { z } from 'zod';
import { selection } from '../runs/index.ts';
import { chat } from './chats.ts';
import { id, request, time } from './request.ts';
import {
  cadence,
  failedRun,
  intervalHours,
  lastRun,
  runnerPolicy,
  scheduleObstacle,
  timeZone,
} from './schedules.ts';
import { skillParameters } from './skills.ts';
import { websiteWishes } from './written.ts';

const repeating = cadence.exclude(['once']);

const agentField = z.object({
  /** Under which a website keeps it. */
  key: z.string(),
  label: z.string(),
  type: z.enum(['boolean', 'choice', 'number', 'text']),
  default: z.union([z.boolean(), z.number(), z.string()]),
  options: z.array(z.string()).optional(),
  min: z.number().optional(),
  max: z.number().optional(),
});
export type AgentField = z.infer<typeof agentField>;

/** One of the agents that the app offers to every website. */
export const websiteAgent = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  fields: z.array(agentField),
  cadence: repeating,
  /** In the order in which it works with them. */
  skills: z.array(z.string()),
});
export type WebsiteAgent = z.infer<typeof websiteAgent>;

const executionSetup = z.strictObject({
  /** The first runner's. Nobody has to be chosen yet. */
  deviceId: id.optional(),
  cadence: repeating,
  hours: intervalHours.optional(),
  timezone: timeZone,
});

/** An agent as one website uses it. */
const agentInstance = z.object({
  id,
  agent_id: z.string(),
  revision: z.int32().min(1),
  connected: z.boolean(),
  enabled: z.boolean(),
  schedule_status: z.enum(['active', 'paused']),
  waiting_for_runner: z.boolean(),
  /** The AI model that none of its runners' computers offers, so that its work would wait for ever. */
  missing_model: z.string().optional(),
  parameters: skillParameters,
  additional_context: z.string(),
  runner_policy: runnerPolicy.nullable(),
  execution_setup: executionSetup.nullable(),
  next_due: time.nullable(),
  latest_run: lastRun,
  failure: failedRun,
  obstacle: scheduleObstacle.nullable(),
  last_error: z.string().nullable(),
});
export type AgentInstance = z.infer<typeof agentInstance>;

const agentCatalog = z.object({
  definitions: z.array(websiteAgent),
  instances: z.array(agentInstance),
  runnerDevices: z.array(
    z.object({
      user_id: z.string(),
      device_id: z.string(),
      name: z.string(),
      device_name: z.string().nullable(),
    }),
  ),
  currentUserId: z.string(),
});
export type AgentCatalog = z.infer<typeof agentCatalog>;

const revision = z.int32().min(1);
export const savedAgent = z
  .strictObject({
    revision: z.int32().min(0),
    connected: z.boolean(),
    parameters: skillParameters,
    additionalContext: websiteWishes,
    /** Without the two, runners and schedule stay as they are. */
    runnerPolicy: runnerPolicy.nullable().optional(),
    executionSetup: executionSetup.nullable().optional(),
  })
  .refine(
    ({ runnerPolicy: policy, executionSetup: setup }) =>
      (policy === undefined) === (setup === undefined) &&
      (setup !== null || !policy?.runners.length),
    'Runners and schedule belong together.',
  );

export const websiteAgentRequests = {
  list: request('GET', '/api/workspaces/{org}/workflow/agents', {
    answer: z.object({ definitions: z.array(websiteAgent) }),
  }),
  ofWebsite: request('GET', '/api/workspaces/{org}/sites/{site}/workflow/agents', {
    answer: agentCatalog,
  }),
  save: request('PUT', '/api/workspaces/{org}/sites/{site}/workflow/agents/{agent}', {
    body: savedAgent,
  }),
  /** The same request id again is the same run. */
  run: request('POST', '/api/workspaces/{org}/sites/{site}/workflow/agents/{agent}/run', {
    body: z.strictObject({ revision, requestId: id, selection }),
    answer: z.object({ id }),
  }),
  activate: request(
    'POST',
    '/api/workspaces/{org}/sites/{site}/workflow/agents/{agent}/activation',
    {
      body: z.strictObject({ revision, enabled: z.boolean(), selection: selection.optional() }),
    },
  ),
  /** Has a computer of the caller make the rounds in the place of their former one; the schedule goes on. */
  takeOver: request('POST', '/api/workspaces/{org}/sites/{site}/workflow/agents/{agent}/computer', {
    body: z.strictObject({ deviceId: id, selection }),
  }),
  openSetupChat: request(
    'POST',
    '/api/workspaces/{org}/sites/{site}/workflow/agents/{agent}/setup-chat',
    {
      /** With what the person says first. */
      answer: chat.extend({ prompt: z.string() }),
    },
  ),
};
