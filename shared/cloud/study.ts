import { z } from 'zod';
import { id, request, time } from './request.ts';

// A Study is written by an agent into the website's context. The service keeps how deep each document goes.

const STUDY = '/api/workspaces/{org}/sites/{site}/study';

export const STUDY_LEVELS = { pending: 0, basic: 20, full: 100 } as const;

const purpose = z.enum(['study', 'update']);
/** "basic" until all documents are there, "full" while they are deepened one after another. */
const phase = z.enum(['basic', 'full', 'complete']);
const level = z.literal(Object.values(STUDY_LEVELS));

const coverage = z.object({
  /** Recorded by a conversation on somebody's computer, and by no run of the service. */
  native: z.literal(true),
  purpose,
  phase,
  /** Of an update: how many documents it has gone through. */
  cursor: z.int().min(0).optional(),
  documents: z.array(z.object({ id: z.string(), path: z.string(), level })),
});
export type StudyCoverage = z.infer<typeof coverage>;

const tokenCount = z.int().min(0);
/** A Study that the service itself carries out; it has none. */
const studyRun = z.object({
  status: z.enum(['running', 'complete', 'interrupted', 'canceled', 'incomplete']),
  stage: z.int().min(0),
  owned: z.boolean(),
  resumable: z.boolean(),
  selection: z.object({ provider: z.string(), model: z.string() }),
  evidence_count: z.int().min(0),
  started_at: time,
  updated_at: time,
  activity: z.string(),
  error: z.string(),
  coverage: coverage.extend({ native: z.boolean() }).nullable(),
  timings: z.array(
    z.object({
      turnId: z.string(),
      stage: z.int().min(0),
      model: z.string(),
      elapsedMs: z.number().min(0),
      completed: z.boolean(),
      metrics: z
        .object({
          settled: z.boolean(),
          usage: z
            .object({
              inputTokens: tokenCount,
              outputTokens: tokenCount,
              cachedInputTokens: tokenCount,
            })
            .nullable(),
        })
        .optional(),
    }),
  ),
});
export type StudyRun = z.infer<typeof studyRun>;

const progress = z.object({
  site: z.object({
    study_method: z.string().nullable(),
    study_revision: z.string().nullable(),
    studied_at: time.nullable(),
  }),
  /** Whether the person may start a Study. */
  canStudy: z.boolean(),
  /** A colleague whose AI does so at this moment. */
  studiedBy: z.string().optional(),
  stages: z.array(z.string()),
  coverage: coverage.nullable(),
  run: studyRun.nullable(),
});
export type StudyProgress = z.infer<typeof progress>;

/** What the agent of a Study reads before it goes on. */
const nativeProgress = z.object({
  /** Names the coverage that was read; a record without the newest one is refused. */
  receipt: id,
  purpose,
  phase,
  documents: z.array(z.object({ path: z.string(), level })),
  /** What to do now, in words for the agent. */
  next: z.string(),
  /** The reply ends here, and another one goes on. */
  endsReply: z.boolean(),
});
export type NativeStudyProgress = z.infer<typeof nativeProgress>;

const path = z.string().min(1).max(500);

export const studyRequests = {
  progress: request('GET', `${STUDY}/deep`, { answer: progress }),
  /** Get started wants two checks of the live website between Basic and Full. Repeating it changes nothing. */
  enroll: request('POST', `${STUDY}/onboarding`),
  prepare: request('POST', `${STUDY}/native`, {
    body: z.strictObject({
      /** Goes through the documents of a complete Study once more. */
      update: z.boolean(),
      runId: id,
      receipt: id.optional(),
    }),
    answer: nativeProgress,
  }),
  /** Counts only documents that are saved exactly as the agent has read them. */
  record: request('POST', `${STUDY}/record`, {
    body: z.strictObject({
      receipt: id,
      runId: id,
      depth: z.enum(['basic', 'full']),
      documents: z
        .array(z.strictObject({ path, hash: z.string().regex(/^[0-9a-f]{64}$/) }))
        .min(1)
        .max(2000),
      reviewed: z.boolean(),
    }),
    answer: nativeProgress.omit({ receipt: true }),
  }),
  /** Drafts that the person's earlier Study left behind. */
  recover: request('POST', `${STUDY}/recovery`, {
    body: z.strictObject({
      path: z.string().min(1).max(240).optional(),
      offset: z.int().min(0).optional(),
    }),
    answer: z.object({ drafts: z.array(z.object({ path: z.string() })) }),
  }),
};
