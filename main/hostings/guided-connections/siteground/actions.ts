import { z } from 'zod';
import type { AiSelection } from '../../../../shared/runs/index.ts';
import type { AiTools } from '../../../ai/providers/index.ts';

export const connectorAction = z.enum([
  'websites',
  'collaborations',
  'next-page',
  'save-inventory',
  'site-tools',
  'devs',
  'ssh-manager',
  'import-tab',
  'prepare-access',
  'install-key',
  'key-menu',
  'public-key',
  'verify',
  'wait',
  'stop',
]);
export type ConnectorAction = z.infer<typeof connectorAction>;

interface Question {
  selection: AiSelection;
  cwd: string;
  signal: AbortSignal;
  /** All that the AI learns of the page. */
  observation: { signedIn: boolean; section: string; discoveredCount: number };
  actions: readonly ConnectorAction[];
}

const answer = z.strictObject({ action: connectorAction });

/** Asks the person's AI which of the admitted actions comes next. It names one, and can do nothing itself. */
export async function chooseConnectorAction(
  startTurn: AiTools['startTurn'],
  { selection, cwd, signal, observation, actions }: Question,
): Promise<ConnectorAction> {
  const text = await new Promise<string>((resolve, reject) => {
    let hasFailed = false;
    startTurn({
      selection,
      cwd,
      signal,
      mode: 'siteground',
      prompt: JSON.stringify({ observation, admittedActions: actions }),
      onEvent(event) {
        if (event.type === 'error') hasFailed = true;
        if (event.type !== 'done') return;
        if (hasFailed || event.canceled)
          reject(
            new Error('The selected AI could not continue. Check its connection in Settings.'),
          );
        else resolve(event.text);
      },
    }).catch(reject);
  });
  const chosen = answer.safeParse(parsedJson(text)).data?.action;
  if (!chosen || !actions.includes(chosen))
    throw new Error('The AI returned an unsupported account action. No action was taken.');
  return chosen;
}

function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
