import { bundle } from '../../../content/index.ts';
import { generationIn } from './core-profile.ts';
import { instructionComposer } from './instructions.ts';
import { contentLookups } from './lookups.ts';
import { sealedCore } from './sealed-core.ts';
import { windowsCore } from './windows-core.ts';

export {
  brightfenProfile,
  isOnWindows,
  type PersonalMemory,
  personalMemory,
} from './core-profile.ts';
export { nativeRuntimeMode } from './instructions.ts';
export { chatProgressTools } from './progress-tool.ts';

export const {
  systemProcedure,
  systemReference,
  systemAgent,
  connectorPackage,
  authoringReferences,
  systemAuthoringProcedure,
} = contentLookups(bundle);
/** The hosting providers of which agents can read how they work. */
export const hostingGuides = bundle.hostingProviders.map(({ id }) => id);
export const composeBrightfenInstructions = instructionComposer(bundle);
// A changed text stops the start, not the first reply.
composeBrightfenInstructions();

/** What every chat turn reports of the content that this program carries. */
export const brightfenRuntime = {
  coreVersion: bundle.version,
  templateVersion: bundle.template.version,
};

/** The copy that the AI tools read. */
const core = sealedCore(bundle.files);
export const prepareBrightfenCore = core.prepare;
export const { prepare: prepareWindowsCore } = windowsCore(bundle.files, core.identity);
/** Where it lies in a profile. */
export const coreIn = (profile: string) => generationIn(profile, core.identity);

/** The app's own manual for agents, by file name. */
const GUIDE = 'system-skills/brightfen-app/';
export const trellaneGuide: ReadonlyMap<string, string> = new Map(
  bundle.files
    .filter(({ path }) => path.startsWith(GUIDE))
    .map(({ path, text }) => [path.slice(GUIDE.length), text]),
);
