import type { PermissionQuestion } from '../../../shared/cloud/index.ts';
import type { AiSelection, AppAction, ToolActivityStep } from '../../../shared/runs/index.ts';
import type { CloudCall } from '../../cloud/call/index.ts';
import type { WebsiteAttachment } from '../../website-access/attachments/index.ts';
import type { WebsiteWork, WorkStanding } from './website-work.ts';

type WithoutActor<Action> = Action extends unknown ? Omit<Action, 'actorId'> : never;

/** What an agent's request may not cover by itself, as the person is asked about it; `beside` others of its kind at once. */
type Wanted = { detail: string } & (
  | (PermissionQuestion & { beside?: readonly PermissionQuestion[] })
  | { kind: 'press'; name: string }
);

/** The reply whose agent uses the tools. */
export interface AgentToolOptions {
  /** Ends with the reply. */
  api: CloudCall;
  orgId: string;
  chatId: string;
  /** Null in a General conversation. */
  siteId: string | null;
  /** The staging website of the route that its changes take. */
  stagingSiteId?: string | undefined;
  /** The reply's access to its website, where it has one. */
  projectRunId: string | undefined;
  /** Whom the reply is for. */
  userId: string;
  /** The person's message that the reply answers. */
  incidentId: string;
  deviceId: string;
  selection: AiSelection;
  appVersion: string;
  signal: AbortSignal;
  showStep: (step: ToolActivityStep) => void;
  /** Whether the person allows it. It waits for them. */
  permits: (wanted: Wanted) => Promise<boolean>;
  /** Asks something of the window. No tool waits for it, or knows what came of it. */
  appAction: (action: WithoutActor<AppAction>) => void;
  attachWebsite: (workspaceId: string, siteId: string) => Promise<WebsiteAttachment>;
  /** Answers the copy of the website's source on this computer, and gets one where there is none. */
  checkoutSource: (workspaceId: string, siteId: string) => Promise<unknown>;
  /** Begins the website's repository with a theme in the reply's folder. */
  seedSource: (workspaceId: string, siteId: string, path: string) => Promise<unknown>;
  /** Has this computer look at the conversation's website with a skill, and waits for the end. */
  runAssessment?: ((siteId: string, assessmentId: string) => Promise<unknown>) | undefined;
  /** Only in a website's own conversation that may work on it. */
  study?: StudySupport | undefined;
  onboarding?: OnboardingSupport | undefined;
  /** Has the app begin work on a website after this reply, in a conversation of its own. */
  beginAfterReply: (
    website: { orgId: string; siteId: string },
    work: WebsiteWork,
  ) => Promise<WorkStanding>;
}

/** Tells how far a website is prepared on this computer. */
export interface OnboardingSupport {
  /** The route by which changes reach it. */
  workflow(siteId: string): Promise<unknown>;
  /** The copy of it, which a conversation of its own makes. */
  clone(siteId: string): Promise<unknown>;
  /** Tells the cloud of a proven clone, where the website is prepared for a client. */
  verifyPreparation(siteId: string): Promise<unknown>;
}

/** What a Study needs of its reply. */
export interface StudySupport {
  /** The coverage that the reply has read last. */
  current(): { receipt: string } | undefined;
  hold(receipt: string): void;
  /** Brings the documents to the cloud now, and not only after the reply. */
  saveContext(): Promise<void>;
  /** The digests of local documents, in their order. */
  hashes(paths: readonly string[]): Promise<{ path: string; hash: string }[]>;
  /** Its next part begins by itself after this reply, whatever the window shows then. */
  goOnAfterReply(): Promise<void>;
}
