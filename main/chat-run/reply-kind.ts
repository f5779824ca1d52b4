import { type Admission, workspaceRequests } from '../../shared/cloud/index.ts';
import { currentExploration } from '../agent-tools/index.ts';
import { ask, type CloudCall } from '../cloud-call/index.ts';

/** What a reply is for, where that changes what its agent is told, gets and leaves behind. */
export interface ReplyKind {
  admits(place: Place): boolean | Promise<boolean>;
  /** Names to the agent where the person is. */
  surface: string;
  /** Tells the agent what to do besides what every reply is told. */
  instruction?: string;
  /** Of the AI tool's standing instructions, in place of those of a website or of General. */
  mode?: string;
  /** The agent gets the context of its website or workspace, and its edits are saved at the end. */
  hasContext: boolean;
  /** It gets the website's own skills, too, and may run them. */
  hasSkills: boolean;
  /** Without a website it works for the whole workspace, and is told how. */
  isGeneral: boolean;
}

interface Place {
  admission: Admission;
  /** Ends with the reply. */
  api: CloudCall;
  orgId: string;
  chat: { id: string; site_id: string | null };
  userId: string;
}

const CONVERSATION = {
  surface: 'Conversation',
  hasContext: true,
  hasSkills: true,
  isGeneral: true,
};

/** The first that admits a reply is its kind. */
const KINDS: readonly ReplyKind[] = [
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
    ...CONVERSATION,
    admits: explores,
    instruction:
      'This conversation is the hosting exploration opened by Explore websites. Follow brightfen-discover-websites now: call trellane_hosting_discovery with operation "guide" and no IDs, then "status", and continue the read-only research until you can finish with the observed candidates.',
  },
  { ...CONVERSATION, admits: () => true },
];

export async function replyKind(place: Place): Promise<ReplyKind> {
  for (const kind of KINDS) if (await kind.admits(place)) return kind;
  throw new Error('No kind of reply admits this one.');
}

/** Without an answer of the cloud it is an ordinary conversation. */
async function explores({ api, orgId, chat, userId }: Place): Promise<boolean> {
  if (chat.site_id) return false;
  const workspace = await ask(api, workspaceRequests.snapshot, { org: orgId }).catch(
    () => undefined,
  );
  return workspace !== undefined && currentExploration(workspace, chat.id, userId) !== undefined;
}
