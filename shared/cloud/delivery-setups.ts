import { z } from 'zod';
import { permitted } from './app-operations.ts';
import { delivery } from './delivery.ts';
import { objectId } from './repositories.ts';
import { id, request, time } from './request.ts';

// A route by which changes reach a website counts only after the person's AI has prepared and checked it. The
// main process alone sends these requests, in the name of one conversation on one computer.

const WORKFLOW_SETUP = '/api/workspaces/{org}/sites/{site}/workflow/setup';

/** The website on somebody's computer with which a local route was checked. */
const localBinding = z.strictObject({
  provider: z.enum(['local', 'mamp']),
  siteId: z.string().min(1).max(200),
  url: z.string().max(2048),
  binding: z.string().regex(/^[0-9a-f]{64}$/),
});

/** What the agent saw when it checked the route, point by point. */
export const setupAssessment = z.strictObject({
  skillVersion: z.string().min(1).max(100),
  outcome: z.enum(['ready', 'recovering', 'needs_user']),
  criteria: z
    .array(
      z.strictObject({
        id: z.string().regex(/^[a-z][a-z0-9_-]{0,79}$/),
        status: z.enum(['pass', 'fail', 'unknown', 'not_applicable']),
        observedAt: time,
        observation: z.string().trim().min(1).max(500),
      }),
    )
    .min(1)
    .max(48),
  localBinding: localBinding.optional(),
});
export type SetupAssessment = z.infer<typeof setupAssessment>;

export const deliverySetup = z.object({
  /** Made by the caller, once for each change that the person confirmed. */
  id,
  revision: z.int32().min(1),
  /** "attention" while it waits to be continued. The first two are pending. */
  state: z.enum(['preparing', 'attention', 'active', 'canceled']),
  /** Begun by this person on this computer. */
  owned: z.boolean(),
  /** Begun by this person on another computer: they may cancel it, or go on with it here. */
  elsewhere: z.boolean().optional(),
  chatId: id.nullable(),
  target: delivery,
  assessment: setupAssessment.extend({ id }).optional(),
});
export type DeliverySetup = z.infer<typeof deliverySetup>;

export const isPending = (setup: Pick<DeliverySetup, 'state'>) =>
  setup.state === 'preparing' || setup.state === 'attention';

/** Whose computer asks. A copied one shares the device id with its twin, so each start of the app has an id besides. */
const computer = {
  deviceId: id,
  startId: id.optional(),
  /** Of the start before it on this very computer, which has ended. */
  formerStartId: id.optional(),
};
const revision = deliverySetup.shape.revision;
/** Who asks: a setup, on its computer, in its conversation. */
const asker = { id, ...computer, chatId: id };
const identity = { ...asker, revision };

const document = z.strictObject({
  path: z.string().regex(/^ci-cd(?:\/[a-z0-9-]+)?\.md$/),
  content: z.string().trim().min(1).max(100_000),
});
export type SetupDocument = z.infer<typeof document>;

const answered = { answer: z.object({ setup: deliverySetup }) };
const read = { answer: z.object({ setup: deliverySetup.nullable() }) };

const stagingAccess = z.object({
  workspaceId: id,
  siteId: id,
  ready: z.literal(false),
  expiresAt: time,
  /** Whether the staging website shares nothing with production that a change could reach. */
  isolated: z.boolean(),
  note: z.string(),
  setup: deliverySetup.optional(),
});

export const deliverySetupRequests = {
  read: request('GET', WORKFLOW_SETUP, { query: z.strictObject(computer), ...read }),
  /** The same operation again answers the same setup. */
  start: request('POST', WORKFLOW_SETUP, {
    body: z.strictObject({
      operationId: id,
      ...computer,
      /** Of the website's workflow setting; 0 without one. */
      revision: z.int32().min(0),
      target: delivery,
    }),
    ...answered,
  }),
  change: request('PATCH', WORKFLOW_SETUP, {
    body: z.discriminatedUnion('action', [
      /** From any computer of its person. The second has it go on here. */
      z.strictObject({ action: z.enum(['cancel', 'takeOver']), id, ...computer, revision }),
      /** Before each reply of the setup, and after it. */
      z.strictObject({ action: z.enum(['attach', 'settle']), ...asker }),
    ]),
    ...answered,
  }),
  context: request('GET', `${WORKFLOW_SETUP}/context`, {
    query: z.strictObject({ ...computer, chatId: id }),
    answer: z.looseObject({
      setup: deliverySetup,
      website: z.looseObject({ id, url: z.string() }),
      /** Other replies, Actions or commands of the website are at work. */
      waitingForResponses: z.boolean(),
    }),
  }),
  /** Asked again and again while WordPress runs on the person's computer: a refusal ends it at once. */
  runtime: request('GET', `${WORKFLOW_SETUP}/runtime`, {
    query: z.strictObject(asker),
    answer: z.object({ setup: deliverySetup, website: z.object({ id, url: z.string() }) }),
  }),
  activeRuntime: request('GET', `${WORKFLOW_SETUP}/active-runtime`, {
    query: z.strictObject(computer),
    answer: read.answer.extend({ pendingLocal: z.boolean().optional() }),
  }),
  openStaging: request('POST', `${WORKFLOW_SETUP}/staging-access`, {
    body: z.strictObject(identity),
    answer: stagingAccess,
  }),
  checkStaging: request('POST', `${WORKFLOW_SETUP}/staging-candidate`, {
    body: z.strictObject({
      ...identity,
      stagingSiteId: id,
      environmentRevision: revision,
      permitted,
    }),
    answer: stagingAccess,
  }),
  /** Looks at the live website and at the branch that its code comes from. */
  preflight: request('POST', `${WORKFLOW_SETUP}/preflight`, {
    body: z.strictObject(identity),
    /** A route that does without a repository may have no source. */
    answer: z.looseObject({ source: z.looseObject({ commit: objectId.nullable() }).nullable() }),
  }),
  recordAssessment: request('PUT', `${WORKFLOW_SETUP}/record-assessment`, {
    body: z.strictObject({
      ...identity,
      /** The one that the agent has read; another one is not overwritten. */
      previousAssessmentId: id.nullable(),
      assessment: setupAssessment,
    }),
    ...answered,
  }),
  /** From now on the website's changes take this route. */
  activate: request('PUT', `${WORKFLOW_SETUP}/activate-assessment`, {
    body: z.strictObject({ ...identity, assessmentId: id }),
    ...answered,
  }),
  chooseStaging: request('PUT', `${WORKFLOW_SETUP}/staging`, {
    body: z.strictObject({ ...identity, stagingSiteId: id, permitted }),
    ...answered,
  }),
  /** They stay with the setup, and enter the website's context when its route becomes active. */
  saveDocuments: request('PUT', `${WORKFLOW_SETUP}/documents`, {
    body: z.strictObject({
      ...identity,
      /** Of the documents that the agent has read. */
      contextSignature: z
        .string()
        .regex(/^[0-9a-f]{32}$/)
        .optional(),
      documents: z.array(document).min(8).max(32),
    }),
    answer: answered.answer.extend({ contextSignature: z.string() }),
    maxBytes: 4 * 1024 * 1024,
  }),
};
