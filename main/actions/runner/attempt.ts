import type { AnswerOf, attemptRequests } from '../../../shared/cloud/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';
import type { WebsiteAccess } from '../../website-access/access/index.ts';
import type { WebsiteCommands } from '../../website-access/commands/index.ts';
import type { Allowed } from './allowed.ts';
import type { FinishedWork } from './finished-work.ts';
import type { Lease } from './lease.ts';
import type { LiveView } from './live-view.ts';
import type { TaskRunnerOptions } from './options.ts';
import type { Questions } from './questions.ts';
import type { ShownChange } from './shown-change.ts';
import type { PeoplesWords } from './words.ts';

export type ClaimedTask = NonNullable<AnswerOf<typeof attemptRequests.claim>['task']>;

export type ActionAccess = WebsiteAccess<AnswerOf<typeof attemptRequests.openSession>>;

/** One go at an Action, as its stages hand it on. */
export interface Attempt {
  options: TaskRunnerOptions;
  task: ClaimedTask;
  /** Where its requests go. */
  place: { org: string; task: string };
  sessionKey: string;
  /** Fires with the reason for which the attempt ends. */
  signal: AbortSignal;
  /** Goes through passing trouble, and ends with the signal. */
  api: CloudCall;
  lease: Lease;
  view: LiveView;
  /** What the agent runs on the website's server. */
  commands: WebsiteCommands;
  /** Tells the people who watch what happens now. */
  stage(text: string): Promise<void>;
  /** Closes a thing when the attempt ends, however it ends. */
  owns(close: () => void): void;
  /** Ends the attempt before its time. */
  end(reason: Error): void;
  /** To the website, once there is one. */
  access: Pick<ActionAccess, 'close'> | undefined;
  /** The folder of the website's source in the WordPress on this computer, once it is worked in. */
  sourcePlace: string | undefined;
  words: PeoplesWords;
  /** What the person's working copy shows of its change. */
  shown: ShownChange | undefined;
  /** Where the backup from before the work is, or why there is none: however it ends, people read that at its end. */
  backupNote: string;
  finished: FinishedWork;
  questions: Questions;
  allowed: Allowed;
}

/** The website that the work is for: the Action's own, or the one on which it is tried first. */
export const targetOf = ({ site_id, delivery }: ClaimedTask) => delivery?.targetSiteId ?? site_id;

/** In milliseconds. The cloud looks at a website's server or at a whole repository meanwhile. */
export const LONG_REQUEST = 165_000;
export const INTERRUPTED = 'Task interrupted.';
/** The reason for which an attempt ends when somebody has stopped its Action, and not only left. */
export class Unwanted extends Error {}
/** Nobody has stopped the attempt, but nobody can go on with it here. */
export class CutOff extends Error {}
export const LEASE_LOST =
  'The connection to the task worker was interrupted. Inspect the conversation before retrying.';
