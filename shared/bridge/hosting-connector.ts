import { z } from 'zod';
import { selection } from '../runs/index.ts';

const id = z.uuid();
const hosting = { orgId: id, hostingId: id };

/** A website's own host name, as providers list it. */
export const domainName = z
  .string()
  .max(253)
  .regex(/^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?\.)+[a-z]{2,63}$/);

/** What starts a guided connection of a hosting; the window makes the run's id. */
export const connectorInput = z
  .strictObject({
    runId: id,
    ...hosting,
    authorization: z.literal('adm-tools').optional(),
    /** Only this one website of the hosting. */
    targetDomain: domainName.optional(),
    /** The AI that finds its way through an account. */
    selection: selection.extend({ model: selection.shape.model.min(1) }).optional(),
  })
  .refine(
    (input) => input.targetDomain || input.selection || input.authorization,
    'Choose an AI for hosting setup',
  );
export type ConnectorInput = z.infer<typeof connectorInput>;

export const hostingConnectorRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('start'), input: connectorInput }),
  z.strictObject({ action: z.enum(['status', 'chat-progress']), ...hosting }),
  z.strictObject({ action: z.enum(['stop', 'browser-setup', 'browser-connection']), runId: id }),
  z.strictObject({ action: z.literal('stop-chat'), ...hosting, chatId: id }),
  /** A domain, or the id of a Cloudways application. */
  z.strictObject({ action: z.literal('select'), runId: id, domain: z.string().max(253) }),
]);
export type HostingConnectorRequest = z.infer<typeof hostingConnectorRequest>;

/** Where a guided connection stands. Each change is told whole; the last one ends the run. */
export interface HostingConnectorState {
  runId: string;
  orgId: string;
  hostingId: string;
  /** The website that is being connected, or whose server the person has chosen. */
  targetDomain?: string | undefined;
  purpose: 'website' | 'hosting';
  status: 'running' | 'waiting' | 'complete' | 'failed' | 'stopped';
  /** The step under way, in the provider's own list of them. */
  step: number;
  completed: number[];
  /** One sentence for the person, in English. */
  message: string;
  /** What the person may choose from now. */
  choices?: string[] | undefined;
  choiceLabels?: Record<string, string> | undefined;
  /** What the account was found to hold. */
  websites?: string[] | undefined;
  /** The run waits for the browser extension. */
  browserWaiting?: boolean | undefined;
}

/** How far the person's AI has come in a GoDaddy account. */
export interface HostingChatProgress {
  signedIn: boolean;
  hostingFound: boolean;
  cpanelOpen: boolean;
}
