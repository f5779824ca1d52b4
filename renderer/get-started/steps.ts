import { type DeliveryMode, stagingRoute } from '../../shared/cloud/index.ts';
import { thisComputer } from '../this-computer/index.ts';

/** The way of a new website, in its order. The first two are the person's own accounts. */
export const STEPS = [
  'ai',
  'github',
  'hosting',
  'website',
  'workflow',
  'staging',
  'copy',
  'study',
] as const;
export type Step = (typeof STEPS)[number];
/** What is shown: a step, or the end of the way. */
export type ShownStep = Step | 'ready';

/** Which steps are done. */
export type Progress = Readonly<Record<Step, boolean>>;

/** The steps that a website's route leaves out, or that this computer can't do. They count as done. */
export const hiddenSteps = (mode: DeliveryMode | undefined): readonly Step[] => [
  ...(stagingRoute(mode) ? [] : (['staging'] as const)),
  ...(thisComputer().keepsCopies ? [] : (['copy'] as const)),
  ...(thisComputer().runsAi ? [] : (['workflow', 'staging', 'study'] as const)),
];

export const isAccountStep = (place: ShownStep) => place === 'ai' || place === 'github';

export const firstIncompleteStep = (progress: Progress): ShownStep =>
  STEPS.find((step) => !progress[step]) ?? 'ready';

/** A step can be opened once all before it are done. */
export const isReachable = (progress: Progress, wanted: Step) =>
  STEPS.slice(0, STEPS.indexOf(wanted)).every((step) => progress[step]);

/** The place that is really shown for the one that was asked for. */
export function shownPlace(
  asked: ShownStep,
  progress: Progress,
  hidden: readonly Step[],
  isChecking: boolean,
): ShownStep {
  if (isChecking) return asked;
  const isOpen = asked !== 'ready' && !hidden.includes(asked) && isReachable(progress, asked);
  return isOpen ? asked : firstIncompleteStep(progress);
}
