import type { Bundle } from '../../../content/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { contentLookups } from './lookups.ts';

const RESTRICTED_MODES = ['godaddy', 'siteground', 'browser-setup', 'account-check'];

/** Whether a run gets the agent's full abilities; the others only answer the app's questions. */
export const nativeRuntimeMode = (mode?: string) => !mode || !RESTRICTED_MODES.includes(mode);

/** Of Actions that are carried out: they have no tool for progress notes. */
const ACTION_MODE = 'project';

/** The rules for progress notes, told to every native run that writes them and repeated on the tool itself. */
export const progressInstructions = [
  'For work of several steps, use "trellane_report_progress": before a meaningful stage begins, after a finding or change that you observed, and when you are blocked.',
  'Write one short sentence about this very task, in the person’s language. Say what you check or change and why that matters to the request, or give the concrete result and what you do next.',
  'Report at milestones, not at every tool call.',
  'Never reveal commands, private paths, credentials, internal reasoning or raw output.',
  'Never invent progress, percentages, results or how long something will take. A finding comes only from evidence you observed; a plan is not a result.',
  'The notes appear in the activity view, so do not repeat them word for word in the chat; your final answer must stand on its own.',
  'A simple answer needs no progress note.',
  'When you need the person’s decision, use "trellane_ask": a blocked note alone asks nothing.',
].join('\n');

/**
 * The standing instructions of a run by its mode: the entry document, then everything that the mode
 * adds. Any text that fails its check fails the whole composition.
 */
export function instructionComposer(bundle: Bundle) {
  const { systemProcedure, authoringReferences } = contentLookups(bundle);

  return function composeBrightfenInstructions(mode = 'conversation'): string {
    const skills = bundle.skills.filter((skill) => skill.modes.includes(mode));
    if (!skills.length) throw new Error('Unknown Brightfen runtime mode');
    const { text, sha256 } = bundle.entrypoint;
    if (hashOf(text) !== sha256) throw new Error('Brightfen core integrity check failed');

    return [
      text,
      ...(nativeRuntimeMode(mode) && mode !== ACTION_MODE ? [progressInstructions] : []),
      `System skill registry v${bundle.version}. Use the system-skills table above; selected procedure versions follow.`,
      `Current operation: ${mode}.`,
      ...skills.map((skill) => systemProcedure(skill.id)),
      ...(mode === 'skill-authoring' ? authoringReferences('skill') : []),
      ...bundle.hostingProviders.filter((guide) => guide.id === mode).map(providerGuide),
    ].join('\n\n');
  };
}

function providerGuide(guide: Bundle['hostingProviders'][number]): string {
  if (hashOf(guide.instructions) !== guide.sha256)
    throw new Error('Brightfen hosting provider integrity check failed');
  return `Hosting provider guide ${guide.id}@${guide.version} (${guide.path}):\n${guide.instructions}`;
}
