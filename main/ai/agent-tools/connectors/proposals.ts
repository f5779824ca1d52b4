import { randomUUID } from 'node:crypto';
import { isAppsMessage } from '../../../cloud/apps-messages/index.ts';
import type { AgentToolOptions } from '../options.ts';
import { Refusal } from './refusals.ts';

/** What an agent has proposed for a website, and the person has yet to agree to. */
export interface ConnectorProposal {
  /** Names the save, too: one that is repeated after a lost answer is answered and not done again. */
  id: string;
  siteId: string;
  provider: string;
  accountId: string;
  accountLabel: string;
  resourceId: string | null;
  resourceName: string | null;
  /** The website's settings as they were then. */
  revision: number;
  notes: string;
  /** The person's message in whose reply it was proposed. */
  turnId: string;
  expiresAt: number;
}

const PROPOSAL_LIFETIME = 30 * 60_000;

/** One for each conversation of a person. */
const proposals = new Map<string, ConnectorProposal>();

type Conversation = Pick<AgentToolOptions, 'userId' | 'orgId' | 'chatId' | 'siteId' | 'incidentId'>;

export function proposalsOf(conversation: Conversation, now: () => number) {
  const { userId, orgId, chatId, siteId, incidentId } = conversation;
  const key = [userId, orgId, chatId].join(':');

  function take(): ConnectorProposal | undefined {
    for (const [other, { expiresAt }] of proposals)
      if (other !== key && expiresAt <= now()) proposals.delete(other);
    return proposals.get(key);
  }

  return {
    /** What waits for the person's answer about this website. */
    pending(site: string) {
      const proposal = take();
      return proposal?.siteId === site && proposal.expiresAt > now() ? proposal : undefined;
    },
    propose(choice: Omit<ConnectorProposal, 'id' | 'turnId' | 'expiresAt'>): ConnectorProposal {
      const proposal = {
        ...choice,
        id: randomUUID(),
        turnId: incidentId,
        expiresAt: now() + PROPOSAL_LIFETIME,
      };
      proposals.set(key, proposal);
      return proposal;
    },
    /** The proposal that the person has agreed to since. */
    confirmed(id: string): ConnectorProposal {
      const proposal = take();
      if (!proposal) throw new Refusal('proposal_missing');
      if (proposal.id !== id) throw new Refusal('proposal_superseded');
      if (siteId && proposal.siteId !== siteId) throw new Refusal('proposal_missing');
      if (proposal.expiresAt <= now()) {
        proposals.delete(key);
        throw new Refusal('proposal_expired');
      }
      if (proposal.turnId === incidentId || isAppsMessage(incidentId))
        throw new Refusal('confirmation_required');
      return proposal;
    },
    /** A newer one stays. */
    drop({ id }: ConnectorProposal) {
      if (proposals.get(key)?.id === id) proposals.delete(key);
    },
  };
}
