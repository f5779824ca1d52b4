export {
  chooseDesktopPlatform,
  composeDesktopPlatform,
} from './compose.ts';
export {
  type DeveloperProfile,
  developerExecutable,
  developerLaunch,
  developerSandbox,
  readDeveloperProfile,
} from './developer-profile.ts';
export type * from './record.ts';
export { ProviderRuntimeUnavailableError } from './unavailable.ts';
