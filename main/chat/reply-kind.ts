import { type Admission, workspaceRequests } from '../../shared/cloud/index.ts';
import { currentExploration } from '../ai/agent-tools/index.ts';
import { ask, type CloudCall } from '../cloud/call/index.ts';
import type { WebsiteClones } from '../setup/clones/index.ts';
import type { WorkflowSetups } from '../setup/delivery/index.ts';
import type { AiProcesses, WorkRecord } from '../setup/launched-work/index.ts';

/** Work that the app itself began for the person in the conversation. */
export type ReplyProcess = Pick<WorkRecord, 'process' | 'skill' | 'operationId'>;

/** What a reply is for, where that changes what its agent is told, gets and leaves behind. */
export interface ReplyKind {
  process?: ReplyProcess;
  /** Its agent prepares a route by which changes reach the website. */
  setsUpWorkflow?: boolean;
  /** Its agent copies the website to this computer. */
  clonesWebsite?: boolean;
  /** Names to the agent where the person is. */
  surface: string;
  /** Tells the agent what to do besides what every reply is told. */
  instruction?: string;
  /** Of the AI tool's standing instructions, in place of those of a website or of General. */
  mode?: string;
  /** The same, only where the reply has an access to its website. */
  websiteMode?: string;
  /** The agent gets the context of its website or workspace, and its edits are saved at the end. */
  hasContext: boolean;
  /** It gets the website's own skills, too, and may run them. */
  hasSkills: boolean;
  /** Without a website it works for the whole workspace, and is told how. */
  isGeneral: boolean;
}

type Admitted = boolean | ReplyProcess;
interface Kind extends ReplyKind {
  admits(place: ReplyRequest): Admitted | Promise<Admitted>;
}

interface ReplyRequest {
  admission: Admission;
  setups: Pick<WorkflowSetups, 'forChat' | 'recommendationFor'>;
  clones: Pick<WebsiteClones, 'forChat'>;
  processes: Pick<AiProcesses, 'forChat'>;
  /** Ends with the reply. */
  api: CloudCall;
  orgId: string;
  chat: { id: string; site_id: string | null };
  userId: string;
  runId: string;
}

const CONVERSATION = {
  surface: 'Conversation',
  hasContext: true,
  hasSkills: true,
  isGeneral: true,
};

/** The first that admits a reply is its kind. */
const KINDS: readonly Kind[] = [
  {
    admits: ({ admission }) => admission.task !== null,
    surface: 'Actions task conversation',
    mode: 'task-discussion',
    hasContext: true,
    hasSkills: false,
    isGeneral: false,
  },
  {
    admits: ({ admission }) => admission.skillDraft !== false,
    surface: 'Conversation',
    mode: 'skill-authoring',
    hasContext: false,
    hasSkills: false,
    isGeneral: false,
  },
  {
    admits: clonesWebsite,
    clonesWebsite: true,
    surface: 'Website setup: clone to this laptop',
    instruction:
      'Use brightfen-clone-website-to-local for the requested local copy in this conversation.',
    websiteMode: 'clone-website',
    hasContext: true,
    hasSkills: false,
    isGeneral: false,
  },
  {
    admits: setsUpWorkflow,
    setsUpWorkflow: true,
    surface: 'Website workflow setup',
    instruction:
      'Use brightfen-website-ci-cd for the requested workflow setup. Read the operation guide to recover its saved state.',
    hasContext: true,
    hasSkills: false,
    isGeneral: false,
  },
  {
    ...CONVERSATION,
    admits: recommendsWorkflow,
    surface: 'Website workflow recommendation',
    instruction:
      'Use brightfen-website-ci-cd to recommend one workflow for this website, following its recommendation procedure. Inspect read-only and change nothing. The person picks the workflow in Get started and confirms it before anything is set up.',
  },
  {
    ...CONVERSATION,
    // A Study reads the website itself, and none of the skills that work on it.
    admits: studiesWebsite,
    hasSkills: false,
  },
  {
    ...CONVERSATION,
    admits: explores,
    instruction:
      'This conversation is the hosting exploration opened by Explore websites. Follow brightfen-discover-websites now: call trellane_hosting_discovery with operation "guide" and no IDs, then "status", and continue the read-only research until you can finish with the observed candidates.',
  },
  { ...CONVERSATION, admits: () => true },
];

export async function replyKind(place: ReplyRequest): Promise<ReplyKind> {
  for (const { admits, ...kind } of KINDS) {
    const admitted = await admits(place);
    if (admitted) return admitted === true ? kind : { ...kind, process: admitted };
  }
  throw new Error('No kind of reply admits this one.');
}

async function clonesWebsite({ clones, orgId, chat }: ReplyRequest): Promise<Admitted> {
  if (!chat.site_id) return false;
  const clone = await clones.forChat(orgId, chat.id).catch(() => undefined);
  return clone?.siteId === chat.site_id && clone;
}

async function setsUpWorkflow({ admission, setups, orgId, chat }: ReplyRequest): Promise<Admitted> {
  const { workflowSetup } = admission;
  if (!chat.site_id || !workflowSetup || workflowSetup.state === 'active') return false;
  const setup = await setups.forChat(orgId, chat.id).catch(() => undefined);
  return setup?.operationId === workflowSetup.id && setup.siteId === chat.site_id && setup;
}

async function recommendsWorkflow({ setups, orgId, chat }: ReplyRequest): Promise<Admitted> {
  if (!chat.site_id) return false;
  const recommendation = await setups.recommendationFor(orgId, chat.id).catch(() => undefined);
  return recommendation?.siteId === chat.site_id && recommendation;
}

/** Only the reply that the Study itself began: what the person asks there besides is an ordinary one. */
async function studiesWebsite({ processes, orgId, chat, runId }: ReplyRequest): Promise<Admitted> {
  if (!chat.site_id) return false;
  const owner = await processes.forChat(orgId, chat.id).catch(() => undefined);
  const isStudy = owner?.process === 'website-study' && owner.turns.at(-1)?.runId === runId;
  return isStudy && owner;
}

/** Without an answer of the cloud it is an ordinary conversation. */
async function explores({ api, orgId, chat, userId }: ReplyRequest): Promise<boolean> {
  if (chat.site_id) return false;
  const workspace = await ask(api, workspaceRequests.snapshot, { org: orgId }).catch(
    () => undefined,
  );
  return workspace !== undefined && currentExploration(workspace, chat.id, userId) !== undefined;
}
