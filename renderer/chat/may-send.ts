import type { AiSelection, ProviderStatus } from '../../shared/bridge/index.ts';
import type { Ai } from '../window/index.ts';

/** Whether an AI tool of this computer could write a reply at all. */
export const canWrite = ({ connected, models }: ProviderStatus) => connected && models.length > 0;

/**
 * The AI that a message goes to: the chosen one, while it is connected and offers the chosen model.
 * Without one nothing can be sent; this is the only place that decides it.
 */
export function readyAi(
  providers: readonly ProviderStatus[],
  selection: AiSelection | undefined,
): AiSelection | undefined {
  const tool = providers.find(({ id, connected }) => id === selection?.provider && connected);
  return tool?.models.some(({ id }) => id === selection?.model) ? selection : undefined;
}

/** The tool that the person would write with, while it gives no answer: nobody has to connect it. */
export const lateTool = ({ providers, selection }: Pick<Ai, 'providers' | 'selection'>) =>
  providers.find(
    ({ id, installed, mayComeBack }) => mayComeBack && (installed || id === selection?.provider),
  );
