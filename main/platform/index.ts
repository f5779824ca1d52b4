export { chooseDesktopPlatform, composeDesktopPlatform } from './compose.ts';
export {
  type DeveloperProfile,
  developerExecutable,
  developerLaunch,
  readDeveloperProfile,
} from './developer-profile.ts';
export { processGroup } from './process-family.ts';
export type * from './record.ts';
export { describeComputer } from './this-computer.ts';
export { keepsCopies, ProviderRuntimeUnavailableError } from './unavailable.ts';
export { createMacUpdater } from './updaters.ts';
