import { z } from 'zod';
import { objectId } from './repositories.ts';
import { id, request } from './request.ts';

// The source of a website, in its own GitHub repository. The service alone speaks to GitHub.

/** "owner/name" */
export const repositoryName = z
  .string()
  .regex(
    /^[A-Za-z0-9_.-]+\/[A-Za-z0-9_.-]+$/,
    'Name the repository as owner/name, such as studio/bakery-theme.',
  );
/** The website's present repository, where another one is to take its place. Without it nothing is replaced. */
const replaces = repositoryName.optional();
const place = '/api/workspaces/{org}/sites/{site}/repository';
const BRANCHES = '/api/workspaces/{org}/sites/{site}/workflow/branches';
const BRANCH_NAMES = 'Use a Git branch name, such as staging or main.';
/** As Git names a branch. */
const branch = z
  .string()
  .trim()
  .max(200, BRANCH_NAMES)
  .regex(
    /^(?![-/.@]|.*(?:\.\.|\/\/|\/\.|@\{|\.lock(?:\/|$)|[/.]$))[^\p{Cc}\s~^:?*[\\]+$/u,
    BRANCH_NAMES,
  );
const MOST_SEED_BYTES = 16 * 1024 * 1024;

export const websiteSourceRequests = {
  binding: request('GET', place, {
    answer: z.object({
      repository: repositoryName.nullable(),
      branch: z.string().nullable(),
      /** GitHub's own, which outlasts a new name. */
      id: z.string().nullish(),
      /** Where people get it without Trellane. */
      address: z.url().nullish(),
    }),
  }),
  bind: request('POST', place, {
    body: z.strictObject({
      repository: repositoryName,
      /** Only when it still is the one that is suggested. */
      match: z.boolean().optional(),
      replaces,
      runId: id.optional(),
    }),
    answer: z.object({ repository: repositoryName }),
  }),
  tree: request('GET', `${place}/tree`, {
    answer: z.object({
      revision: objectId,
      repository: repositoryName,
      branch: z.string(),
      files: z.array(z.object({ path: z.string(), sha: objectId, size: z.int().min(0) })),
      truncated: z.boolean(),
    }),
  }),
  file: request('POST', `${place}/file`, {
    body: z.strictObject({ path: z.string().min(1).max(4096), revision: objectId }),
    answer: z.object({ path: z.string(), revision: objectId, content: z.string() }),
  }),
  search: request('POST', `${place}/search`, {
    body: z.strictObject({ query: z.string().trim().min(1).max(200) }),
    answer: z.object({
      paths: z.array(z.string()).optional(),
      matches: z.array(z.object({ path: z.string(), excerpt: z.string() })).optional(),
      incomplete: z.boolean(),
    }),
  }),
  /** Which of the person's repositories looks like the website's. */
  suggestion: request('GET', `${place}/suggestion`, {
    answer: z.object({
      suggestion: z.object({ repository: repositoryName, reason: z.string() }).nullable(),
      ambiguous: z.boolean(),
    }),
  }),
  /** The names that agents go by. Saving them makes, renames and publishes no branch. */
  branches: request('GET', BRANCHES, {
    answer: z.object({
      repository: repositoryName.nullable(),
      staging: z.string(),
      production: z.string(),
      revision: z.int32().min(0),
    }),
  }),
  saveBranches: request('PUT', BRANCHES, {
    body: z.strictObject({ staging: branch, production: branch, revision: z.int32().min(0) }),
  }),
  create: request('POST', `${place}/create`, {
    body: z.strictObject({ repository: repositoryName, replaces, runId: id.optional() }),
    answer: z.object({
      bound: z.boolean(),
      repository: repositoryName,
      next: z.string().optional(),
      installUrl: z.string().optional(),
    }),
  }),
  seedState: request('GET', `${place}/seed-state`, {
    answer: z.object({ revision: objectId.nullable() }),
  }),
  /** Puts a theme into a repository that holds no source yet. */
  seed: request('POST', `${place}/seed`, {
    body: z.strictObject({
      revision: objectId.nullable(),
      files: z
        .array(
          z.strictObject({
            path: z.string().min(1).max(1024),
            content: z.base64(),
            executable: z.boolean(),
          }),
        )
        .min(1)
        .max(1000),
      runId: id.optional(),
    }),
    answer: z.object({
      repository: repositoryName,
      revision: objectId,
      files: z.int(),
      replacedExisting: z.array(z.string()),
    }),
    maxBytes: 2 * MOST_SEED_BYTES,
  }),
};

/** A website that was prepared for its client is worked on by whoever's own GitHub account may write to its repository. */
export const handOverRequests = {
  verify: request('POST', '/api/workspaces/{org}/sites/{site}/handoff/verify'),
  /** Asks the repository's administrator for it. */
  request: request('POST', '/api/workspaces/{org}/sites/{site}/handoff/request'),
  /** Whom the signed-in person can help to such an access. */
  waiting: request('GET', '/api/me/repository-requests', {
    answer: z.object({
      requests: z.array(
        z.object({
          login: z.string(),
          repository: z.string(),
          website: z.string(),
          workspace: z.string(),
          /** The GitHub account that decides about the repository. */
          steward: z.string(),
          /** Where it does so. */
          accessPage: z.url(),
        }),
      ),
    }),
  }),
};

export const gitHubRequests = {
  repositories: request('GET', '/api/workspaces/{org}/github/repositories', {
    answer: z.object({
      repositories: z.array(z.object({ id: z.string(), name: repositoryName, branch: z.string() })),
      login: z.string(),
      installations: z.array(z.object({ configureUrl: z.string() })),
      installUrl: z.string().optional(),
    }),
  }),
  connect: request('POST', '/api/workspaces/{org}/github/connect', {
    answer: z.object({ url: z.string() }),
  }),
  connection: request('GET', '/api/workspaces/{org}/github/connection', {
    answer: z.object({ connected: z.boolean(), login: z.string() }),
  }),
};
