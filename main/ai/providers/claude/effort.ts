import type { AiSelection, ProviderModel } from '../../../../shared/runs/index.ts';

const CLAUDE_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'];

/** Whether the help text of Claude Code offers a choice of effort. */
export const offersEffort = (help: string) => /--effort\s+<level>[\s\S]{0,196}?\bhigh\b/.test(help);

/** The models that a person may choose, with the efforts that the installed version can take. */
export const claudeModels = (withEffort: boolean): ProviderModel[] => {
  const efforts = withEffort ? CLAUDE_EFFORTS : [];
  return [
    { id: 'sonnet', label: 'Claude Sonnet', isDefault: true, efforts },
    { id: 'opus', label: 'Claude Opus', efforts },
    { id: 'haiku', label: 'Claude Haiku', efforts },
  ];
};

export function claudeEffortArguments({ effort }: AiSelection, supported: boolean): string[] {
  if (effort === undefined) return [];
  if (!supported || !CLAUDE_EFFORTS.includes(effort))
    throw new Error('The installed Claude CLI cannot verify the requested effort setting.');
  return ['--effort', effort];
}
