import { z } from 'zod';
import {
  accountRequests,
  actionRequests,
  objectId,
  workspaceRequests,
} from '../../../shared/cloud/index.ts';
import { relativeFile } from '../../../shared/file-names.ts';
import { cloudPath, REPOSITORY_PATHS } from '../path/index.ts';

// What the window may ask of the cloud. This is no access check, which is the cloud's; it keeps a page
// that has been taken over from using the session for anything else.

type Classifier = (path: string, method: string, body: unknown) => boolean;

/** Null is a body; only a request without the field has none. */
const none = z.undefined();
const nothing = z.strictObject({});
const jsonObject = z.record(z.string(), z.unknown());

const either =
  (...classifiers: Classifier[]): Classifier =>
  (...request) =>
    classifiers.some((admits) => admits(...request));

function route(method: string, patterns: string[], body: z.ZodType = none): Classifier {
  const fits = cloudPath(...patterns);
  return (path, ownMethod, ownBody) =>
    ownMethod === method && fits(path) !== undefined && body.safeParse(ownBody).success;
}

/** A read with query fields: exactly those of the schema, none of them twice. */
function queryRead(patterns: string[], fields: z.ZodType, longest: number): Classifier {
  const fits = cloudPath(...patterns);
  return (path, method, body) => {
    if (method !== 'GET' || body !== undefined || path.length > longest) return false;
    const [address = '', ...query] = path.split('?');
    if (!fits(address) || path.includes('#')) return false;
    const entries = [...new URLSearchParams(`?${query.join('?')}`)];
    const record = Object.fromEntries(entries);
    return Object.keys(record).length === entries.length && fields.safeParse(record).success;
  };
}

const open = /^\/api\/(?:me|invites\/accept|workspaces|workspaces\/[A-Za-z0-9/-]+)$/;
export const isWorkspaceRequest: Classifier = (path, method) => method !== 'PUT' && open.test(path);

const workspace = '/api/workspaces/{id}';
const website = `${workspace}/sites/{id}`;

const taskList = queryRead([`${workspace}/workflow/tasks`], actionRequests.list.query, 512);
const closedTasks = queryRead(
  [`${workspace}/workflow/closed-tasks`],
  actionRequests.closed.query,
  512,
);
export const isTaskListRead = either(taskList, closedTasks);

export const isScheduleListRead = queryRead(
  [`${workspace}/workflow/(?:schedules|skills)`],
  z.strictObject({ siteId: z.uuid() }),
  512,
);

export const isWorkflowUpdate = route(
  'PUT',
  [
    `${workspace}/workflow/skills/{id}`,
    `${website}/workflow/execution`,
    `${website}/workflow/branches`,
    `${website}/workflow/skills/{id}`,
    `${website}/workflow/agents/[a-z][a-z0-9-]{0,63}`,
  ],
  jsonObject,
);

export const isSearchRequest = queryRead(
  [`${workspace}/chats/search`],
  z.strictObject({
    q: z.string().trim().min(3).max(160),
    site: z.union([z.literal('general'), z.uuid()]),
    cursor: z.string().max(1024).optional(),
  }),
  4096,
);

const ofRepositories = (end: string) => REPOSITORY_PATHS.map((repository) => repository + end);
const repositoryRead = either(
  queryRead(REPOSITORY_PATHS, z.strictObject({ commit: objectId }), 4096),
  queryRead(ofRepositories('/history'), z.strictObject({ before: objectId }), 4096),
  queryRead(
    ofRepositories('/file'),
    z.strictObject({ path: relativeFile, commit: objectId.optional() }),
    4096,
  ),
);
/** A second question mark would be part of the file's path, which has to be encoded. */
export const isRepositoryRead: Classifier = (path, ...request) =>
  path.split('?').length === 2 && repositoryRead(path, ...request);

const reports = '/api/support/chats/{id}/reports';
export const isSupportReportRequest = either(
  route('POST', ['/api/support'], z.json()),
  route('GET', [
    '/api/me/repository-requests',
    '/api/support/local-submissions',
    '/api/support/local-submissions/{id}',
    '/api/support/cases/{any}',
    reports,
  ]),
  route(
    'POST',
    [`${reports}/{id}/send`],
    z.strictObject({ version: z.string().regex(/^[0-9a-f]{64}$/), diagnostics: jsonObject }),
  ),
  route('POST', [`${reports}/{id}/dismiss`], nothing),
);

export const isLearningConsentRequest = either(
  route('GET', ['/api/me/learning-consent']),
  route('PUT', ['/api/me/learning-consent'], accountRequests.saveLearningConsent.body),
);

export const isAccountGitHubRequest = either(
  route('GET', ['/api/account/github/connection']),
  route('POST', ['/api/account/github/connect'], nothing),
);

export const isWorkspaceChannelUpdate = route(
  'PUT',
  [`${workspace}/release-channel`],
  workspaceRequests.chooseReleaseChannel.body,
);
