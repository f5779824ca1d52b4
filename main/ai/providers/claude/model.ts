import type { AiSelection, ProviderStatus } from '../../../../shared/runs/index.ts';
import { claudeEffortArguments } from './effort.ts';

/** Refuses a model or effort that the tool does not offer, and answers the arguments for the effort. */
export function admittedModel({ models }: ProviderStatus, selection: AiSelection): string[] {
  const model = models.find(({ id }) => id === selection.model);
  if (!model) throw new Error('Choose an available Claude model.');
  const { effort } = selection;
  return claudeEffortArguments(selection, effort !== undefined && model.efforts.includes(effort));
}
