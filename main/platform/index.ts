export { chooseDesktopPlatform, composeDesktopPlatform } from './compose.ts';
export {
  type DeveloperProfile,
  developerExecutable,
  developerLaunch,
  readDeveloperProfile,
} from './developer-profile.ts';
export type * from './record.ts';
export { ProviderRuntimeUnavailableError } from './unavailable.ts';
